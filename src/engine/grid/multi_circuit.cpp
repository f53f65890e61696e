#include "engine/grid/multi_circuit.hpp"

#include "engine/core/idtag.hpp"

namespace zelk {

MultiCircuit::MultiCircuit(std::size_t nt, std::string name, const std::string& idtag, double Sbase, double fBase)
    : Assets(nt), idtag(normalize_idtag(idtag)), name(std::move(name)), Sbase(Sbase), fBase(fBase) {}

}  // namespace zelk

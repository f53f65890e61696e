// Power flows on the grids of MATPOWER cases and RAW files.

#include "engine/simulations/power_flow/power_flow.hpp"
#include "engine/io/matpower/convert.hpp"
#include "engine/io/psse/read_raw_file.hpp"
#include "fuzz.hpp"

namespace {

using namespace zelk;

MultiCircuit read_grid(std::string_view text, Logger& logger) {
  // One set of inputs serves both readers: text with "mpc." somewhere in it is taken for a
  // MATPOWER case, all other text for a RAW file.
  if (!text.contains("mpc.")) return read_raw_text(text, "case.raw", logger);
  MatpowerCase tables;
  parse_matpower_case(tables, text, "case.m");
  return convert_matpower_case(tables, "case.m", logger);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  return run_input(data, size, [](std::string_view text, Logger& logger) {
    PowerFlowOptions options;
    // Keeps inputs that do not converge from taking up the run.
    options.max_iter = 5;
    options.control_q = true;
    multi_island_pf_nc(compile(read_grid(text, logger), logger), options);
  });
}

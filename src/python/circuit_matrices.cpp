/*
 * Gives Python the bus sets and matrices that describe a circuit for power flow calculations. The
 * classes are mostly holders: Python builds them from finished parts and reads the parts back, and
 * the attributes cannot be assigned. A few do work of their own: sorting buses by type, dropping
 * branches out of service, and cutting out the part of a matrix between chosen buses.
 * `bind_circuit_matrices` registers three groups of classes, and no group refers to a class of
 * another.
 */
#include "engine/compiler/admittance.hpp"
#include "engine/compiler/reduced_matrices.hpp"
#include "engine/compiler/simulation_indices.hpp"
#include "python/arrays.hpp"
#include "python/bind.hpp"

namespace zelk {

namespace {

void bind_simulation_indices(py::module_& m) {
  using S = SimulationIndices;
  // `py::module_local` keeps the registration to this extension module, so another one may bind
  // the same C++ type without a clash. The two forms of `update_bus_types` have no default
  // arguments, so the number of sets decides: four reach the first, two the second. The sets are
  // read-only attributes; a change has to go through these methods.
  py::class_<S>(m, "SimulationIndices", py::module_local(), "Buses of a circuit by their type: positions, ascending.")
      .def(py::init<>(), "Make empty sets.")
      .def(py::init<const arma::vec&, const std::vector<BusMode>&>(), py::arg("P"), py::arg("bus_types"),
           "Sort the buses by type. Without a slack bus, the PV bus with the most power P becomes it.")
      .def_readonly("pq", &S::pq, "Buses of given active and reactive power.")
      .def_readonly("pv", &S::pv, "Buses of given active power and voltage.")
      .def_readonly("pqv", &S::pqv, "Buses of given active and reactive power and voltage.")
      .def_readonly("p", &S::p, "Buses of given active power alone.")
      .def_readonly("vd", &S::vd, "Slack buses.")
      .def_readonly("no_slack", &S::no_slack, "All other buses.")
      .def_readonly("types", &S::types, "Type of every bus.")
      .def("update_bus_types", py::overload_cast<arma::uvec, arma::uvec, arma::uvec, arma::uvec>(&S::update_bus_types),
           py::arg("pq"), py::arg("pv"), py::arg("pqv"), py::arg("p"), "Replace the sets pq, pv, pqv and p.")
      .def("update_bus_types", py::overload_cast<arma::uvec, arma::uvec>(&S::update_bus_types), py::arg("pq"),
           py::arg("pv"), "Replace the sets pq and pv.");
}

void bind_admittances(py::module_& m) {
  using A = AdmittanceMatrices;
  using Matrix = arma::sp_cx_mat;
  using Values = arma::cx_vec;
  // For a branch from bus 0 to bus 1, the row of `Yf` holds yff in column 0 and yft in column 1,
  // and the row of `Yt` holds ytf and ytt in the same columns. The four vectors thus carry the
  // same two-ports as the matrices, an entry for each branch.
  py::class_<A>(m, "AdmittanceMatrices", py::module_local(), R"(Admittances of a circuit, per unit.

For the bus voltages V, `Ybus @ V` are the currents into the buses, `Yf @ V` and `Yt @ V` those into the branches at
their from and to ends: a row a branch, a column a bus.)")
      .def(py::init<>(), "Make empty matrices.")
      // What the two-ports follow from is never read back.
      .def(py::init([](Matrix Ybus, Matrix Yf, Matrix Yt, Values Yshunt_bus, const Values&, const Values&,
                       const arma::vec&, const arma::vec&, Values yff, Values yft, Values ytf, Values ytt,
                       const arma::uvec&, const arma::uvec&) {
             // The parts are stored as they come: `Ybus` is not worked out from `Yf`, `Yt` and the
             // shunts, so the caller must pass parts that belong together. Six of the fourteen
             // arguments have no name because they are dropped: ys, ysh2, vtap_f, vtap_t, F and T.
             // They still have to be passed and be of the right type. The others are taken by
             // value so that they can be moved.
             A matrices;
             matrices.Ybus = std::move(Ybus);
             matrices.Yf = std::move(Yf);
             matrices.Yt = std::move(Yt);
             matrices.Yshunt_bus = std::move(Yshunt_bus);
             matrices.yff = std::move(yff);
             matrices.yft = std::move(yft);
             matrices.ytf = std::move(ytf);
             matrices.ytt = std::move(ytt);
             return matrices;
           }),
           py::arg("Ybus"), py::arg("Yf"), py::arg("Yt"), py::arg("Yshunt_bus"), py::arg("ys"), py::arg("ysh2"),
           py::arg("vtap_f"), py::arg("vtap_t"), py::arg("yff"), py::arg("yft"), py::arg("ytf"), py::arg("ytt"),
           py::arg("F"), py::arg("T"), "Put the matrices together from their parts, per unit.")
      .def_readonly("Ybus", &A::Ybus, "Bus admittance matrix (pu), buses by buses.")
      .def_readonly("Yf", &A::Yf, "Admittances at the from ends (pu), branches by buses.")
      .def_readonly("Yt", &A::Yt, "Admittances at the to ends (pu), branches by buses.")
      .def_readonly("Yshunt_bus", &A::Yshunt_bus,
                    "Admittance of the shunts at each bus (pu), without that of branches.")
      .def_readonly("yff", &A::yff, "Current at the from end of each branch by the voltage there (pu).")
      .def_readonly("yft", &A::yft, "Current at the from end of each branch by the voltage at the to end (pu).")
      .def_readonly("ytf", &A::ytf, "Current at the to end of each branch by the voltage at the from end (pu).")
      .def_readonly("ytt", &A::ytt, "Current at the to end of each branch by the voltage there (pu).");
}

void bind_reduced_matrices(py::module_& m) {
  using C = ConnectivityMatrices;
  // The constructor wants `Cf` and `Ct` with a row for every branch, and a flag for each of those
  // rows. What is read back covers the branches in service.
  py::class_<C>(m, "ConnectivityMatrices", py::module_local(),
                "Where the branches in service begin and end: a row a branch, a column a bus.")
      .def(py::init<const arma::SpMat<std::int32_t>&, const arma::SpMat<std::int32_t>&, const Flags&>(), py::arg("Cf"),
           py::arg("Ct"), py::arg("branch_active"), "Take the matrices of all branches, and drop those out of service.")
      .def_readonly("Cf", &C::Cf, "1 where a branch begins.")
      .def_readonly("Ct", &C::Ct, "1 where a branch ends.");

  using S = SeriesAdmittanceMatrices;
  // The shunts are a vector because they would stand on the diagonal alone: one value for each
  // bus. Adding them to the diagonal of `Yseries` gives the full bus matrix.
  py::class_<S>(m, "SeriesAdmittanceMatrices", py::module_local(), "Bus admittances (pu) with the shunts apart.")
      .def(py::init<arma::sp_cx_mat, arma::cx_vec>(), py::arg("Yseries"), py::arg("Yshunt"), "Take the two parts.")
      .def_readonly("Yseries", &S::Yseries, "Bus admittance matrix without shunts (pu).")
      .def_readonly("Yshunt", &S::Yshunt, "Shunts of branches and devices at each bus (pu).");

  using F = FastDecoupledAdmittanceMatrices;
  py::class_<F>(m, "FastDecoupledAdmittanceMatrices", py::module_local(),
                "Susceptance matrices (pu) of the fast-decoupled power flow, buses by buses.")
      .def(py::init<arma::sp_mat, arma::sp_mat>(), py::arg("B1"), py::arg("B2"), "Take the two matrices.")
      .def_readonly("B1", &F::B1, "B', for the angles (pu).")
      .def_readonly("B2", &F::B2, "B'', for the voltage magnitudes (pu).");

  using L = LinearAdmittanceMatrices;
  // A bus matrix made of series elements alone has rows that sum to zero, so it cannot be solved
  // for the angles until the slack bus is taken out. With buses 0, 1 and 2 and the slack at 0,
  // `get_Bred([1, 2])` is 2 by 2, and `get_Bslack([1, 2], [0])` is 2 by 1: it carries the effect
  // of the slack angle to the right-hand side.
  py::class_<L>(m, "LinearAdmittanceMatrices", py::module_local(),
                "Susceptance matrices (pu) of the linear power flow: powers are `Bbus @ angles`, flows `Bf @ angles`.")
      .def(py::init<arma::sp_mat, arma::sp_mat>(), py::arg("Bbus"), py::arg("Bf"), "Take the two matrices.")
      .def_readonly("Bbus", &L::Bbus, "Buses by buses (pu).")
      .def_readonly("Bf", &L::Bf, "Branches by buses (pu).")
      .def("get_Bred", &L::get_Bred, py::arg("pqpv"), "Get the part of Bbus between the given buses.")
      .def("get_Bslack", &L::get_Bslack, py::arg("pqpv"), py::arg("vd"),
           "Get the part of Bbus between the given buses, by row, and the slack buses, by column.");
}

}  // namespace

void bind_circuit_matrices(py::module_& m) {
  bind_simulation_indices(m);
  bind_reduced_matrices(m);
  bind_admittances(m);
}

}  // namespace zelk

#include "engine/compiler/admittance.hpp"
#include "engine/compiler/reduced_matrices.hpp"
#include "engine/compiler/simulation_indices.hpp"
#include "python/arrays.hpp"
#include "python/bind.hpp"
#include "python/bindings.hpp"

namespace zelk {

namespace {

void bind_simulation_indices(py::module_& m) {
  using S = SimulationIndices;
  py::class_<S>(m, "SimulationIndices", py::module_local())
      .def(py::init<>())
      .def(py::init<const arma::vec&, const std::vector<BusMode>&>(), py::arg("P"), py::arg("bus_types"))
      .def_readonly("pq", &S::pq)
      .def_readonly("pv", &S::pv)
      .def_readonly("pqv", &S::pqv)
      .def_readonly("p", &S::p)
      .def_readonly("vd", &S::vd)
      .def_readonly("no_slack", &S::no_slack)
      .def_readonly("types", &S::types)
      .def("update_bus_types", py::overload_cast<arma::uvec, arma::uvec, arma::uvec, arma::uvec>(&S::update_bus_types))
      .def("update_bus_types", py::overload_cast<arma::uvec, arma::uvec>(&S::update_bus_types));
}

void bind_admittances(py::module_& m) {
  using A = AdmittanceMatrices;
  using Matrix = arma::sp_cx_mat;
  using Values = arma::cx_vec;
  py::class_<A>(m, "AdmittanceMatrices", py::module_local())
      .def(py::init<>())
      .def(py::init<Matrix, Matrix, Matrix, Values, Values, Values, arma::vec, arma::vec, Values, Values, Values,
                    Values, arma::uvec, arma::uvec>(),
           py::arg("Ybus"), py::arg("Yf"), py::arg("Yt"), py::arg("Yshunt_bus"), py::arg("ys"), py::arg("ysh2"),
           py::arg("vtap_f"), py::arg("vtap_t"), py::arg("yff"), py::arg("yft"), py::arg("ytf"), py::arg("ytt"),
           py::arg("F"), py::arg("T"))
      .def_readonly("Ybus", &A::Ybus)
      .def_readonly("Yf", &A::Yf)
      .def_readonly("Yt", &A::Yt)
      .def_readonly("Yshunt_bus", &A::Yshunt_bus)
      .def_readonly("yff", &A::yff)
      .def_readonly("yft", &A::yft)
      .def_readonly("ytf", &A::ytf)
      .def_readonly("ytt", &A::ytt);
}

void bind_reduced_matrices(py::module_& m) {
  using C = ConnectivityMatrices;
  py::class_<C>(m, "ConnectivityMatrices", py::module_local())
      .def(py::init<const arma::SpMat<std::int32_t>&, const arma::SpMat<std::int32_t>&, const Flags&>(), py::arg("Cf"),
           py::arg("Ct"), py::arg("branch_active"))
      .def_readonly("Cf", &C::Cf)
      .def_readonly("Ct", &C::Ct);

  using S = SeriesAdmittanceMatrices;
  py::class_<S>(m, "SeriesAdmittanceMatrices", py::module_local())
      .def(py::init<arma::sp_cx_mat, arma::cx_vec>(), py::arg("Yseries"), py::arg("Yshunt"))
      .def_readonly("Yseries", &S::Yseries)
      .def_readonly("Yshunt", &S::Yshunt);

  using F = FastDecoupledAdmittanceMatrices;
  py::class_<F>(m, "FastDecoupledAdmittanceMatrices", py::module_local())
      .def(py::init<arma::sp_mat, arma::sp_mat>(), py::arg("B1"), py::arg("B2"))
      .def_readonly("B1", &F::B1)
      .def_readonly("B2", &F::B2);

  using L = LinearAdmittanceMatrices;
  py::class_<L>(m, "LinearAdmittanceMatrices", py::module_local())
      .def(py::init<arma::sp_mat, arma::sp_mat>(), py::arg("Bbus"), py::arg("Bf"))
      .def_readonly("Bbus", &L::Bbus)
      .def_readonly("Bf", &L::Bf)
      .def("get_Bred", &L::get_Bred, py::arg("pqpv"))
      .def("get_Bslack", &L::get_Bslack, py::arg("pqpv"), py::arg("vd"));
}

}  // namespace

void bind_circuit_matrices(py::module_& m) {
  bind_simulation_indices(m);
  bind_reduced_matrices(m);
  bind_admittances(m);
}

}  // namespace zelk

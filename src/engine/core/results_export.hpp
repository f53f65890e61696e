#pragma once

#include <armadillo>
#include <string>
#include <vector>

#include "engine/core/zip.hpp"

namespace zelk {

// A study's results as CSV files of its archive: "results/<name>.csv", and for complex numbers "results/<name>_r.csv"
// and "results/<name>_i.csv". The matrices hold a column for each time step, the files a line. Sizes are checked at
// once. The text is made when the archive is written: what is handed in has to last until then. A family without
// devices has no file, nor has an empty vector.
void add_results(std::vector<ZipEntry>& entries, const std::string& name, const arma::vec& time,
                 const std::vector<std::string>& devices, const arma::mat& values);
void add_results(std::vector<ZipEntry>& entries, const std::string& name, const arma::vec& time,
                 const std::vector<std::string>& devices, const arma::umat& values);
void add_results(std::vector<ZipEntry>& entries, const std::string& name, const arma::vec& time,
                 const std::vector<std::string>& devices, const arma::cx_mat& values);
void add_results(std::vector<ZipEntry>& entries, const std::string& name, const arma::vec& time,
                 const arma::vec& values);
void add_results(std::vector<ZipEntry>& entries, const std::string& name, const arma::vec& time,
                 const arma::uvec& values);

}  // namespace zelk

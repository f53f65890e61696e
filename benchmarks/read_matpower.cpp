// Time to read a generated case of 100,000 buses and 150,000 branches, and one twice as large.

#include <chrono>
#include <filesystem>
#include <fstream>
#include <iostream>

#include "engine/core/format.hpp"
#include "engine/io/read_file.hpp"

namespace {

void write_case(const std::string& file_name, int buses) {
  std::ofstream file(file_name);
  file << "function mpc = ring\nmpc.baseMVA = 100;\nmpc.bus = [\n";
  for (int i = 1; i <= buses; ++i) {
    // Bus 1 alone gets type 3, the reference; it also carries the only generator.
    file << zelk::format("\t{}\t{}\t{}\t{}\t0\t0\t1\t1.0{}\t-{}.25\t230\t1\t1.1\t0.9;\n", i, i == 1 ? 3 : 1, i % 90,
                         i % 31, i % 7, i % 30);
  }
  file << "];\nmpc.gen = [\n\t1\t100\t0\t300\t-300\t1.02\t100\t1\t250\t10;\n];\nmpc.branch = [\n";
  for (int i = 0; i < buses * 3 / 2; ++i) {
    // The first round of branches joins neighbours, the second skips a bus. With 100,000 buses, i
    // = 99,999 closes the ring from 100,000 to 1, and i = 100,000 runs from 1 to 3.
    file << zelk::format("\t{}\t{}\t0.00{}\t0.0{}\t0.0{}\t250\t250\t250\t0\t0\t1\t-360\t360;\n", i % buses + 1,
                         (i + 1 + i / buses) % buses + 1, i % 97 + 10, i % 89 + 10, i % 11);
  }
  file << "];\n";
}

double seconds_to_read(int buses) {
  const std::string file_name = std::filesystem::temp_directory_path() / zelk::format("ring_of_{}.m", buses);
  write_case(file_name, buses);
  zelk::Logger logger;
  const auto start = std::chrono::steady_clock::now();
  const auto grid = zelk::read_file(file_name, logger);
  // Taken before the file is removed and the result printed, so that neither counts. Writing the
  // case was over before the clock started.
  const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - start;
  std::filesystem::remove(file_name);
  std::cout << zelk::format("{} buses, {} lines: {:.2f} s\n", grid->buses.size(), grid->lines.size(), elapsed.count());
  return elapsed.count();
}

}  // namespace

int main() {
  // The smaller case has to be read first, as it is the divisor below. A ratio near 2 means that
  // time grows in step with size.
  const double once = seconds_to_read(100'000);
  std::cout << zelk::format("twice the file takes {:.2f} times as long\n", seconds_to_read(200'000) / once);
}

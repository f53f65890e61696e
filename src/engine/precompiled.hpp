#pragma once

// What nearly every source file reads of the libraries. Headers of the project don't belong here: whoever changes one
// would wait for all files.

#include <armadillo>

#include <algorithm>
#include <complex>
#include <cstdint>
#include <deque>
#include <format>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

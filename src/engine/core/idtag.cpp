#include "engine/core/idtag.hpp"

#include <sys/random.h>

#include <array>
#include <cerrno>
#include <cstdint>
#include <system_error>

namespace zelk {

// The bits come from the system each time: a generator kept in the process would repeat itself after a fork.
std::string new_idtag() {
  std::array<std::uint8_t, 16> bytes;
  while (getrandom(bytes.data(), bytes.size(), 0) != static_cast<ssize_t>(bytes.size())) {
    if (errno != EINTR) throw std::system_error(errno, std::generic_category(), "No random numbers for an idtag");
  }
  bytes[6] = (bytes[6] & 0x0F) | 0x40;
  bytes[8] = (bytes[8] & 0x3F) | 0x80;

  constexpr char digits[] = "0123456789abcdef";
  std::string idtag(32, '0');
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    idtag[2 * i] = digits[bytes[i] >> 4];
    idtag[2 * i + 1] = digits[bytes[i] & 0x0F];
  }
  return idtag;
}

std::string normalize_idtag(const std::string& idtag) {
  if (idtag.size() == 32) return idtag;
  if (idtag.empty()) return new_idtag();
  std::string stripped = idtag;
  std::erase_if(stripped, [](char c) { return c == '_' || c == '-'; });
  return stripped.size() == 32 ? stripped : idtag;
}

}  // namespace zelk

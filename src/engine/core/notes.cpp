#include "engine/core/notes.hpp"

#include <stdexcept>

namespace zelk {

void rethrow_with_note(std::string note) {
  try {
    throw;
  } catch (Notes& error) {
    error.notes.push_back(std::move(note));
    throw;
  } catch (const std::out_of_range& error) {
    throw Noted(error, std::move(note));
  } catch (const std::invalid_argument& error) {
    throw Noted(error, std::move(note));
  } catch (const std::runtime_error& error) {
    throw Noted(std::runtime_error(error.what()), std::move(note));
  }  // any other, lack of memory for one, has nothing to do with what was being done
}

}  // namespace zelk

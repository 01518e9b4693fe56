#include <cstdint>

#include "base/errors/error.h"
#include "pkg/services/notifications/telegram.h"

// What is acceptable already must stay as it is.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const std::string escaped = notifications::EscapeForTelegram({reinterpret_cast<const char*>(data), size});
  if (notifications::EscapeForTelegram(escaped) != escaped) {
    errors::Fail("%q is escaped again", escaped);
  }
  return 0;
}

/*
 * Feeds arbitrary bytes to `ParseAddress`. What it accepts must be written without a line break
 * and read back as an equal mailbox; refused input simply ends the run.
 */
#include <cstdint>

#include "base/mail/address.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const Result<mail::Mailbox> mailbox = mail::ParseAddress({reinterpret_cast<const char*>(data), size});
  if (!mailbox) {
    return 0;
  }
  const std::string written = mailbox->String();
  if (written.find_first_of("\r\n") != std::string::npos || MUST(mail::ParseAddress(written)) != *mailbox) {
    errors::Fail("%q does not read back", written);
  }
  return 0;
}

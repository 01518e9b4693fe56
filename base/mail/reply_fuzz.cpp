/*
 * Takes replies off arbitrary bytes until there is none, counting a failure as none. Each reply
 * must shorten the input, which also makes the loop end, and without a reply the input must stay
 * unchanged.
 */
#include <cstdint>

#include "base/mail/reply.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  std::string_view input(reinterpret_cast<const char*>(data), size);
  while (true) {
    const size_t before = input.size();
    const std::optional<mail::Reply> reply = mail::TakeReply(input).Or(std::nullopt);
    if (reply.has_value() == (input.size() == before)) {
      errors::Fail("input must be taken with a reply, and only then");
    }
    if (!reply) {
      return 0;
    }
    if (reply->Lines.empty() || reply->Text().contains('\n')) {
      errors::Fail("the reply %q is not made of lines", reply->Text());
    }
  }
}

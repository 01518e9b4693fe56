/*
 * Feeds arbitrary bytes as a code through the decoding of the login and the validation, at a fixed
 * time so that a finding can be repeated, and fails when one passes.
 */
#include <cstdint>

#include "pkg/services/notifications/notificationsimpl/codes.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const std::string_view code(reinterpret_cast<const char*>(data), size);
  const user::User user{.ID = 1, .Login = notifications::GetLoginForEmailCode(code)};
  const Time now = Time::FromUnix(1'700'000'000).In(*MUST(Zone::Load("Europe/Berlin")));
  if (notifications::ValidateUserEmailCode("key", user, code, now).Or(false)) {
    errors::Fail("%q passes although it was never issued", code);
  }
  return 0;
}

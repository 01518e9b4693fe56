#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "pkg/services/user/model.h"

// Codes that prove, with nothing stored, that this installation has issued them for a user and that they still hold:
//
//   202403050708 000120 <64 hexadecimal digits> 616e6e        (without the spaces)
//   the start    minutes  HMAC-SHA256             the login
//
// The start is a reading of the clocks in the zone of `now`, which is the server's.
namespace lumeris::notifications {

std::string CreateUserEmailCode(std::string_view secretKey, const user::User& user, int64_t minutes, const Time& now);

/// Fails when the start or the minutes can't be read. The login in the code is not looked at.
Result<bool> ValidateUserEmailCode(std::string_view secretKey, const user::User& user, std::string_view code,
                                   const Time& now);

/// The login that the code names, as far as it is well formed; empty when there is none.
std::string GetLoginForEmailCode(std::string_view code);

}  // namespace lumeris::notifications

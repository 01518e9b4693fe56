/*
 * Signs a user's data together with a start and a number of minutes, and checks a code by
 * computing it again from the times it claims. Creation and validation share CreateTimeLimitCode,
 * so a change to it voids the codes already sent. The login at the end only tells whom to look up.
 */
#include "pkg/services/notifications/notificationsimpl/codes.h"

#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/time/duration_text.h"

namespace lumeris::notifications {
namespace {

constexpr std::string_view MinuteLayout = "%Y%m%d%H%M";
constexpr size_t StartLength = 12;
constexpr size_t MinutesLength = 6;
// 12 + 6 + 64 = 82, so the login begins at offset 82.
constexpr size_t TimeLimitCodeLength = StartLength + MinutesLength + 64;

std::string SignedData(const user::User& user) {
  return text::Concat(text::FormatInt(user.ID), user.Email, user.Login, user.Password, user.Rands);
}

std::string CreateTimeLimitCode(std::string_view secretKey, std::string_view data, int64_t minutes, const Time& start) {
  const std::string startText = start.Format(MinuteLayout);
  const std::string endText = (start + SpanOf(minutes, 1min)).Format(MinuteLayout);
  const std::string hash = crypto::Hmac(crypto::Algorithm::Sha256, secretKey, text::Concat(data, startText, endText));
  // The padding fills six places but doesn't cut: 1000000 minutes take seven, which shifts the
  // hash, and such a code never validates.
  return text::Format("%s%06d%s", startText, minutes, crypto::HexEncode(hash));
}

}  // namespace

std::string CreateUserEmailCode(std::string_view secretKey, const user::User& user, int64_t minutes, const Time& now) {
  // The start as the validation will read it. In the hour that repeats when summer time ends, that may be the earlier
  // of two instants, and an end counted from the later one would never match.
  const Time start = Time::FromCivil(now.ToCivil(), now.Location());
  return CreateTimeLimitCode(secretKey, SignedData(user), minutes, start) + crypto::HexEncode(user.Login);
}

Result<bool> ValidateUserEmailCode(std::string_view secretKey, const user::User& user, std::string_view code,
                                   const Time& now) {
  if (code.size() < TimeLimitCodeLength) {
    return false;
  }
  const int64_t minutes = TRY_OR(text::ParseInt(code.substr(StartLength, MinutesLength)),
                                 errors::Format("invalid time limit code: %v", error));
  const Time start = TRY(Time::Parse(MinuteLayout, code.substr(0, StartLength), now.Location()));
  const std::string expected = CreateTimeLimitCode(secretKey, SignedData(user), minutes, start);
  // The end is exclusive: a code from 10:05 for 120 minutes passes at 12:04:59 and fails at
  // 12:05:00.
  return crypto::ConstantTimeEqual(code.substr(0, TimeLimitCodeLength), expected) && minutes > 0 &&
         now < start + SpanOf(minutes, 1min);
}

std::string GetLoginForEmailCode(std::string_view code) {
  // The minimum keeps substr from throwing on a code shorter than 82 characters.
  const std::string_view tail = code.substr(std::min(code.size(), TimeLimitCodeLength));
  const size_t digits = std::ranges::find_if_not(tail, text::IsHexDigit) - tail.begin();
  // Decoding gets nothing but whole pairs of digits and so can't fail: "616E6" gives "an".
  return MUST(crypto::HexDecode(tail.substr(0, digits - digits % 2)));
}

}  // namespace lumeris::notifications

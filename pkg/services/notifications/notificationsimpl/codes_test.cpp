/*
 * Checks the form, the lifetime and the signature of the codes, mostly on one that is issued in
 * Berlin at 10:05:42 for 120 minutes. Tests alter that code, the user or the time, and validate
 * again.
 */
#include "pkg/services/notifications/notificationsimpl/codes.h"

#include "base/testkit/expect.h"

namespace lumeris::notifications {
namespace {

class EmailCode : public testing::Test {
 protected:
  // For codes whose times can be read; where an error is expected, the tests call
  // ValidateUserEmailCode themselves.
  bool Holds(std::string_view given, const Time& now) const {
    return MUST(ValidateUserEmailCode("key", user, given, now));
  }

  std::string Changed(size_t place, std::string_view to) const {
    return std::string(code).replace(place, to.size(), to);
  }

  // The order of these members matters: `issued` needs the zone, and `code` needs the user and the
  // time.
  const Zone& berlin = *MUST(Zone::Load("Europe/Berlin"));
  const Time issued = Time::FromCivil({2024, 3, 5, 10, 5, 42}, berlin);
  const user::User user{.ID = 7, .Email = "zoe@example.org", .Login = "zoë", .Password = "hash", .Rands = "rands"};
  const std::string code = CreateUserEmailCode("key", user, 120, issued);
};

// The seconds of `issued` are dropped, and the tail 7a6fc3ab is "zoë" in UTF-8.
TEST_F(EmailCode, HasItsFixedForm) {
  // The hash is that of Python's hmac.
  EXPECT_EQ(code, "2024030510050001207d373287ea15f2aca09cf658dac5e54c28208a0d0161532b7f57403b782a6a8f7a6fc3ab");
}

TEST_F(EmailCode, HoldsForItsMinutes) {
  // The 120 minutes count from 10:05:00, not from 10:05:42.
  const Time end = Time::FromCivil({2024, 3, 5, 12, 5}, berlin);
  EXPECT_TRUE(Holds(code, issued));
  EXPECT_TRUE(Holds(code, end - 1ms));
  EXPECT_FALSE(Holds(code, end));
  for (const int64_t minutes : {0, -1, 1'000'000}) {
    // An hour before the issue even the codes for 0 and -1 minutes have their end ahead, so only
    // the demand for positive minutes refuses them.
    EXPECT_FALSE(Holds(CreateUserEmailCode("key", user, minutes, issued), issued - 1h)) << minutes;
  }
}

TEST_F(EmailCode, HoldsWhileTheClocksChange) {
  for (const Civil night : {Civil{2024, 3, 31}, Civil{2024, 10, 27}}) {
    for (Duration passed{}; passed < 5h; passed += 30min) {
      const Time now = Time::FromCivil(night, berlin) + passed;
      const std::string made = CreateUserEmailCode("key", user, 120, now);
      // In the repeated hour of autumn the start may be read an hour too early, which leaves as
      // little as 60 of the 120 minutes.
      EXPECT_TRUE(Holds(made, now + 59min)) << now.String();
      EXPECT_FALSE(Holds(made, now + 2h)) << now.String();
    }
  }
}

TEST_F(EmailCode, EndsWithAChangeOfWhatItSigns) {
  using user::User;
  // The flag tells whether the code outlives a change of the field: Name and Salt are not signed.
  const std::pair<std::string User::*, bool> fields[] = {{&User::Email, false},    {&User::Login, false},
                                                         {&User::Password, false}, {&User::Rands, false},
                                                         {&User::Name, true},      {&User::Salt, true}};
  for (const auto& [field, holds] : fields) {
    User changed = user;
    changed.*field += "x";
    EXPECT_EQ(MUST(ValidateUserEmailCode("key", changed, code, issued)), holds) << changed.*field;
  }
  EXPECT_FALSE(MUST(ValidateUserEmailCode("other key", user, code, issued)));
}

TEST_F(EmailCode, CannotBeAltered) {
  // Offset 11 ends the start, 12 begins the minutes, and 18 to 81 are the hash. "+00120" still
  // reads as 120, but is signed as "000120" and so doesn't match.
  for (const std::string& altered : {std::string(), code.substr(0, 18), code.substr(0, 81), Changed(11, "6"),
                                     Changed(12, "999999"), Changed(12, "+"), Changed(18, "x"), Changed(81, "x"),
                                     Changed(0, "999912312359999999"), Changed(0, "000101010000-99999")}) {
    EXPECT_FALSE(Holds(altered, issued)) << altered;
  }
  EXPECT_FAILS(ValidateUserEmailCode("key", user, Changed(14, "x"), issued),
               testing::StartsWith("invalid time limit code: "));
  // A thirteenth month is an error, not merely a code that doesn't hold.
  EXPECT_FALSE(ValidateUserEmailCode("key", user, Changed(4, "13"), issued).Ok());
}

TEST_F(EmailCode, CarriesTheLogin) {
  EXPECT_EQ(GetLoginForEmailCode(code), "zoë");
  EXPECT_EQ(GetLoginForEmailCode("616e6e"), "");
  // An odd last digit is dropped, and the login ends at the first character that is no hexadecimal
  // digit.
  const std::pair<std::string, std::string> tails[] = {{"", ""}, {"6", ""}, {"616E6", "an"}, {"616x6e", "a"}};
  for (const auto& [tail, login] : tails) {
    EXPECT_EQ(GetLoginForEmailCode(code.substr(0, 82) + tail), login) << tail;
  }
}

}  // namespace
}  // namespace lumeris::notifications

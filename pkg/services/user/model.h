#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/records/records.h"
#include "base/time/time.h"
#include "pkg/services/user/help_flags.h"

namespace lumeris::user {

inline constexpr errors::Named ErrUserNotFound{"user not found"};
inline constexpr errors::Named ErrUserAlreadyExists{"user already exists"};
inline constexpr errors::Named ErrCaseInsensitive{"case insensitive conflict"};
inline constexpr errors::Named ErrLastServerAdmin{"cannot remove last Lumeris admin"};
inline constexpr errors::Named ErrHasExternalLogin{"user signs in through another system"};
inline constexpr errors::Named ErrPasswordReplaced{"password has been replaced"};

/// A row of the table "user": a person or a service account.
struct User {
  int64_t ID = 0;
  int Version = 0;
  std::string Email;
  std::string Name;
  std::string Login;
  /// The hash that `util::EncodePassword` makes with `Salt`; empty for an account without a password.
  std::string Password;
  std::string Salt;
  /// Random characters that go into the signatures of codes sent by e-mail.
  std::string Rands;
  std::string Company;
  bool EmailVerified = false;
  std::string Theme;
  user::HelpFlags1 HelpFlags1;
  bool IsDisabled = false;
  /// An administrator of the whole server.
  bool IsAdmin = false;
  bool IsServiceAccount = false;
  /// Whoever uses the account chose its login or address himself, and may have taken those of somebody else. An
  /// external identity that joins such an account ends its password and sessions.
  bool IsSelfNamed = false;
  /// The organisation in which the user works at present.
  int64_t OrgID = 0;
  Time Created;
  Time Updated;
  Time LastSeenAt;

  /// The first that is not empty of name, login and e-mail address.
  std::string NameOrFallback() const;
};
RECORD(User);

struct CreateUserCommand {
  std::string Email;
  std::string Login;
  std::string Name;
  std::string Company;
  int64_t OrgID = 0;
  std::string OrgName;
  /// In clear text.
  std::string Password;
  bool EmailVerified = false;
  bool IsAdmin = false;
  bool IsDisabled = false;
  bool SkipOrgSetup = false;
  std::string DefaultOrgRole;
  bool IsServiceAccount = false;
  bool IsSelfNamed = false;
};

/// The payload of an error about users who can't be told apart by login or address. It also is `ErrCaseInsensitive`.
struct ErrCaseInsensitiveLoginConflict {
  std::vector<User> Users;

  std::string Text() const;
  Error Cause() const { return ErrCaseInsensitive; }
};

}  // namespace lumeris::user

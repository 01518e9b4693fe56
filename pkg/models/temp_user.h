#pragma once

#include <cstdint>
#include <string>

#include "base/records/records.h"
#include "base/time/time.h"
#include "pkg/models/roletype/roletype.h"

namespace lumeris::models {

/// Where an invitation or a sign-up stands. It begins as one of the first two and ends as one of the others.
using TempUserStatus = std::string;
inline constexpr const char* TmpUserSignUpStarted = "SignUpStarted";
inline constexpr const char* TmpUserInvitePending = "InvitePending";
inline constexpr const char* TmpUserCompleted = "Completed";
inline constexpr const char* TmpUserRevoked = "Revoked";
inline constexpr const char* TmpUserExpired = "Expired";

/// A row of the table "temp_user": somebody who is invited into an organisation or has begun to sign up.
struct TempUser {
  int64_t Id = 0;
  int64_t OrgId = 0;
  int Version = 0;
  std::string Email;
  std::string Name;
  roletype::RoleType Role;
  int64_t InvitedByUserId = 0;
  TempUserStatus Status;
  bool EmailSent = false;
  /// The time of creation until the mail is sent.
  Time EmailSentOn;
  /// The secret in the mail's link.
  std::string Code;
  std::string RemoteAddr;
  int64_t Created = 0;  ///< In Unix seconds.
  int64_t Updated = 0;  ///< In Unix seconds.
};
RECORD(TempUser);

/// The service leaves `Url` to its caller. The inviter's fields are empty when there is none, or no longer.
struct TempUserDTO {
  int64_t Id = 0;
  int64_t OrgId = 0;
  std::string Name;
  std::string Email;
  roletype::RoleType Role;
  std::string InvitedByLogin;
  std::string InvitedByEmail;
  std::string InvitedByName;
  std::string Code;
  TempUserStatus Status;
  std::string Url;
  bool EmailSent = false;
  Time EmailSentOn;
  Time Created;
};
RECORD(TempUserDTO);

struct CreateTempUserCommand {
  std::string Email;
  std::string Name;
  int64_t OrgId = 0;
  int64_t InvitedByUserId = 0;
  TempUserStatus Status;
  std::string Code;
  roletype::RoleType Role;
  std::string RemoteAddr;
};

struct UpdateTempUserStatusCommand {
  std::string Code;
  TempUserStatus Status;
};

struct UpdateTempUserWithEmailSentCommand {
  std::string Code;
};

struct GetTempUsersQuery {
  int64_t OrgId = 0;  ///< 0 for all organisations.
  /// In any case of letters; empty for all addresses. `sqlstore::IsSameIdentity` tells whether a found address is it.
  std::string Email;
  TempUserStatus Status;
};

struct GetTempUserByCodeQuery {
  std::string Code;
};

struct ExpireTempUsersCommand {
  Time OlderThan;  ///< What was created at this very second expires too.
};

}  // namespace lumeris::models

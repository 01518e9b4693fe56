#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"
#include "base/records/records.h"
#include "base/time/duration.h"

/// The ways in which a data source may prove itself to AWS, and which of them the operator allows.
namespace lumeris::awsds {

/// Used like an enumeration; it is a class for the sake of its JSON form, which is its name.
class AuthType {
 public:
  enum Kind : int {
    Default,      ///< The first credentials that the machine offers.
    SharedCreds,  ///< A profile of the shared credentials file.
    Keys,         ///< The data source's own keys.
    EC2IAMRole,   ///< The role of the EC2 instance.
  };

  constexpr AuthType(Kind kind = Default) : kind(kind) {}
  constexpr operator Kind() const { return kind; }

  Result<> WriteJSON(json::Writer& writer) const;
  /// Takes any string: an unknown name is `Default`.
  Result<> ReadJSON(json::Reader& reader);

 private:
  Kind kind;
};
RECORD(AuthType);

/// "default", "credentials", "keys" or "ec2_iam_role".
std::string_view String(AuthType type);

/// Reads the names that `String` gives, and the older "arn" and "sharedCreds".
Result<AuthType> ToAuthType(std::string_view name);

struct AuthSettings {
  /// Names as `String` gives them.
  std::vector<std::string> AllowedAuthProviders;
  bool AssumeRoleEnabled = true;
  std::optional<Duration> SessionDuration;
};

/// From AWS_AUTH_AllowedAuthProviders, AWS_AUTH_AssumeRoleEnabled and AWS_AUTH_SESSION_DURATION. What is missing or
/// unreadable is logged and takes its default.
AuthSettings ReadAuthSettingsFromEnvironmentVariables();

}  // namespace lumeris::awsds

/*
 * Translates between auth types and their names, in plain calls and in JSON, and gathers the AWS
 * settings from the environment. Both directions of the translation search the one table Names, so
 * they cannot drift apart. Each of the three environment readers supplies its own default, so a
 * bad value in one variable leaves the other settings alone.
 */
#include "plugin-sdk/aws/awsds/auth_settings.h"

#include <utility>

#include "base/json/json.h"
#include "base/os/environment.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/time/duration_text.h"
#include "plugin-sdk/backend/log/log.h"

namespace lumeris::awsds {
namespace {

/// The first name of a type is its proper one.
constexpr std::pair<std::string_view, AuthType::Kind> Names[] = {
    {"default", AuthType::Default},         {"arn", AuthType::Default}, {"credentials", AuthType::SharedCreds},
    {"sharedCreds", AuthType::SharedCreds}, {"keys", AuthType::Keys},   {"ec2_iam_role", AuthType::EC2IAMRole},
};

std::vector<std::string> ReadAllowedProviders() {
  std::vector<std::string> providers;
  // Blank pieces are dropped before the test for an empty list, so " , " counts as no setting at
  // all and gets the fallback.
  for (const std::string& piece : text::Split(os::GetEnv("AWS_AUTH_AllowedAuthProviders"), ",")) {
    if (const std::string_view name = text::TrimSpace(piece); !name.empty()) {
      providers.emplace_back(name);
    }
  }
  if (providers.empty()) {
    backend::Logger().Warn("could not find allowed auth providers. falling back to 'default, keys, credentials'");
    return {"default", "keys", "credentials"};
  }
  return providers;
}

bool ReadAssumeRoleEnabled() {
  constexpr std::string_view Variable = "AWS_AUTH_AssumeRoleEnabled";
  const std::string value = os::GetEnv(Variable);
  if (value.empty()) {
    backend::Logger().Warn("environment variable missing. falling back to enable assume role", "var", Variable);
    return true;
  }
  const Result<bool> enabled = text::ParseBool(value);
  if (!enabled.Ok()) {
    backend::Logger().Error("could not parse env variable", "var", Variable);
  }
  // An unreadable value means the same as a missing one: assuming roles stays enabled.
  return enabled.Or(true);
}

std::optional<Duration> ReadSessionDuration() {
  constexpr std::string_view Variable = "AWS_AUTH_SESSION_DURATION";
  const std::string value = os::GetEnv(Variable);
  if (value.empty()) {
    return std::nullopt;
  }
  const Result<Duration> duration = ParseExtendedDuration(value);
  if (!duration) {
    backend::Logger().Error("could not parse env variable", "var", Variable);
    return std::nullopt;
  }
  return *duration;
}

}  // namespace

std::string_view String(AuthType type) {
  // The search stops at the first entry of a type, which is why SharedCreds comes out as
  // "credentials"; a further name must go behind the proper one.
  for (const auto& [name, named] : Names) {
    if (named == type) {
      return name;
    }
  }
  errors::Fail("Unrecognized auth type %d", static_cast<int>(type));
}

Result<AuthType> ToAuthType(std::string_view name) {
  for (const auto& [known, type] : Names) {
    if (known == name) {
      return type;
    }
  }
  return errors::Format("invalid auth type: %s", name);
}

Result<> AuthType::WriteJSON(json::Writer& writer) const {
  return writer.String(String(*this)).Status();
}

Result<> AuthType::ReadJSON(json::Reader& reader) {
  const std::string_view name = reader.ReadString();
  // Something other than a string fails here and leaves the type unchanged. A string goes on, and
  // ToAuthType's error for an unknown name turns into Default.
  TRY(reader.Status());
  *this = ToAuthType(name).Or(Default);
  return {};
}

DESCRIBE_OPAQUE(AuthType);

AuthSettings ReadAuthSettingsFromEnvironmentVariables() {
  return {.AllowedAuthProviders = ReadAllowedProviders(),
          .AssumeRoleEnabled = ReadAssumeRoleEnabled(),
          .SessionDuration = ReadSessionDuration()};
}

}  // namespace lumeris::awsds

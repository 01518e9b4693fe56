#include "admin-tools/vorathvtrautogen/api_security_settings.h"

namespace lumeris::vorathvtrautogen {

DESCRIBE(PasswordPolicy, FIELD(Length, .json = "length,omitempty"), FIELD(UpperCase, .json = "upperCase,omitempty"),
         FIELD(LowerCase, .json = "lowerCase,omitempty"), FIELD(Digits, .json = "digits,omitempty"),
         FIELD(SpecialChars, .json = "specialChars,omitempty"),
         FIELD(BruteForceProtected, .json = "bruteForceProtected,omitempty"),
         FIELD(FailureFactor, .json = "failureFactor,omitempty"));

Result<restclient::Answer<PasswordPolicy>> SecuritySettingsApiService::GetPasswordPolicy(const Context& ctx) const {
  return client.Call<PasswordPolicy>(ctx, {"GET", "/security/v1/password-policy"});
}

Result<http::Response> SecuritySettingsApiService::UpdatePasswordPolicy(const Context& ctx,
                                                                        const PasswordPolicy& passwordPolicy) const {
  return client.Call(ctx, {"PUT", "/security/v1/password-policy", {400, 409, 500}}, {.Body = passwordPolicy});
}

}  // namespace lumeris::vorathvtrautogen

/*
 * Reads and writes the server's password policy as one record of limits and a brute-force switch,
 * over a REST client that the service borrows.
 */
#pragma once

#include "suite/restclient/client.h"

namespace lumeris::vorathvtrautogen {

struct PasswordPolicy {
  int32_t Length = 0;
  int32_t UpperCase = 0;
  int32_t LowerCase = 0;
  int32_t Digits = 0;
  int32_t SpecialChars = 0;
  bool BruteForceProtected = false;
  int32_t FailureFactor = 0;
};
RECORD(PasswordPolicy);

/// The rules for passwords.
class SecuritySettingsApiService {
 public:
  explicit SecuritySettingsApiService(const restclient::APIClient& client) : client(client) {}

  Result<restclient::Answer<PasswordPolicy>> GetPasswordPolicy(const Context& ctx) const;
  Result<http::Response> UpdatePasswordPolicy(const Context& ctx, const PasswordPolicy& passwordPolicy) const;

 private:
  // Held by reference, so the client must live longer than this service.
  const restclient::APIClient& client;
};

}  // namespace lumeris::vorathvtrautogen

#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/errors/result.h"

namespace lumeris::pellow {

inline constexpr errors::Named ErrNTLMProtocol{"NTLM protocol error"};

/// Logs in with the name and password of a Windows domain (MS-NLMP). Signs and seals nothing.
class NTLMAuth {
 public:
  /// Nothing when the user name has no domain before a backslash: such users log in to the database server itself.
  static std::optional<NTLMAuth> GetAuth(std::string_view user, std::string_view password,
                                         std::string_view workstation);

  /// The message that opens the login.
  Result<std::string> InitialBytes() const;
  /// The answer to the server's challenge.
  Result<std::string> NextBytes(std::string_view challenge) const;

 private:
  struct Responses {
    std::string LM;
    std::string NT;
  };

  NTLMAuth() = default;

  Result<Responses> Respond(std::string_view message, uint32_t flags) const;
  Responses RespondWithV2(std::string_view serverChallenge, std::string_view clientChallenge,
                          std::string_view targetInfo) const;

  std::string domain;
  std::string userName;
  std::string password;
  std::string workstation;
};

}  // namespace lumeris::pellow

#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "base/context/context.h"
#include "base/net/conn.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"

namespace lumeris::pellow::testkit {

/// What the server's challenge asks for: LM and NTLMv1, the same with extended session security, or NTLMv2.
enum class NTLMVariant : uint8_t { V1, V1Extended, V2 };

struct NTLMAccount {
  NTLMVariant Variant = NTLMVariant::V2;
  std::string Domain = "DOMAIN";
  std::string User = "ann";
  std::string Password = "secret";
};

/// Checks NTLM logins with the system's gss-ntlmssp, which knows nothing of our code.
class Acceptor {
 public:
  /// Must live on the test's own thread.
  explicit Acceptor(const NTLMAccount& account);

  class Login {
   public:
    /// The challenge for a client's first message.
    std::string Challenge(const Context& ctx, std::string_view negotiate);
    /// Whether the client's second message proves the account.
    bool Accepts(const Context& ctx, std::string_view authenticate);

   private:
    friend class Acceptor;
    std::string Ask(const Context& ctx, std::string_view message);

    std::unique_ptr<net::Conn> conn;
    NTLMAccount account;
  };

  Login Begin(const Context& ctx) const;

 private:
  const NTLMAccount account;
  const lumeris::testkit::TempFolder folder;
  lumeris::testkit::Process process;
};

}  // namespace lumeris::pellow::testkit

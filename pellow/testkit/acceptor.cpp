/*
 * Lets tests check NTLM messages against a separate Python process. The constructor starts that
 * process for one account, Begin opens a connection to it over a Unix socket, and the Login then
 * asks for a challenge and afterwards for a verdict on the same connection. Each question and each
 * answer is one line of text.
 */
#include "pellow/testkit/acceptor.h"

#include "base/crypto/encoding.h"
#include "base/net/buffered_reader.h"
#include "base/net/dial.h"
#include "base/text/format.h"

namespace lumeris::pellow::testkit {

namespace {

std::string CompatibilityLevel(NTLMVariant variant) {
  switch (variant) {
    case NTLMVariant::V1:
      return "0";
    case NTLMVariant::V1Extended:
      return "2";
    case NTLMVariant::V2:
      return "5";
  }
  errors::Fail("no such variant");
}

}  // namespace

Acceptor::Acceptor(const NTLMAccount& account)
    : account(account),
      process({.Arguments = {"/usr/bin/python3", "-B", "pellow/testdata/acceptor.py", folder / "socket"},
               .Environment = {{"NTLM_USER_FILE", folder.Write("users", text::Format("%s:%s:%s\n", account.Domain,
                                                                                     account.User, account.Password))},
                               {"LM_COMPAT_LEVEL", CompatibilityLevel(account.Variant)}}}) {
  // Without this wait, Begin could dial before the process listens on the socket.
  process.AwaitOutput("listening\n");
}

Acceptor::Login Acceptor::Begin(const Context& ctx) const {
  Login login;
  login.conn = MUST(net::Dial(ctx, net::Network::Unix, folder / "socket"));
  login.account = account;
  return login;
}

std::string Acceptor::Login::Challenge(const Context& ctx, std::string_view negotiate) {
  constexpr size_t FlagsOffset = 12;
  constexpr char RequestTarget = 0x04;
  std::string message(negotiate);
  if (account.Variant == NTLMVariant::V2) {
    // Without it the challenge has no information on the target, which NTLMv2 needs.
    message.at(FlagsOffset) = static_cast<char>(message.at(FlagsOffset) | RequestTarget);
  }
  return MUST(crypto::HexDecode(Ask(ctx, message)));
}

bool Acceptor::Login::Accepts(const Context& ctx, std::string_view authenticate) {
  // Acceptance must also name the expected account, so an answer for another user counts as a
  // failure.
  const std::string answer = Ask(ctx, authenticate);
  if (!answer.starts_with("refused ")) {
    return answer == text::Format("accepted %s\\%s", account.Domain, account.User);
  }
  return false;
}

std::string Acceptor::Login::Ask(const Context& ctx, std::string_view message) {
  // Hexadecimal digits never contain a line break, so the line ends where the message does.
  MUST(conn->Write(ctx, crypto::HexEncode(message) + "\n"));
  // The reader lives for one question only. Whatever it had read behind the answer would be lost,
  // so the process must send exactly one line for each message.
  net::BufferedReader reader(*conn);
  while (!reader.Buffered().ends_with('\n')) {
    if (MUST(reader.Fill(ctx)) == 0) {
      errors::Fail("the acceptor has ended");
    }
  }
  return std::string(reader.Buffered().substr(0, reader.Buffered().size() - 1));
}

}  // namespace lumeris::pellow::testkit

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/net/testkit/certificates.h"
#include "pellow/testkit/recording.h"
#include "pellow/testkit/tokens.h"

namespace lumeris::pellow::testkit {

/// One parameter of a call, as it was sent.
struct Parameter {
  std::string Name;                  ///< With its "@".
  uint8_t Status = 0;                ///< 1: it is also an output.
  std::string Type;                  ///< The whole TYPE_INFO; of a table all up to the end of the rows.
  std::optional<std::string> Value;  ///< The bytes of the value without lengths and chunks; nothing for null.

  /// For people and for comparisons: "@p1 bigint = 7", "@name nvarchar(3) = Ann", "@at datetime2(7) = null". Binaries
  /// are in hexadecimal; dates and times are written as `Cell` takes them.
  std::string Text() const;
};

struct Request {
  enum class Kind : uint8_t { Batch = 1, Call = 3, Attention = 6, BulkLoad = 7, Transaction = 14 };

  Request::Kind Kind{};
  bool Reset = false;        ///< It resets the session first.
  uint64_t Transaction = 0;  ///< The descriptor that it runs under.
  std::string Notification;  ///< The data of the header that asks for query notifications.

  /// What the request is about: the text of a batch or of the statement of sp_executesql, the name of another
  /// procedure; "attention", "bulk load"; "begin transaction N" with the number of the isolation level, "commit",
  /// "rollback".
  std::string Text;
  /// Of a call. Those of sp_executesql begin with the statement and the declarations.
  std::vector<Parameter> Parameters;
  std::string Body;  ///< All bytes after the headers.
};

struct Login {
  uint8_t AskedEncryption = 0;  ///< What the client's pre-login asked for.
  std::string AskedInstance;
  bool Encrypted = false;  ///< Whether the login itself came through TLS.

  uint32_t TDSVersion = 0;
  uint32_t PacketSize = 0;
  uint8_t OptionFlags2 = 0;
  uint8_t TypeFlags = 0;
  std::string HostName;
  std::string UserName;
  std::string Password;
  std::string AppName;
  std::string ServerName;
  std::string Database;
  std::string SSPI;
  std::string Message;  ///< The whole record.
};

/// What the server sends for a request.
struct Answer {
  /// When the client asks to stop after the answer has begun. A client that asks after a complete answer gets its
  /// confirmation in a message of its own.
  enum class Stop : uint8_t {
    Complete,    ///< The answer is whole.
    InAnswer,    ///< The rest is missing; the confirmation ends the message.
    SecondPart,  ///< The rest is missing; the tokens come once more, then the confirmation in a message of its own.
    Never,       ///< The rest is missing; no confirmation comes.
    HangUp,      ///< The server closes the connection at once, in the middle of the message.
  };

  Answer(std::string tokens, Stop stop = Stop::Complete) : Tokens(std::move(tokens)), Stop(stop) {}
  /// These bytes as they are, such as `Packets(...)` made ahead of a measurement, or broken ones.
  static Answer Raw(std::string bytes);

  std::string Tokens;
  Answer::Stop Stop;
  bool IsRaw = false;
};

/// The first byte of the server's pre-login option ENCRYPTION, whatever the client asked for.
enum class Encryption : uint8_t { LoginOnly = 0, On = 1, NotSupported = 2, Required = 3 };

struct NTLMAccount {
  /// What the server's challenge asks for: LM and NTLMv1, the same with extended session security, NTLMv2.
  enum class Variant : uint8_t { V1, V1Extended, V2 };

  NTLMAccount::Variant Variant = Variant::V2;
  std::string Domain = "DOMAIN";
  std::string User = "ann";
  std::string Password = "secret";
};

struct ServerOptions {
  testkit::Encryption Encryption = testkit::Encryption::NotSupported;
  std::optional<net::testkit::Credentials> Certificate{};  ///< Needed with TLS.
  std::string User = "sa";
  std::string Password = "secret";
  std::optional<NTLMAccount> NTLM{};  ///< The only account when there is one. An independent acceptor checks it.

  /// With a name, a Browser answers for this instance on UDP port 1434 of the server's host.
  std::string Instance{};

  std::string LoginTokens{};  ///< Further tokens in the answer to a login, such as `RoutingToken("127.0.0.1", port)`.
  std::optional<Answer> PreloginAnswer{};  ///< In place of the server's own; its tokens are the option table and data.
  std::optional<Answer> LoginAnswer{};     ///< In place of checking the login, such as `Failure(18456, "...")`.
  /// The step at which the server falls silent and keeps the connection open.
  enum class Step : uint8_t { Prelogin, TLS, Login, None };
  Step SilentFrom = Step::None;
};

/// A server that speaks TDS 7.4 on a loopback port and says what it was told to. The test's client runs in the test's
/// own thread:
///
///   Server server;
///   server.Expect("select name from people", people.Answer({{"Ann"}, {"Bob"}}));
///   ... run the query through the driver ...
///   EXPECT_EQ(server.NextRequest().Transaction, 0);
///
/// A request that nobody expects fails the test and is answered with an error. So does, at the end, an expected one
/// that never came. Connections are served side by side.
class Server {
 public:
  explicit Server(const ServerOptions& options = {});
  ~Server();

  const std::string& Host() const;
  uint16_t Port() const;
  /// "server=...;port=...;user id=...;password=...;" with `more` at the end. With an instance it has that in place of
  /// the port, with an NTLM account DOMAIN\user.
  std::string ConnectionString(std::string_view more = "") const;

  /// The next request has this text (see `Request`), and gets this answer. Texts are answered in the order in which
  /// they are expected.
  void Expect(std::string_view text, Answer answer);
  /// Every request with this text that isn't the next expected one gets this answer.
  void Always(std::string_view text, Answer answer);

  /// The requests and logins in the order in which they came, each one once. Waits for one, and fails hard when none
  /// comes for a minute.
  Request NextRequest();
  Login NextLogin();

  /// Closes the connections that are open; new ones are served.
  void DropConnections();

  /// Everything but TLS's own messages.
  const testkit::Recording& Recording() const;

 private:
  class State;
  std::unique_ptr<State> state;
};

}  // namespace lumeris::pellow::testkit

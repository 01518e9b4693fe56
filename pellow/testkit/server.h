#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/net/testkit/certificates.h"
#include "pellow/testkit/acceptor.h"
#include "pellow/testkit/recording.h"
#include "pellow/testkit/request.h"
#include "pellow/testkit/tokens.h"

namespace lumeris::pellow::testkit {

/// How an answer ends.
enum class Ending : uint8_t {
  Whole,  ///< By itself. A client that asks to stop nevertheless gets its confirmation in a message of its own.

  // The rest is missing, and the server waits for the client to ask to stop.
  Confirmed,       ///< Then the confirmation ends the message.
  ConfirmedApart,  ///< Then the tokens come once more with an end, and the confirmation in a message of its own.
  Unconfirmed,     ///< Then nothing more comes.

  HangUp,  ///< The server closes the connection in the middle of the message.
};

/// What the server sends for a request.
struct Answer {
  Answer(std::string tokens, Ending end = Ending::Whole) : Bytes(std::move(tokens)), End(end) {}
  /// Whole packets as they are: broken ones, or `Packets(...)` made ahead of a measurement. They aren't recorded.
  static Answer Raw(std::string packets);

  std::string Bytes;
  Ending End;
  bool IsRaw = false;
};

/// What the server's pre-login says about encryption, whatever the client asked for.
enum class ServerTLS : uint8_t { LoginOnly = 0, On = 1, None = 2, Required = 3 };

/// A step of connecting.
enum class Step : uint8_t { Prelogin, TLS, Login };

struct ServerOptions {
  ServerTLS TLS = ServerTLS::None;
  std::optional<net::testkit::Credentials> Certificate{};  ///< Without it the server makes one.
  std::string User = "sa";
  std::string Password = "secret";
  std::optional<NTLMAccount> NTLM{};  ///< The only account when there is one. `Acceptor` checks it.

  /// With a name, a Browser answers for this instance on UDP port 1434 of the server's host.
  std::string Instance{};

  std::string LoginTokens{};  ///< Further tokens in the answer to a login, such as `RoutingToken("127.0.0.1", port)`.
  std::optional<Answer> PreloginAnswer{};  ///< In place of the server's own: the table of options and their data.
  std::optional<Answer> LoginAnswer{};     ///< In place of checking the login, such as `Failure(18456, "...")`.
  /// The step at which the server falls silent and keeps the connection open.
  std::optional<Step> SilentAt{};
};

/// A server that speaks TDS 7.4 on a loopback port and says what it was told to. The test's client runs in the test's
/// own thread:
///
///   Server server;
///   server.Expect("select name from people", people.Answer({{"Ann"}, {"Bob"}}));
///   ... run the query through the driver ...
///   EXPECT_EQ(server.NextRequest().Transaction, 0);
///
/// A request that nobody expects fails the test and is answered with an error. An expected request that hasn't come
/// when the server is destroyed fails the test too. Connections are served side by side.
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

  /// The requests and logins in the order in which they came, each one once. Waits for one, and throws when none
  /// comes for a minute.
  Request NextRequest();
  Login NextLogin();
  /// The requests and logins not yet returned, if any. Waits until all clients have closed their connections.
  std::vector<Request> RemainingRequests();
  std::vector<Login> RemainingLogins();

  /// Closes the connections that are open; new ones are served.
  void DropConnections();

  /// Everything but TLS's own messages.
  const testkit::Recording& Recording() const;

 private:
  class State;
  std::unique_ptr<State> state;
};

}  // namespace lumeris::pellow::testkit

#include "pellow/testkit/server.h"

#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <set>

#include "base/io/io.h"
#include "base/net/listener.h"
#include "base/net/tls.h"
#include "base/tasks/group.h"
#include "base/tasks/queue.h"
#include "base/tasks/wait.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "pellow/testkit/link.h"

namespace lumeris::pellow::testkit {

namespace {

/// The data of each option.
std::map<uint8_t, std::string> ReadPrelogin(std::string_view message) {
  constexpr uint8_t End = 0xFF;
  std::map<uint8_t, std::string> options;
  for (size_t at = 0; static_cast<uint8_t>(message.at(at)) != End; at += 5) {
    options[static_cast<uint8_t>(message[at])] =
        message.substr(Big(message.substr(at + 1, 2)), Big(message.substr(at + 3, 2)));
  }
  return options;
}

std::string PreloginAnswer(ServerTLS encryption) {
  // The version, encryption, instance, thread and several requests at a time.
  const std::vector<std::string> data = {std::string("\x10\0\x03\xE8\0\0", 6),
                                         Little(static_cast<uint8_t>(encryption), 1), Little(0, 1), "", Little(0, 1)};
  std::string table;
  std::string all;
  for (const std::string& option : data) {
    const size_t offset = 5 * data.size() + 1 + all.size();
    table += {static_cast<char>(table.size() / 5), static_cast<char>(offset >> 8), static_cast<char>(offset), 0,
              static_cast<char>(option.size())};
    all += option;
  }
  return table + '\xFF' + all;
}

net::TLSContext ServerSettings(const std::optional<net::testkit::Credentials>& given) {
  const net::testkit::Credentials own = given ? *given : net::testkit::Authority().Issue();
  // Version 1.3 is on offer, and a client that takes it doesn't get through.
  return MUST(net::TLSContext::ForServer({.Certificate = MUST(net::KeyPair::FromPEM(own.Certificate, own.Key))}));
}

template <class T>
std::vector<T> TakeAll(tasks::Queue<T>& queue) {
  std::vector<T> all;
  while (std::optional<T> one = queue.Poll()) {
    all.push_back(std::move(*one));
  }
  return all;
}

std::string Confirmation() {
  return DoneToken(0, DoneAttention);
}

}  // namespace

Answer Answer::Raw(std::string packets) {
  Answer answer(std::move(packets));
  answer.IsRaw = true;
  return answer;
}

class Server::State {
 public:
  explicit State(const ServerOptions& options) : Options(options) {
    if (options.TLS != ServerTLS::None) {
      tls = ServerSettings(options.Certificate);
    }
    if (options.NTLM) {
      acceptor.emplace(*options.NTLM);
    }
    if (!options.Instance.empty()) {
      StartBrowser();
    }
    listener = MUST(net::Listen({}, net::Network::TCP, Host + ":0"));
    running.Start([this](const Context& ctx) { return AcceptConnections(ctx); });
    if (browser) {
      running.Start([this](const Context& ctx) { return AnswerBrowsers(ctx); });
    }
  }

  ~State() {
    running.Cancel();
    running.Wait().Ignore();
    for (const auto& [text, answer] : expected) {
      ADD_FAILURE() << "this request never came: " << text;
    }
  }

  uint16_t Port() const { return listener->Addr().Port; }

  void Expect(std::string_view text, Answer answer) {
    const std::lock_guard lock(mutex);
    expected.emplace_back(text, std::make_shared<const Answer>(std::move(answer)));
  }

  void Always(std::string_view text, Answer answer) {
    const std::lock_guard lock(mutex);
    always.insert_or_assign(std::string(text), std::make_shared<const Answer>(std::move(answer)));
  }

  void DropConnections() {
    const std::lock_guard lock(mutex);
    for (net::Conn* conn : connections) {
      conn->Close();
    }
  }

  void AwaitClients() {
    std::unique_lock lock(mutex);
    if (!closed.wait_for(lock, 1min, [this] { return connections.empty(); })) {
      errors::Fail("a client keeps its connection open");
    }
  }

  const ServerOptions Options;
  std::string Host = "127.0.0.1";
  testkit::Recording Recording;
  tasks::Queue<Request> Requests{SIZE_MAX};
  tasks::Queue<Login> Logins{SIZE_MAX};

 private:
  // --- connections ---

  Result<> AcceptConnections(const Context& ctx) {
    for (int number = 0;; ++number) {
      std::shared_ptr<net::Conn> conn = TRY(listener->Accept(ctx));
      {
        const std::lock_guard lock(mutex);
        connections.insert(conn.get());
      }
      running.Start([this, conn, number](const Context& ctx) {
        try {
          // A client may leave whenever it likes.
          Serve(Link(ctx, *conn, Recording, number), ctx).Ignore();
        } catch (const std::exception& failure) {
          ADD_FAILURE() << failure.what();
        }
        const std::lock_guard lock(mutex);
        connections.erase(conn.get());
        conn->Close();
        closed.notify_all();
        return Result<>();
      });
    }
  }

  Result<> Serve(Link link, const Context& ctx) {
    Login login = TRY(Greet(link));
    TRY(LogIn(link, ctx, std::move(login)));
    for (;;) {
      const Message message = TRY(link.Read());
      const Request request = ReadRequest(static_cast<RequestKind>(message.Type), message.Reset, message.Payload);
      Requests.Offer(request);
      if (request.Kind == RequestKind::Attention) {
        TRY(link.Reply(Confirmation()));
      } else {
        TRY(Respond(link, *AnswerTo(request.Text)));
      }
    }
  }

  /// Keeps the connection open and says nothing.
  static Result<> BeSilent(Link& link) {
    for (;;) {
      TRY(link.Read());
    }
  }

  Result<Login> Greet(Link& link) {
    const Message message = TRY(link.Read());
    if (message.Type != PreloginPacket) {
      errors::Fail("the client begins with a message of type %d", message.Type);
    }
    std::map<uint8_t, std::string> options = ReadPrelogin(message.Payload);
    Login login;
    login.AskedEncryption = static_cast<uint8_t>(options[1].at(0));
    login.AskedInstance = text::TrimSuffix(options[2], std::string_view("\0", 1));
    if (Options.SilentAt == Step::Prelogin) {
      TRY(BeSilent(link));
    }
    TRY(Respond(link, Options.PreloginAnswer.value_or(Answer(PreloginAnswer(Options.TLS)))));
    if (Options.SilentAt == Step::TLS) {
      TRY(BeSilent(link));
    }
    if (tls) {
      TRY(link.StartTLS(*tls, Options.TLS == ServerTLS::LoginOnly));
    }
    login.Encrypted = link.IsEncrypted();
    return login;
  }

  Result<> LogIn(Link& link, const Context& ctx, Login login) {
    const Message message = TRY(link.Read());
    if (message.Type != LoginPacket) {
      errors::Fail("the client has sent a message of type %d in place of its login", message.Type);
    }
    const Login greeting = std::exchange(login, ReadLogin(message.Payload));
    login.AskedEncryption = greeting.AskedEncryption;
    login.AskedInstance = greeting.AskedInstance;
    login.Encrypted = greeting.Encrypted;
    Logins.Offer(login);
    if (login.PacketSize < 512 || login.PacketSize > 32767) {
      errors::Fail("the client wants packets of %d bytes", login.PacketSize);
    }
    link.SetPacketSize(login.PacketSize);
    if (Options.SilentAt == Step::Login) {
      TRY(BeSilent(link));
    }
    if (Options.LoginAnswer) {
      return Respond(link, *Options.LoginAnswer);
    }
    if (!TRY(IsAccepted(link, ctx, login))) {
      return link.Reply(Failure(18456, text::Format("Login failed for user '%s'.", login.UserName)));
    }
    const std::string packetSize = std::to_string(login.PacketSize);
    return link.Reply(EnvChangeToken(1, login.Database.empty() ? "master" : login.Database, "master") +
                      LoginAckToken() + EnvChangeToken(4, packetSize, std::to_string(FirstPacketSize)) +
                      Options.LoginTokens + DoneToken());
  }

  Result<bool> IsAccepted(Link& link, const Context& ctx, const Login& login) const {
    if (!acceptor) {
      return login.UserName == Options.User && login.Password == Options.Password;
    }
    if (login.SSPI.empty()) {
      return false;
    }
    Acceptor::Login check = acceptor->Begin(ctx);
    TRY(link.Reply(SSPIToken(check.Challenge(ctx, login.SSPI))));
    const Message message = TRY(link.Read());
    if (message.Type != SSPIPacket) {
      errors::Fail("the client has answered the challenge with a message of type %d", message.Type);
    }
    return check.Accepts(ctx, message.Payload);
  }

  // --- answers ---

  std::shared_ptr<const Answer> AnswerTo(const std::string& text) {
    const std::lock_guard lock(mutex);
    if (!expected.empty() && expected.front().first == text) {
      std::shared_ptr<const Answer> answer = std::move(expected.front().second);
      expected.pop_front();
      return answer;
    }
    if (const auto found = always.find(text); found != always.end()) {
      return found->second;
    }
    ADD_FAILURE() << "nobody expects this request: " << text
                  << (expected.empty() ? "" : "\nbut this one: " + expected.front().first);
    return std::make_shared<const Answer>(Failure(50000, "nobody expects this request: " + text));
  }

  Result<> Respond(Link& link, const Answer& answer) {
    if (answer.IsRaw) {
      return link.SendUnrecorded(answer.Bytes);
    }
    if (answer.End == Ending::Whole) {
      return link.Reply(answer.Bytes);
    }
    TRY(link.BeginReply(answer.Bytes));
    if (answer.End == Ending::HangUp) {
      return io::ErrEOF;
    }
    const Message message = TRY(link.Read());
    Requests.Offer(ReadRequest(static_cast<RequestKind>(message.Type), message.Reset, message.Payload));
    if (message.Type != static_cast<uint8_t>(RequestKind::Attention)) {
      errors::Fail("the client has sent a message of type %d in the middle of an answer", message.Type);
    }
    if (answer.End == Ending::Unconfirmed) {
      return BeSilent(link);
    }
    if (answer.End == Ending::ConfirmedApart) {
      TRY(link.Reply(answer.Bytes + DoneToken()));
    }
    return link.Reply(Confirmation());
  }

  // --- the Browser ---

  /// Every instance has a host of its own, since the port is always the same.
  void StartBrowser() {
    constexpr int Hosts = 250 * 250;
    for (int i = 0; i < Hosts && !browser; ++i) {
      const int host = (getpid() + i) % Hosts;
      Host = text::Format("127.1.%d.%d", host / 250, host % 250 + 1);
      if (Result<std::unique_ptr<net::Conn>> bound = net::ListenPacket({}, net::Network::UDP, Host + ":1434")) {
        browser = std::move(bound).Take();
      }
    }
    if (!browser) {
      errors::Fail("no loopback address has a free port 1434");
    }
  }

  Result<> AnswerBrowsers(const Context& ctx) const {
    constexpr char AllInstances = 3;
    const std::string record = text::Format(
        "ServerName;scripted;InstanceName;%s;IsClustered;No;Version;16.0.1000.6;tcp;%d;;", Options.Instance, Port());
    const std::string answer = Little(5, 1) + Little(record.size(), 2) + record;
    for (;;) {
      TRY(tasks::WaitForDescriptor(ctx, browser->Descriptor(), POLLIN));
      sockaddr_storage client{};
      socklen_t size = sizeof(client);
      char question = 0;
      const ssize_t length =
          recvfrom(browser->Descriptor(), &question, 1, MSG_TRUNC, reinterpret_cast<sockaddr*>(&client), &size);
      if (length < 0) {
        continue;
      }
      if (length != 1 || question != AllInstances) {
        ADD_FAILURE() << "the Browser was asked something else than for all instances";
        continue;
      }
      sendto(browser->Descriptor(), answer.data(), answer.size(), 0, reinterpret_cast<sockaddr*>(&client), size);
    }
  }

  std::optional<net::TLSContext> tls;
  std::optional<Acceptor> acceptor;
  std::unique_ptr<net::Conn> browser;
  std::unique_ptr<net::Listener> listener;

  std::mutex mutex;
  std::condition_variable closed;
  std::set<net::Conn*> connections;
  std::deque<std::pair<std::string, std::shared_ptr<const Answer>>> expected;
  std::map<std::string, std::shared_ptr<const Answer>, std::less<>> always;

  tasks::Group running{{}, tasks::Group::OnFailure::KeepGoing};
};

Server::Server(const ServerOptions& options) : state(std::make_unique<State>(options)) {}

Server::~Server() = default;

const std::string& Server::Host() const {
  return state->Host;
}

uint16_t Server::Port() const {
  return state->Port();
}

std::string Server::ConnectionString(std::string_view more) const {
  const ServerOptions& options = state->Options;
  const std::string place = options.Instance.empty() ? text::Format("server=%s;port=%d", Host(), Port())
                                                     : text::Format("server=%s\\%s", Host(), options.Instance);
  const std::string user = options.NTLM ? options.NTLM->Domain + "\\" + options.NTLM->User : options.User;
  return text::Format("%s;user id=%s;password=%s;%s", place, user,
                      options.NTLM ? options.NTLM->Password : options.Password, more);
}

void Server::Expect(std::string_view text, Answer answer) {
  state->Expect(text, std::move(answer));
}

void Server::Always(std::string_view text, Answer answer) {
  state->Always(text, std::move(answer));
}

Request Server::NextRequest() {
  return MUST(state->Requests.Receive(Context().WithTimeout(1min)));
}

Login Server::NextLogin() {
  return MUST(state->Logins.Receive(Context().WithTimeout(1min)));
}

std::vector<Request> Server::RemainingRequests() {
  state->AwaitClients();
  return TakeAll(state->Requests);
}

std::vector<Login> Server::RemainingLogins() {
  state->AwaitClients();
  return TakeAll(state->Logins);
}

void Server::DropConnections() {
  state->DropConnections();
}

const Recording& Server::Recording() const {
  return state->Recording;
}

}  // namespace lumeris::pellow::testkit

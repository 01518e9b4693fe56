#include "pellow/connect.h"

#include "base/text/unicode.h"
#include "pellow/dial.h"
#include "pellow/encryption.h"
#include "pellow/login.h"
#include "pellow/ntlm.h"
#include "pellow/prelogin.h"
#include "pellow/tokens.h"

namespace lumeris::pellow {
namespace {

/// Servers send a login on once, to a replica. More would be servers that point at each other.
constexpr int MaxRoutings = 10;

/// Until the answer to the login has set another.
constexpr size_t FirstPacketSize = 4096;
/// Characters of the login's texts, with room for its head.
constexpr size_t MaxInFirstPacket = FirstPacketSize / sizeof(char16_t) - 64;

Encryption WantedEncryption(const ConnectParams& params) {
  if (params.DisableEncryption) {
    return Encryption::NotSupported;
  }
  return params.Encrypt ? Encryption::On : Encryption::Off;
}

Result<LoginRecord> MakeLoginRecord(const ConnectParams& params, const std::optional<NTLMAuth>& auth) {
  LoginRecord record;
  record.PacketSize = params.PacketSize;
  record.TypeFlags = params.TypeFlags;
  record.HostName = params.Workstation;
  record.AppName = params.AppName;
  record.ServerName = params.Host;
  record.Database = params.Database;
  if (auth) {
    record.SSPI = TRY(auth->InitialBytes());
    record.OptionFlags2 |= LoginRecord::IntegratedSecurity;
  } else {
    record.UserName = params.User;
    record.Password = params.Password;
  }
  return record;
}

/// Agrees on encryption and sends the login as that wants it.
Result<> SendCredentials(const Context& ctx, Session& session, const ConnectParams& params,
                         const std::optional<NTLMAuth>& auth) {
  const LoginRecord record = TRY(MakeLoginRecord(params, auth));
  const auto send = [&] { return SendLogin(ctx, session.Buffer, record); };

  const Encryption answer = TRY(ExchangePrelogin(ctx, session.Buffer, WantedEncryption(params), params.Instance));
  if (params.Encrypt && (answer == Encryption::Off || answer == Encryption::NotSupported)) {
    return errors::New("Server does not support encryption");
  }
  if (answer == Encryption::NotSupported) {
    return send();
  }
  if (answer == Encryption::Off) {
    // TLS carries the first packet alone. The password, which comes last of these, must lie in there.
    if (record.HostName.size() + record.UserName.size() + record.Password.size() > MaxInFirstPacket) {
      return errors::New("the names and credentials of the login are too long");
    }
    return SendWithTLS(ctx, session, params, send);
  }
  TRY(StartTLS(ctx, session, params));
  return send();
}

Result<> AnswerChallenge(const Context& ctx, Session& session, const std::optional<NTLMAuth>& auth,
                         std::string_view challenge) {
  if (!auth) {
    return errors::New("Login error: the server asks for Windows authentication, but the user name has no domain");
  }
  const std::string answer = TRY(auth->NextBytes(challenge));
  session.Buffer.BeginPacket(PacketType::SSPI, false);
  TRY(session.Buffer.Write(ctx, answer));
  return session.Buffer.FinishPacket(ctx);
}

/// Reads one message of the server. Returns whether it has decided on the login.
Result<bool> ReadLoginAnswer(const Context& ctx, Session& session, const std::optional<NTLMAuth>& auth) {
  const auto failure = [](const Error& cause) { return errors::Format("Login error: %w", cause); };
  bool decided = false;
  ResponseReader reader(Context::Background(), session);
  for (;;) {
    switch (TRY_OR(reader.Next(), failure(error))) {
      case Token::End:
        return decided;
      case Token::SSPI:
        TRY(AnswerChallenge(ctx, session, auth, reader.SSPI()));
        break;
      case Token::Done:
        if (reader.Done().IsError()) {
          return failure(reader.Done().GetError());
        }
        decided = true;
        break;
      default:
        break;
    }
  }
}

Result<> FinishLogin(const Context& ctx, Session& session, const std::optional<NTLMAuth>& auth) {
  while (!TRY(ReadLoginAnswer(ctx, session, auth))) {
  }
  if (!session.Login) {
    return errors::New("Login failed");
  }
  return {};
}

Result<> LogIn(const Context& ctx, Session& session, const ConnectParams& params) {
  const auto auth = NTLMAuth::GetAuth(params.User, params.Password, params.Workstation);
  TRY(SendCredentials(ctx, session, params, auth));

  // A reader whose context ends asks the server to stop and waits for its consent. Here closing the stream is enough.
  Subscription interrupt = ctx.OnDone([&session] { session.Stream->Close(); });
  const Result<> outcome = FinishLogin(ctx, session, auth);
  interrupt = {};
  TRY(ctx.Check());
  return outcome;
}

Result<std::unique_ptr<Session>> ConnectOnce(const Context& ctx, ConnectParams params, const Dialer& dialer,
                                             const OptionalLogger& log) {
  const CancelScope dialing = params.DialTimeout > 0s ? ctx.WithTimeout(params.DialTimeout) : ctx.WithCancel();
  if (!params.Instance.empty() && params.Port == 0) {
    params.Instance = text::ToUpper(params.Instance);
    params.Port = TRY(FindInstancePort(dialing, dialer, params.Host, params.Instance));
  }
  for (int i = 0; i <= MaxRoutings; ++i) {
    auto session = std::make_unique<Session>(TRY(DialConnection(dialing, dialer, params)), FirstPacketSize);
    session->LogFlags = params.LogFlags;
    session->Log = log;
    TRY(LogIn(ctx, *session, params));
    if (session->RoutedServer.empty()) {
      return session;
    }
    params.Host = session->RoutedServer;
    params.Port = session->RoutedPort;
    if (!params.HostInCertificateProvided) {
      params.HostInCertificate = params.Host;
    }
  }
  return errors::New("Login error: the servers keep sending the login on");
}

}  // namespace

Result<std::unique_ptr<Session>> Connect(const Context& ctx, const ConnectParams& params, const Dialer* dialer,
                                         const OptionalLogger& log) {
  const NetDialer own(params.KeepAlive);
  const Dialer& used = dialer != nullptr ? *dialer : own;
  Result<std::unique_ptr<Session>> session = ConnectOnce(ctx, params, used, log);
  if (session || params.FailOverPartner.empty()) {
    return session;
  }
  ConnectParams partner = params;
  partner.Host = params.FailOverPartner;
  if (params.FailOverPort != 0) {
    partner.Port = params.FailOverPort;
  }
  return ConnectOnce(ctx, std::move(partner), used, log);
}

}  // namespace lumeris::pellow

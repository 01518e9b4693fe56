#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/http/client.h"
#include "base/http/testkit/test_server.h"
#include "base/tasks/queue.h"
#include "pkg/services/notifications/notifications.h"
#include "pkg/setting/notification_services.h"

namespace lumeris::notifications::testkit {

struct Call {
  std::string Method;
  std::string Target;  ///< Path and query, as they were sent.
  http::Header Header;
  std::string Body;
};

struct PeerAnswer {
  int Status = 200;
  std::string Body;
};

/// The notification service, and a peer that stands for all outside services and records what they are sent.
class RecordingPeer : public Service {
 public:
  RecordingPeer();

  /// With the peer's URL in place of "{peer}".
  std::string Complete(std::string_view text) const;

  /// The requests since the last call, as tables show them: the first line, the headers that matter, and the body. Of a
  /// form each part is a line.
  std::string Sent();

  Result<> SendEmailCommandHandler(const Context& ctx, const models::SendEmailCommand& command) override;
  Result<> SendEmailCommandHandlerSync(const Context& ctx, const models::SendEmailCommandSync& command) override;
  Result<> SendWebhookSync(const Context& ctx, const models::SendWebhookSync& command) override;

  tasks::Queue<PeerAnswer> Answers{100};  ///< For the next calls; after them 200 without a body.
  tasks::Queue<Call> Calls{100};
  std::vector<models::SendEmailCommandSync> Mails;

 private:
  void Serve(http::ResponseWriter& writer, http::Request& request);

  const http::Client webhookClient;
  http::testkit::TestServer peer;

 public:
  const setting::NotificationServicesSettings Hosts;  ///< Each is the peer.
};

/// A block in a table of requests: lines such as "kind: slack", and what is then sent.
struct Exchange {
  Exchange(std::string_view block, const std::vector<std::string_view>& more);

  std::string Text;  ///< The whole block.
  std::string Kind;
  std::string Settings = "{}";
  std::map<std::string, std::string> Secrets;  ///< From lines such as "secret: token=xoxb".
  std::vector<PeerAnswer> Answers;             ///< From lines such as "answer: 500 try later".
  std::map<std::string, std::string> Given;    ///< The lines that only this table has.
  std::string Requests;                        ///< As `RecordingPeer::Sent` shows them.
};

/// The blocks of a file, which empty lines separate. Those that begin with "#" are comments. `more` names the lines
/// that this table has besides the usual ones.
std::vector<Exchange> ReadExchanges(const std::string& path, const std::vector<std::string_view>& more);

}  // namespace lumeris::notifications::testkit

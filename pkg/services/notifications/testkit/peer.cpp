#include "pkg/services/notifications/testkit/peer.h"

#include <algorithm>

#include "base/io/io.h"
#include "base/os/file.h"
#include "base/testkit/process.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/notifications/notificationsimpl/webhook.h"

namespace lumeris::notifications::testkit {

RecordingPeer::RecordingPeer()
    : webhookClient(NewWebhookClient()),
      peer(std::bind_front(&RecordingPeer::Serve, this)),
      Hosts{peer.URL(), peer.URL(), peer.URL(), peer.URL(), peer.URL(), peer.URL(), peer.URL(), peer.URL()} {}

std::string RecordingPeer::Complete(std::string_view text) const {
  return text::ReplaceAll(text, "{peer}", peer.URL());
}

std::string RecordingPeer::Sent() {
  std::string requests;
  while (const std::optional<Call> call = Calls.Poll()) {
    requests += text::Format("%s %s\n", call->Method, call->Target);
    std::string body = call->Body;
    for (const auto& [name, value] : call->Header) {
      if (value.starts_with("multipart/")) {
        const std::string reader = "pkg/services/notifications/testkit/read_form.js";
        body = lumeris::testkit::Run({{"node", reader, std::string(value)}, {}, body}).Output;
      } else if (name == "Accept" || name == "Authorization" || name == "Content-Type") {
        requests += text::Format("%s: %s\n", name, value);
      }
    }
    requests += body.empty() || body.ends_with('\n') ? body : body + "\n";
  }
  return requests;
}

Result<> RecordingPeer::SendEmailCommandHandler(const Context&, const models::SendEmailCommand&) {
  return errors::New("alerts wait until their mail is sent");
}

Result<> RecordingPeer::SendEmailCommandHandlerSync(const Context&, const models::SendEmailCommandSync& command) {
  Mails.push_back(command);
  return {};
}

Result<> RecordingPeer::SendWebhookSync(const Context& ctx, const models::SendWebhookSync& command) {
  return SendWebRequestSync(ctx, webhookClient, log::New("notifications"), command);
}

void RecordingPeer::Serve(http::ResponseWriter& writer, http::Request& request) {
  Calls.Offer({.Method = request.Method,
               .Target = request.RequestURI,
               .Header = request.Header,
               .Body = request.Body ? MUST(io::ReadAll(*request.Body)) : ""});
  const PeerAnswer answer = Answers.Poll().value_or(PeerAnswer{});
  writer.WriteHeader(answer.Status);
  writer.Write(answer.Body).Ignore();
}

Exchange::Exchange(std::string_view block, const std::vector<std::string_view>& more) : Text(block) {
  const size_t start = std::min({block.find("POST "), block.find("PUT "), block.size()});
  Requests = block.substr(start);
  for (const std::string_view line : text::SplitViews(text::TrimSuffix(block.substr(0, start), "\n"), "\n")) {
    const auto [name, value, _] = text::Cut(line, ": ");
    if (name == "kind") {
      Kind = value;
    } else if (name == "settings") {
      Settings = value;
    } else if (name == "secret") {
      const auto [key, secret, _] = text::Cut(value, "=");
      Secrets.emplace(key, secret);
    } else if (name == "answer") {
      const auto [status, body, _] = text::Cut(value, " ");
      Answers.push_back({int(MUST(text::ParseInt(status))), std::string(body)});
    } else if (std::ranges::count(more, name) > 0) {
      Given.emplace(name, value);
    } else {
      errors::Fail("%q has no meaning here", line);
    }
  }
}

std::vector<Exchange> ReadExchanges(const std::string& path, const std::vector<std::string_view>& more) {
  const std::string file = MUST(os::ReadFile(path));
  std::vector<Exchange> exchanges;
  for (const std::string_view block : text::SplitViews(text::TrimSuffix(file, "\n"), "\n\n")) {
    if (!block.starts_with('#')) {
      exchanges.emplace_back(block, more);
    }
  }
  return exchanges;
}

}  // namespace lumeris::notifications::testkit

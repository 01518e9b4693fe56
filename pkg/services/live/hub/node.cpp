/*
 * Forms the outer side of the hub: calls are passed on to the `Site` that the node owns, after
 * organisation and channel were joined into one name. Surveys and shared counts go to the site's
 * `Cluster`, which is null for a server that stands alone. `Serve` has more to do: it accepts the
 * handshake, takes the connection over from the HTTP server and hands it to a `Session` that the
 * site knows.
 */
#include "pkg/services/live/hub/node.h"

#include "base/http/request.h"
#include "base/logging/logger.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/websocket/accept.h"
#include "pkg/services/live/hub/session.h"
#include "pkg/services/live/hub/site.h"

namespace lumeris::hub {
namespace {

// Organisation 1 and channel "a" give "1/a", so equal channel names of two organisations stay
// apart.
std::string FullName(int64_t orgID, std::string_view channel) {
  return text::Concat(std::to_string(orgID), "/", channel);
}

}  // namespace

std::string ClientError::Text() const {
  return text::Format("%d: %s", Code, Message);
}

ClientError InternalError() {
  return {.Code = 100, .Message = "internal server error", .Temporary = true};
}

Node::Node(Options options) : site(std::make_unique<Site>(std::move(options))) {}

// `Shutdown` may have been called before, so it must bear a second call.
Node::~Node() {
  Shutdown();
}

Result<> Node::Join(const std::string& redisAddress) {
  return site->Join(redisAddress);
}

// The cluster isn't checked for null here or in `Survey`, hence the need for `Join` first.
Result<> Node::AnswerSurveys(SurveyHandler handler) {
  return site->Cluster()->Register(std::move(handler));
}

Result<std::vector<SurveyAnswer>> Node::Survey(const Context& ctx, std::string_view operation, std::string_view data) {
  return site->Cluster()->Survey(ctx, operation, data);
}

void Node::Serve(http::ResponseWriter& writer, const http::Request& request, const Context& ctx, std::string userID,
                 Gatekeeper& gatekeeper) {
  if (!websocket::Accept(writer, request)) {
    return;
  }
  Result<http::Surrendered> taken = http::TakeOver(writer);
  if (!taken) {
    site->Log().Error("Failed to take over a live connection", "error", taken.Err());
    return;
  }
  // Fetched now because the next line moves from `taken`.
  net::EventLoops& loops = taken->Loops;
  const auto session = std::make_shared<Session>(*site, *std::move(taken), ctx, std::move(userID), gatekeeper);
  session->Open(site->Enter(session));
  if (const Result<> started = session->Start(loops); !started) {
    site->Log().Error("Failed to watch a live connection", "error", started.Err());
    // The site already knows the session, so it is ended with a reason; a plain return would not
    // do.
    session->End({.Code = 1011, .Reason = "internal server error", .Reconnect = true});
  }
}

void Node::Shutdown() {
  site->DisconnectAll({.Code = 3001, .Reason = "shutdown", .Reconnect = true});
}

Result<> Node::Publish(int64_t orgID, std::string_view channel, std::string_view data) {
  return Publish(orgID, channel, Message{.Data = data});
}

Result<> Node::Publish(int64_t orgID, std::string_view channel, const Message& message) {
  return site->Publish(FullName(orgID, channel), {.Message = message});
}

Result<> Node::PublishLocal(int64_t orgID, std::string_view channel, std::string_view data) {
  return PublishLocal(orgID, channel, Message{.Data = data});
}

// `Deliver` reports nothing, so this succeeds even when nobody is subscribed.
Result<> Node::PublishLocal(int64_t orgID, std::string_view channel, const Message& message) {
  site->Deliver(FullName(orgID, channel), {.Message = message});
  return {};
}

Result<int64_t> Node::ClientCount(int64_t orgID, std::string_view channel) {
  const std::string name = FullName(orgID, channel);
  if (Cluster* cluster = site->Cluster()) {
    return cluster->ClientCount(name);
  }
  const std::shared_ptr<Channel> found = site->Find(name);
  // Counts those with presence, not all subscribers: of three, one of them without presence, it
  // gives 2 where `NumLocalSubscribers` gives 3.
  return found ? found->Present() : 0;
}

int64_t Node::NumLocalSubscribers(int64_t orgID, std::string_view channel) const {
  const std::shared_ptr<Channel> found = site->Find(FullName(orgID, channel));
  return found ? static_cast<int64_t>(found->Size()) : 0;
}

bool Node::MayHaveSubscribers(int64_t orgID, std::string_view channel) const {
  // With a cluster the other servers aren't asked, so true means no more than "perhaps".
  return site->Cluster() != nullptr || NumLocalSubscribers(orgID, channel) > 0;
}

Statistics Node::Count() const {
  return site->Count();
}

}  // namespace lumeris::hub

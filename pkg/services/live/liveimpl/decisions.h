#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/tasks/once.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/live/channel_handler.h"
#include "pkg/services/live/hub/node.h"
#include "pkg/services/user/signed_in_user.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; class Service; }
namespace pipeline { struct LiveChannelRule; class Pipeline; }
namespace query { class Service; }
namespace setting { struct Cfg; }
namespace user { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::live {

/// What becomes of a publication: nothing more when a channel rule has taken it.
struct PublishDecision {
  bool IsTakenByRule = false;
  std::optional<std::string> Data;  ///< What the channel made of it, if anything.
};

/// What is logged when a publication could not be decided about, by the reason.
struct PublishFailures {
  std::string_view NoHandler;
  std::string_view HandlerFailed;
};

/// Decides who may do what. A channel rule comes first, then the channel's handler. What a client may know of a refusal
/// is a `hub::ClientError`; the reasons are logged here.
class Decisions final : public hub::Gatekeeper {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    hub::Node& Node;
    ChannelHandlerGetter& Channels;
    query::Service& Queries;
    user::Service& Users;
    accesscontrol::AccessControl& AccessControl;
    accesscontrol::Service& AccessService;
    pipeline::Pipeline* Pipeline = nullptr;  ///< Null while the feature is switched off.
  };

  explicit Decisions(const Services& services) : services(services) {}

  std::optional<hub::CloseReason> OnConnect(const hub::Client& client, int64_t clients) override;
  void OnDisconnect(const hub::Client& client, const hub::CloseReason& reason) override;
  Result<SubscribeReply> OnSubscribe(const hub::Client& client, std::string_view clientChannel,
                                     std::string data) override;
  Result<> OnPublish(const hub::Client& client, std::string_view clientChannel, std::string data) override;
  Result<hub::MethodAnswer> OnMethodCall(const hub::Client& client, std::string_view method, std::string data) override;

  /// For a user who publishes on a channel of his organisation. `about` says in the log who and where.
  Result<PublishDecision> DecidePublish(const Context& ctx, const user::SignedInUser& user, std::string_view channel,
                                        const std::string& data, const PublishFailures& failures,
                                        const log::Logger& about) const;

 private:
  struct Event;

  log::Logger LoggerFor(const hub::Client& client) const;
  /// The client's, with the role and permissions that its user has now: a connection outlives those that it began with.
  Result<Context> ContextOf(const hub::Client& client, const log::Logger& about) const;
  /// `wish` is "subscribing" or "publishing".
  static Result<Event> EventOn(const Context& ctx, std::string_view clientChannel, std::string_view wish,
                               const log::Logger& about);
  Result<SubscribeReply> Subscribe(const Context& ctx, const Event& event, const std::string& data,
                                   const log::Logger& about) const;
  Result<SubscribeReply> SubscribeByRule(const Context& ctx, const Event& event, const pipeline::LiveChannelRule& rule,
                                         std::string_view data, const log::Logger& about) const;
  /// Null when there is none.
  Result<std::shared_ptr<const pipeline::LiveChannelRule>> FindRule(const user::SignedInUser& user,
                                                                    std::string_view channel,
                                                                    const log::Logger& about) const;
  Result<ChannelHandlerGetter::Found> FindHandler(const Context& ctx, const user::SignedInUser& user,
                                                  std::string_view channel, std::string_view event,
                                                  std::string_view failure, const log::Logger& about) const;

  const Services services;
  mutable tasks::SingleFlight<user::SignedInUser> userLookups;  ///< By client. Its simultaneous requests share one.
  const log::Logger logger = log::New("live");
};

}  // namespace lumeris::live

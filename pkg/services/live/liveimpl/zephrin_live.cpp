/*
 * Ties the live service together: it checks origins, hands connections to the node, publishes what
 * the decisions let through and samples usage. New reads the origins before it constructs the
 * object, so malformed settings leave no callback registered. The constructor hooks the usage
 * figures into the statistics service, Run feeds them until its loop ends, and Close then stops
 * the plug-in streams and the node.
 */
#include "pkg/services/live/liveimpl/zephrin_live.h"

#include "base/tasks/ticker.h"
#include "pkg/services/live/livecontext/livecontext.h"
#include "pkg/services/live/managedstream/managedstream.h"
#include "pkg/services/live/runstream/manager.h"
#include "pkg/services/live/survey/survey.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::live {
namespace {

constexpr Duration SampleInterval = 30min;

}  // namespace

Result<std::unique_ptr<ZephrinLive>> ZephrinLive::New(const Services& services) {
  Origins origins = TRY(Origins::New(services.Cfg.AppURL, services.Cfg.LiveAllowedOrigins));
  return std::unique_ptr<ZephrinLive>(new ZephrinLive(services, std::move(origins)));
}

// Both callbacks hold this, so the object must stay at its address for as long as the statistics
// service may call them. The member services is declared before usage and so is ready when usage
// takes the settings from it.
ZephrinLive::ZephrinLive(const Services& given, Origins origins)
    : services(given), origins(std::move(origins)), usage(services.Cfg) {
  services.UsageStats.RegisterMetricsFunc(
      [this](const Context&) -> Result<usagestats::Figures> { return usage.Collect(); });
  services.UsageStats.RegisterSendReportCallback([this] { usage.Reset(); });
}

// The request's own context would keep all of the request alive as long as the connection.
void ZephrinLive::Connect(http::ResponseWriter& writer, const http::Request& request, const user::SignedInUser& user) {
  // The user is copied, so the connection doesn't depend on how long the caller's object lives.
  const Context ctx = livecontext::SetContextSignedUser({}, std::make_shared<const user::SignedInUser>(user));
  services.Node.Serve(writer, request, ctx, std::to_string(user.UserID), services.Decisions);
}

Result<> ZephrinLive::Publish(const Context& ctx, const user::SignedInUser& user, std::string_view channel,
                              std::string data) {
  // A malformed channel fails here, before the decisions or the node see it.
  TRY(plugin_sdk::live::ParseChannel(channel));
  const log::Logger about = logger.New("user", user.UserID, "channel", channel);
  about.Debug("Publish API cmd");
  const Context own = livecontext::SetContextSignedUser(ctx, std::make_shared<const user::SignedInUser>(user));
  constexpr PublishFailures failures{.NoHandler = "Error getting channels handler",
                                     .HandlerFailed = "Error calling OnPublish"};
  const PublishDecision decision = TRY(services.Decisions.DecidePublish(own, user, channel, data, failures, about));
  // Without data in the decision nothing is published, and the call still succeeds.
  if (decision.Data) {
    if (const Result<> published = services.Node.Publish(user.OrgID, channel, *decision.Data); !published) {
      about.Error("Error publish to channel", "error", published.Err());
      return published;
    }
  }
  about.Debug("Publication successful");
  return {};
}

Result<std::vector<managedstream::ManagedChannel>> ZephrinLive::ListChannels(const Context& /*ctx*/, int64_t orgID) {
  // A server alone has no surveys and lists just the channels it knows itself.
  return services.Surveys != nullptr ? services.Surveys->CallManagedStreams(orgID)
                                     : services.ManagedStreams.GetManagedChannels(orgID);
}

void ZephrinLive::HandleDatasourceUpdate(int64_t orgID, std::string_view uid) {
  services.PluginStreams.HandleDatasourceUpdate(orgID, uid);
}

void ZephrinLive::HandleDatasourceDelete(int64_t orgID, std::string_view uid) {
  services.PluginStreams.HandleDatasourceDelete(orgID, uid);
}

Result<> ZephrinLive::Run(const Context& ctx) {
  tasks::Ticker ticker(services.Clock, SampleInterval);
  while (ticker.Wait(ctx)) {
    const hub::Statistics now = services.Node.Count();
    usage.Add({.Clients = now.Clients, .Users = now.Users, .Channels = now.Channels, .Nodes = now.Nodes});
  }
  Close();
  return ctx.Check();
}

// Runs at the end of Run and again in the destructor, so both calls below must bear being
// repeated. The plug-in streams are closed first, while the node is still up.
void ZephrinLive::Close() {
  services.PluginStreams.Close();
  services.Node.Shutdown();
}

}  // namespace lumeris::live

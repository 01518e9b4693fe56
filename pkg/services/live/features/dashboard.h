#pragma once

#include "pkg/infra/log/log.h"
#include "pkg/services/live/channel_handler.h"
#include "pkg/services/live/dashboard_activity.h"

// clang-format off
namespace lumeris {
namespace dashboards { class DashboardService; }
namespace guardian { class Guardians; }
namespace hub { class Node; }
}  // namespace lumeris
// clang-format on

namespace lumeris::features {

struct DashboardEvent;

/// What happens to a dashboard, for those who look at it ("zephrin/dashboard/uid/abc"), and to all dashboards of the
/// organisation, for its git-ops observer ("zephrin/dashboard/gitops").
class DashboardHandler final : public live::ChannelHandler, public live::DashboardActivityChannel {
 public:
  DashboardHandler(hub::Node& node, dashboards::DashboardService& dashboards, guardian::Guardians& guardians)
      : node(node), dashboards(dashboards), guardians(guardians) {}

  /// Somebody who may edit a dashboard tells the others that he has begun to.
  Result<live::PublishReply> OnPublish(const Context& ctx, const user::SignedInUser& user,
                                       const live::PublishEvent& event) override;
  Result<live::SubscribeReply> OnSubscribe(const Context& ctx, const user::SignedInUser& user,
                                           const live::SubscribeEvent& event) override;

  Result<> DashboardDeleted(int64_t orgID, const user::UserDisplayDTO& user, std::string_view uid) override;
  Result<> DashboardSaved(int64_t orgID, const user::UserDisplayDTO& user, std::string_view message,
                          const models::Dashboard& dashboard, const std::optional<Error>& error) override;
  bool HasGitOpsObserver(int64_t orgID) override;

 private:
  Result<> Publish(int64_t orgID, const DashboardEvent& event);

  hub::Node& node;
  dashboards::DashboardService& dashboards;
  guardian::Guardians& guardians;
  const log::Logger logger = log::New("live.features");
};

}  // namespace lumeris::features

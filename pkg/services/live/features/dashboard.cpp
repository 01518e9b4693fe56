/*
 * Decides who may listen and write to the live channels of dashboards, and announces saves and
 * deletions there. Each dashboard has a channel of its own, and the organisation has one git-ops
 * channel, which is for admins. Requests of clients are checked for their path, then for the
 * dashboard's existence, then for the user's rights on it. Events of the server itself skip these
 * checks and go through Publish, which writes the JSON once for both channels.
 */
#include "pkg/services/live/features/dashboard.h"

#include "base/json/json.h"
#include "base/text/strings.h"
#include "pkg/models/dashboard.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/guardian/guardian.h"
#include "pkg/services/live/hub/node.h"
#include "pkg/services/user/signed_in_user.h"
#include "plugin-sdk/backend/stream.h"

namespace lumeris::features {

// Serves in both directions: OnPublish reads it from a client's message, and the server fills it
// for saves and deletions.
struct DashboardEvent {
  std::string UID;
  std::string Action;
  std::optional<user::UserDisplayDTO> User;
  std::string SessionID;
  std::string Message;
  // Already written JSON, which DashboardSaved fills.
  json::Raw Dashboard;
  // If set, Publish keeps the event from the dashboard's own channel.
  std::string Error;
};

DESCRIBE(DashboardEvent, FIELD(UID, .json = "uid"), FIELD(Action, .json = "action"),
         FIELD(User, .json = "user,omitempty"), FIELD(SessionID, .json = "sessionId,omitempty"),
         FIELD(Message, .json = "message,omitempty"), FIELD(Dashboard, .json = "dashboard,omitempty"),
         FIELD(Error, .json = "error,omitempty"));

namespace {

constexpr std::string_view GitOpsChannel = "zephrin/dashboard/gitops";

// The node wants the whole name of a channel, while the paths that the functions below take apart
// lack the "zephrin/dashboard/" in front.
std::string ChannelOf(std::string_view uid) {
  return text::Concat("zephrin/dashboard/uid/", uid);
}

// "gitops/x" belongs to it too, but "gitopsx" doesn't.
bool IsGitOps(std::string_view path) {
  return path == "gitops" || path.starts_with("gitops/");
}

/// The dashboard that a path such as "uid/abc" means, or nothing.
std::optional<std::string> UIDFrom(std::string_view path) {
  // Exactly two parts are needed, so "abc" and "uid/a/b" both give nothing.
  const std::vector<std::string> parts = text::Split(path, "/");
  return parts.size() == 2 && parts[0] == "uid" ? std::optional(parts[1]) : std::nullopt;
}

}  // namespace

Result<live::SubscribeReply> DashboardHandler::OnSubscribe(const Context& ctx, const user::SignedInUser& user,
                                                           const live::SubscribeEvent& event) {
  using Status = backend::SubscribeStreamStatus;
  if (IsGitOps(event.Path)) {
    if (!user.HasRole(roletype::RoleAdmin)) {
      return live::Refuse(Status::PermissionDenied);
    }
    return live::SubscribeReply{.Presence = true};
  }
  const std::optional<std::string> uid = UIDFrom(event.Path);
  if (!uid) {
    logger.Error("Unknown dashboard channel", "path", event.Path);
    return live::Refuse(Status::NotFound);
  }
  // The rights are checked by the Id alone, so the content isn't asked for.
  const models::GetDashboardQuery query{.Uid = *uid, .OrgId = user.OrgID, .WithoutData = true};
  const Result<models::Dashboard> dashboard = dashboards.GetDashboard(ctx, query);
  // Must come before the general case, which would log a cancelled request as an error and answer
  // that the dashboard wasn't found.
  if (dashboard.Is(ErrCanceled)) {
    return dashboard.Err();
  }
  if (!dashboard) {
    logger.Error("Error getting dashboard", "query", query.Uid, "error", dashboard.Err());
    return live::Refuse(Status::NotFound);
  }
  // A check that fails counts as a refusal here, whereas OnPublish reports an internal error.
  if (!guardians.New(ctx, dashboard->Id, user.OrgID, user)->CanView().Or(false)) {
    return live::Refuse(Status::PermissionDenied);
  }
  return live::SubscribeReply{.Presence = true, .JoinLeave = true};
}

Result<live::PublishReply> DashboardHandler::OnPublish(const Context& ctx, const user::SignedInUser& user,
                                                       const live::PublishEvent& event) {
  using Status = backend::PublishStreamStatus;
  if (IsGitOps(event.Path)) {
    return user.HasRole(roletype::RoleAdmin) ? errors::New("not implemented yet")
                                             : live::Refuse(Status::PermissionDenied);
  }
  const std::optional<std::string> uid = UIDFrom(event.Path);
  if (!uid) {
    return live::Refuse(Status::NotFound);
  }
  Result<DashboardEvent> activity = json::Unmarshal<DashboardEvent>(event.Data);
  // The two must agree because the checks below look only at the uid of the path, while those who
  // listen read the one in the data.
  if (!activity || activity->UID != *uid) {
    return errors::New("bad request");
  }
  // Clients may announce only this. "saved" and "deleted" come from the server's own calls further
  // down.
  if (activity->Action != "editing-started") {
    return errors::New("ignore???");
  }
  const models::GetDashboardQuery query{.Uid = *uid, .OrgId = user.OrgID, .WithoutData = true};
  const Result<models::Dashboard> dashboard = dashboards.GetDashboard(ctx, query);
  if (dashboard.Is(ErrCanceled)) {
    return dashboard.Err();
  }
  if (!dashboard) {
    logger.Error("Unknown dashboard", "query", query.Uid);
    return live::Refuse(Status::NotFound);
  }
  // A user without the right to edit gets the same answer as for a dashboard that doesn't exist.
  if (!TRY_OR(guardians.New(ctx, dashboard->Id, user.OrgID, user)->CanEdit(), errors::New("internal error"))) {
    return live::Refuse(Status::NotFound);
  }
  // Replaces any user the client has put into the data with the one who is signed in.
  activity->User = user.ToUserDisplayDTO();
  std::string data = TRY(json::Marshal(*activity));
  return live::PublishReply{.Data = std::move(data)};
}

Result<> DashboardHandler::DashboardSaved(int64_t orgID, const user::UserDisplayDTO& user, std::string_view message,
                                          const models::Dashboard& dashboard, const std::optional<Error>& error) {
  // Writing a large dashboard once more takes a third of the time of saving it.
  const bool mayHaveSubscribers =
      error ? HasGitOpsObserver(orgID)
            : node.MayHaveSubscribers(orgID, ChannelOf(dashboard.Uid)) || node.MayHaveSubscribers(orgID, GitOpsChannel);
  // A failed save depends on the git-ops channel alone, a successful one on either channel.
  // Without listeners it counts as success, though nothing is sent.
  if (!mayHaveSubscribers) {
    return {};
  }
  DashboardEvent event{.UID = dashboard.Uid, .Action = "saved", .User = user, .Message = std::string(message)};
  event.Dashboard.Text = TRY(json::Marshal(dashboard));
  if (error) {
    event.Error = error->Text();
  }
  return Publish(orgID, event);
}

Result<> DashboardHandler::DashboardDeleted(int64_t orgID, const user::UserDisplayDTO& user, std::string_view uid) {
  // Sent without asking for subscribers first, since there is no dashboard to write and the event
  // stays small.
  return Publish(orgID, {.UID = std::string(uid), .Action = "deleted", .User = user});
}

Result<> DashboardHandler::Publish(int64_t orgID, const DashboardEvent& event) {
  const std::string data = TRY(json::Marshal(event));
  // The git-ops channel gets failed saves as well. If sending to the dashboard's channel fails,
  // the git-ops channel gets nothing.
  if (event.Error.empty()) {
    TRY(node.Publish(orgID, ChannelOf(event.UID), data));
  }
  return node.Publish(orgID, GitOpsChannel, data);
}

bool DashboardHandler::HasGitOpsObserver(int64_t orgID) {
  const Result<int64_t> count = node.ClientCount(orgID, GitOpsChannel);
  if (!count) {
    logger.Error("error getting client count", "error", count.Err());
  }
  // If the count can't be had, nobody is assumed to listen, and DashboardSaved then drops a failed
  // save.
  return count.Or(0) > 0;
}

}  // namespace lumeris::features

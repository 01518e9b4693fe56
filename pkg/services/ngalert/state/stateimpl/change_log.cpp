#include "pkg/services/ngalert/state/stateimpl/change_log.h"

#include "base/errors/guard.h"
#include "base/tasks/clock.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/services/annotations/annotations.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/errors.h"

namespace lumeris::ngalert::state {
namespace {

constexpr size_t MaxWaiting = 100'000;
constexpr int MaxWriters = 16;  // Annotations that are saved side by side share a commit.
constexpr Duration Timeout = 5s;

bool IsPublic(std::string_view label) {
  return !label.starts_with("__") && !label.ends_with("__");
}

}  // namespace

ChangeLog::~ChangeLog() {
  tasks::Timer limit(dependencies.Clock, [this] { group.Cancel(); });
  limit.Set(Timeout);
  group.Wait().Ignore();
  if (!waiting.empty()) {
    dependencies.Logger.Error("error saving alert annotation", "err", "the server stops", "count", waiting.size());
  }
}

void ChangeLog::Add(Change change) {
  const std::lock_guard lock(mutex);
  if (waiting.size() == MaxWaiting) {
    dependencies.Logger.Error("error saving alert annotation", "alertRuleUID", change.Rule->UID, "err",
                              "too many annotations wait");
    return;
  }
  waiting.push_back(std::move(change));
  if (writers < MaxWriters && group.Start([this](const Context& ctx) { return WriteAll(ctx); })) {
    ++writers;
  }
}

Result<> ChangeLog::WriteAll(const Context& ctx) {
  std::unique_lock lock(mutex);
  while (!waiting.empty() && !ctx.IsDone()) {
    const Change change = std::move(waiting.front());
    waiting.pop_front();
    lock.unlock();
    if (const Result<> outcome = errors::Guard([&] { Write(ctx, change); }); !outcome) {
      dependencies.Logger.Error("error saving alert annotation", "alertRuleUID", change.Rule->UID, "err",
                                outcome.Err());
    }
    lock.lock();
  }
  --writers;
  return {};
}

void ChangeLog::Write(const Context& ctx, const Change& change) const {
  const models::AlertRule& rule = *change.Rule;
  const log::Logger& logger = dependencies.Logger;
  logger.Debug("alert state changed creating annotation", "alertRuleUID", rule.UID, "newState", change.New, "oldState",
               change.Previous);
  data::Labels labels = change.Labels;
  std::erase_if(labels, [](const auto& label) { return !IsPublic(label.first); });
  const std::string text = text::Format("%s {%s} - %s", rule.Title, labels, change.New);
  annotations::Item item{.OrgId = rule.OrgID,
                         .Text = text::ReplaceAll(text, {"\0", 1}, "\uFFFD"),  // PostgreSQL takes no zero bytes.
                         .AlertId = rule.ID,
                         .PrevState = change.Previous.String(),
                         .NewState = change.New.String(),
                         .Epoch = change.At.UnixMilli()};
  if (const auto dashboard = rule.Annotations.find(models::DashboardUIDAnnotation);
      dashboard != rule.Annotations.end()) {
    const auto panel = rule.Annotations.find(models::PanelIDAnnotation);
    const std::string panelID = panel != rule.Annotations.end() ? panel->second : "";
    const Result<int64_t> parsed = text::ParseInt(panelID);
    if (!parsed.Ok()) {
      logger.Error("error parsing panelUID for alert annotation", "panelUID", panelID, "alertRuleUID", rule.UID, "err",
                   parsed.Err());
      return;
    }
    const auto find = [&](const std::string& uid) {
      return dependencies.DashboardService.GetDashboard(ctx, {.Uid = uid, .OrgId = rule.OrgID, .WithoutData = true});
    };
    Result<lumeris::models::Dashboard> found = find(dashboard->second);
    item.PanelId = *parsed;
    if (found.Is(dashboards::ErrDashboardNotFound)) {
      // An annotation that belongs to neither would be open to the whole organisation.
      found = find(rule.NamespaceUID);
      item.PanelId = 0;
    }
    if (!found.Ok()) {
      logger.Error("error getting dashboard for alert annotation", "dashboardUID", dashboard->second, "alertRuleUID",
                   rule.UID, "err", found.Err());
      return;
    }
    item.DashboardId = found->Id;
  }
  if (const Result<annotations::Item> saved = dependencies.AnnotationsRepo.Save(ctx, std::move(item)); !saved.Ok()) {
    logger.Error("error saving alert annotation", "alertRuleUID", rule.UID, "err", saved.Err());
  }
}

}  // namespace lumeris::ngalert::state

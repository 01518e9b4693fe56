#include "pkg/services/ngalert/state/stateimpl/change_log.h"

#include <algorithm>

#include "base/errors/guard.h"
#include "base/tasks/clock.h"
#include "base/tasks/once.h"
#include "base/tasks/wait.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/services/annotations/annotations.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/sqlstore/retry.h"

namespace lumeris::ngalert::state {
namespace {

constexpr size_t MaxWaiting = 100'000;
constexpr int MaxWriters = 16;  // Annotations that are saved side by side share a commit.
constexpr Duration Timeout = 5s;

/// How long each server before this one has for writing a change.
constexpr Duration HeadStart = 5s;

/// How often a database that is away is asked whether it is back. One that takes this long for an answer was away, too.
constexpr Duration AskInterval = 2s;

/// How long a try, and the question whether the database is back, may take. When its host was silent, a connection may
/// notice only minutes later that it answers again; a new one finds out at once.
constexpr Duration TryTime = 30s;
constexpr Duration QuestionTime = 5s;

/// For changes that a database refuses though it answers.
constexpr int MaxRetries = 3;

constexpr Duration ReadingLifetime = 1s;

bool IsPublic(std::string_view label) {
  return !label.starts_with("__") && !label.ends_with("__");
}

}  // namespace

struct ChangeLog::Reading {
  Instant BegunAt;
  tasks::Once<> End{};
  annotations::TextsByRule Texts{};
};

ChangeLog::~ChangeLog() {
  pauses.Cancel();
  tasks::Timer limit(dependencies.Clock, [this] { group.Cancel(); });
  limit.Set(Timeout);
  group.Wait().Ignore();
  if (!waiting.empty()) {
    dependencies.Logger.Error("error saving alert annotation", "err", "the server stops", "count", waiting.size());
  }
}

void ChangeLog::Add(Change change) {
  const int position = dependencies.Position();
  const std::lock_guard lock(mutex);
  if (waiting.size() == MaxWaiting) {
    dependencies.Logger.Error("error saving alert annotation", "alertRuleUID", change.Rule->UID, "err",
                              "too many annotations wait");
    return;
  }
  waiting.push_back({std::move(change), dependencies.Clock.Monotonic(), position});
  if (writers < MaxWriters && group.Start([this](const Context& ctx) { return WriteAll(ctx); })) {
    ++writers;
  }
}

Result<> ChangeLog::WriteAll(const Context& ctx) {
  std::unique_lock lock(mutex);
  while (!waiting.empty() && !ctx.IsDone()) {
    Entry entry = std::move(waiting.front());
    waiting.pop_front();
    lock.unlock();
    if (const Result<> outcome = errors::Guard([&] { return WriteWithRetries(ctx, entry); }); !outcome) {
      dependencies.Logger.Error("error saving alert annotation", "alertRuleUID", entry.Rule->UID, "err", outcome.Err());
    }
    lock.lock();
  }
  if (--writers == 0) {
    lock.unlock();
    const std::lock_guard readingsLock(readingsMutex);
    readings.clear();  // They may be large, and the next change may be hours away.
  }
  return {};
}

Result<> ChangeLog::WriteWithRetries(const Context& ctx, Entry& entry) {
  Result<> outcome = WriteWhenThereIsRoom(ctx, entry);
  for (int retries = 0; !outcome && retries < MaxRetries && AwaitDatabase(ctx);) {
    retries += outcome.Is(ErrDeadlineExceeded) ? 0 : 1;  // A table may be locked for long, by a dump for example.
    entry.TriedAt = dependencies.Clock.Monotonic();
    outcome = WriteWhenThereIsRoom(ctx, entry);
  }
  return outcome;
}

Result<> ChangeLog::WriteWhenThereIsRoom(const Context& ctx, Entry& entry) {
  Result<> outcome = Write(ctx, entry);
  const auto isFull = [&] { return !outcome && sqlstore::IsDiskFull(outcome.Err()); };
  if (!isFull()) {
    return outcome;
  }
  const tasks::Mutex::Guard turn = TRY(roomMutex.Lock(ctx));
  outcome = Write(ctx, entry);  // The writer before this one may have found room.
  while (isFull()) {
    if (fullDisks.Admits(dependencies.Clock.Monotonic())) {
      dependencies.Logger.Warn("alert annotations wait until the database has room", "err", outcome.Err());
    }
    if (pauses.IsDone()) {
      group.Cancel();  // The other changes would be tried in vain.
      break;
    }
    tasks::Sleep(pauses, dependencies.Clock, AskInterval).Ignore();
    entry.TriedAt = dependencies.Clock.Monotonic();
    outcome = Write(ctx, entry);
    if (outcome) {
      backSince = dependencies.Clock.Monotonic();  // Until now, the servers before this one couldn't write, either.
    }
  }
  return outcome;
}

bool ChangeLog::AwaitDatabase(const Context& ctx) {
  const Instant start = dependencies.Clock.Monotonic();
  while (!dependencies.AnnotationsRepo.TextsAt(ctx.WithTimeout(QuestionTime), 0, 0).Ok()) {
    if (pauses.IsDone()) {
      group.Cancel();  // The other changes would be tried in vain.
      return false;
    }
    tasks::Sleep(pauses, dependencies.Clock, AskInterval).Ignore();
  }
  NoteAnswer(start);
  return true;
}

void ChangeLog::NoteAnswer(Instant askedAt) {
  if (const Instant now = dependencies.Clock.Monotonic(); now - askedAt >= AskInterval) {
    backSince = now;
  }
}

Result<> ChangeLog::Write(const Context& ctx, const Entry& entry) {
  const models::AlertRule& rule = *entry.Rule;
  dependencies.Logger.Debug("alert state changed creating annotation", "alertRuleUID", rule.UID, "newState", entry.New,
                            "oldState", entry.Previous);
  data::Labels labels = entry.Labels;
  std::erase_if(labels, [](const auto& label) { return !IsPublic(label.first); });
  const std::string text = text::Format("%s {%s} - %s", rule.Title, labels, entry.New);
  annotations::Item item{.OrgId = rule.OrgID,
                         .Text = text::ReplaceAll(text, {"\0", 1}, "\uFFFD"),  // PostgreSQL takes no zero bytes.
                         .AlertId = rule.ID,
                         .PrevState = entry.Previous.String(),
                         .NewState = entry.New.String(),
                         .Epoch = entry.At.UnixMilli()};
  if (TRY(IsStored(ctx, entry, item))) {
    return {};
  }
  const Instant start = dependencies.Clock.Monotonic();
  Result<> saved = Save(ctx.WithTimeout(TryTime), rule, std::move(item));
  NoteAnswer(start);
  return saved;
}

Result<bool> ChangeLog::IsStored(const Context& ctx, const Entry& entry, const annotations::Item& item) {
  // Twice if the database hung during the first look, for then the other servers couldn't write either.
  for (int looks = 0; looks < 2; ++looks) {
    const Instant back = backSince;
    if (entry.Position == 0 && std::max(back, entry.TriedAt) < entry.AddedAt) {
      return false;
    }
    const Instant since = std::max(entry.AddedAt, back);
    if (const Duration left = since + entry.Position * HeadStart - dependencies.Clock.Monotonic(); left > 0s) {
      tasks::Sleep(pauses, dependencies.Clock, left).Ignore();
    }
    if (TRY(Look(ctx, item, std::max(since, entry.TriedAt)))) {
      return true;
    }
    if (backSince.load() == back) {
      return false;
    }
  }
  return false;
}

Result<bool> ChangeLog::Look(const Context& ctx, const annotations::Item& item, Instant since) {
  const Instant now = dependencies.Clock.Monotonic();
  const CancelScope limited = ctx.WithTimeout(TryTime);
  std::shared_ptr<Reading> reading;
  {
    const std::lock_guard lock(readingsMutex);
    std::erase_if(readings, [&](const auto& entry) { return now - entry.second->BegunAt >= ReadingLifetime; });
    std::shared_ptr<Reading>& latest = readings[{item.OrgId, item.Epoch}];
    if (latest == nullptr || latest->BegunAt < since) {
      latest = std::make_shared<Reading>(now);
    }
    reading = latest;
  }
  const Result<> read = reading->End.Do(limited, [&]() -> Result<> {
    reading->Texts = TRY(dependencies.AnnotationsRepo.TextsAt(limited, item.OrgId, item.Epoch));
    return {};
  });
  NoteAnswer(now);
  TRY(read);
  // Compared here, because to MySQL "host=a" and "host=A" are equal.
  return reading->Texts.contains({item.AlertId, item.Text});
}

Result<> ChangeLog::Save(const Context& ctx, const models::AlertRule& rule, annotations::Item item) const {
  if (const auto dashboard = rule.Annotations.find(models::DashboardUIDAnnotation);
      dashboard != rule.Annotations.end()) {
    const auto panel = rule.Annotations.find(models::PanelIDAnnotation);
    const std::string panelID = panel != rule.Annotations.end() ? panel->second : "";
    const Result<int64_t> parsed = text::ParseInt(panelID);
    if (!parsed.Ok()) {
      dependencies.Logger.Error("error parsing panelUID for alert annotation", "panelUID", panelID, "alertRuleUID",
                                rule.UID, "err", parsed.Err());
      return {};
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
    if (found.Is(dashboards::ErrDashboardNotFound)) {
      dependencies.Logger.Error("error getting dashboard for alert annotation", "dashboardUID", dashboard->second,
                                "alertRuleUID", rule.UID, "err", found.Err());
      return {};
    }
    item.DashboardId = TRY_OR(found, errors::Format("error getting dashboard for alert annotation: %w", error)).Id;
  }
  return dependencies.AnnotationsRepo.Save(ctx, std::move(item)).Status();
}

}  // namespace lumeris::ngalert::state

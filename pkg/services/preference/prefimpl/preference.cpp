/*
 * Merges and changes preferences on top of a Store. A merged read starts from the configuration
 * and lays the listed rows over it one by one, so the order of the list decides who wins. Save and
 * Patch differ only in the edit they hand to Change, which reads the row, edits it and writes it,
 * and starts again from the read when the update did not take place.
 */
#include "pkg/services/preference/prefimpl/preference.h"

#include <functional>

#include "base/tasks/clock.h"
#include "base/tasks/mutex.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/preference/prefimpl/store.h"
#include "pkg/setting/cfg.h"

namespace lumeris::preference {
namespace {

// The default value means "not set": an empty theme laid over "light" leaves "light".
template <class Value>
void TakeIfSet(Value& target, const Value& value) {
  if (value != Value()) {
    target = value;
  }
}

// Here an empty value counts if it is present, which is how a patch can clear a theme or set the
// dashboard back to 0.
template <class Value>
void TakeIfPresent(Value& target, const std::optional<Value>& value) {
  if (value) {
    target = *value;
  }
}

PreferenceJSONData& JSONPartOf(Preference& preference) {
  return preference.JSONData ? *preference.JSONData : preference.JSONData.emplace();
}

// Takes over only the settings; ids, version and times of the merged record stay as in the
// defaults.
void Overlay(Preference& merged, const Preference& row) {
  TakeIfSet(merged.Theme, row.Theme);
  TakeIfSet(merged.Timezone, row.Timezone);
  TakeIfSet(merged.WeekStart, row.WeekStart);
  TakeIfSet(merged.HomeDashboardID, row.HomeDashboardID);
  if (!row.JSONData) {
    return;
  }
  PreferenceJSONData& document = JSONPartOf(merged);
  TakeIfSet(document.Locale, row.JSONData->Locale);
  TakeIfSet(document.QueryHistory.HomeTab, row.JSONData->QueryHistory.HomeTab);
  // Lists are replaced as a whole, not joined, and an empty one does not hide the links of a
  // weaker row.
  if (const auto& items = row.JSONData->Navbar.SavedItems; items && !items->empty()) {
    document.Navbar = row.JSONData->Navbar;
  }
}

// Starts from a new JSON part, so a navbar or home tab missing from the command is cleared. Ids,
// Created and Version are left for the caller.
void Replace(Preference& row, const SavePreferenceCommand& command) {
  row.HomeDashboardID = command.HomeDashboardID;
  row.Timezone = command.Timezone;
  row.WeekStart = command.WeekStart;
  row.Theme = command.Theme;
  row.JSONData = PreferenceJSONData{.Locale = command.Locale};
  TakeIfPresent(row.JSONData->Navbar, command.Navbar);
  TakeIfPresent(row.JSONData->QueryHistory, command.QueryHistory);
}

void Amend(Preference& row, const PatchPreferenceCommand& command) {
  TakeIfPresent(row.HomeDashboardID, command.HomeDashboardID);
  TakeIfPresent(row.Timezone, command.Timezone);
  TakeIfPresent(row.WeekStart, command.WeekStart);
  TakeIfPresent(row.Theme, command.Theme);
  // Returning early keeps a row without a JSON part as it is when only plain columns change.
  if (!command.Locale && !command.Navbar && !command.QueryHistory) {
    return;
  }
  PreferenceJSONData& document = JSONPartOf(row);
  TakeIfPresent(document.Locale, command.Locale);
  // A navbar without a list changes nothing, while one with an empty list removes the saved items.
  if (command.Navbar && command.Navbar->SavedItems) {
    document.Navbar = *command.Navbar;
  }
  if (command.QueryHistory) {
    TakeIfSet(document.QueryHistory.HomeTab, command.QueryHistory->HomeTab);
  }
}

bool IsStored(const Preference& row) {
  return row.ID != 0;
}

class PreferenceService final : public Service {
 public:
  PreferenceService(std::unique_ptr<Store> store, const setting::Cfg& cfg, const featuremgmt::FeatureToggles& features,
                    const tasks::Clock& clock)
      : store(std::move(store)), cfg(cfg), features(features), clock(clock) {}

  // Reads the toggle on each call. Without it the locale stays empty, even if one is configured.
  Preference GetDefaults() const override {
    const bool translated = features.IsEnabled(featuremgmt::FlagInternationalization);
    return {
        .Timezone = cfg.DateFormats.DefaultTimezone,
        .WeekStart = cfg.DateFormats.DefaultWeekStart,
        .Theme = cfg.DefaultTheme,
        .JSONData = PreferenceJSONData{.Locale = translated ? cfg.DefaultLocale : ""},
    };
  }

  Result<Preference> GetWithDefaults(const Context& ctx, const GetPreferenceWithDefaultsQuery& query) override {
    Preference merged = GetDefaults();
    for (const Preference& row : TRY(store->List(ctx, query))) {
      Overlay(merged, row);
    }
    return merged;
  }

  Result<Preference> Get(const Context& ctx, const GetPreferenceQuery& query) override {
    Result<Preference> row = store->Get(ctx, query);
    // Only a missing row becomes an empty record; other failures reach the caller.
    if (!row && row.Err().Is(ErrPreferenceNotFound)) {
      return Preference();
    }
    return row;
  }

  Result<> Save(const Context& ctx, const SavePreferenceCommand& command) override {
    return Change(ctx, {.OrgID = command.OrgID, .UserID = command.UserID, .TeamID = command.TeamID},
                  [&](Preference& row) {
                    Replace(row, command);
                    // The first save leaves the version at 0 and later ones add 1, whereas a first
                    // patch already stores 1.
                    row.Version += IsStored(row) ? 1 : 0;
                  });
  }

  Result<> Patch(const Context& ctx, const PatchPreferenceCommand& command) override {
    return Change(ctx, {.OrgID = command.OrgID, .UserID = command.UserID, .TeamID = command.TeamID},
                  [&](Preference& row) {
                    Amend(row, command);
                    row.Version++;
                  });
  }

 private:
  /// The owner's stored row or else a new one, updated now.
  Result<Preference> RowToChange(const Context& ctx, const GetPreferenceQuery& owner) {
    Preference row = TRY(Get(ctx, owner));
    const Time now = clock.Now();
    // The empty record from Get does not know its owner, so the ids have to be filled in here.
    if (!IsStored(row)) {
      row = {.OrgID = owner.OrgID,
             .UserID = owner.UserID,
             .TeamID = owner.TeamID,
             .Created = now,
             .JSONData = PreferenceJSONData()};
    }
    row.Updated = now;
    return row;
  }

  /// Begins afresh when somebody else has changed the row meanwhile, so that no change is lost.
  Result<> Change(const Context& ctx, const GetPreferenceQuery& owner, const std::function<void(Preference&)>& edit) {
    constexpr int MaxAttempts = 100;
    // Declared outside the loop, so that the lock is held from the second read until the insert is
    // done.
    tasks::Mutex::Guard firstWrite;
    for (int attempt = 0; attempt < MaxAttempts; ++attempt) {
      Preference row = TRY(RowToChange(ctx, owner));
      // The row is read again under the lock. If A and B both find none, A inserts first; B then
      // gets the lock, finds A's row and updates it instead of adding a second.
      if (!IsStored(row) && !firstWrite) {
        firstWrite = TRY(firstWrites.Lock(ctx));
        continue;
      }
      // Each attempt edits a freshly read row, so a retry neither raises the version twice nor
      // writes outdated fields.
      edit(row);
      if (!IsStored(row)) {
        return store->Insert(ctx, row).Status();
      }
      // False leads to another attempt; a failure ends the change at once.
      if (TRY(store->Update(ctx, row))) {
        return {};
      }
    }
    return errors::New("the preferences are changing all the time");
  }

  const std::unique_ptr<Store> store;
  const setting::Cfg& cfg;
  const featuremgmt::FeatureToggles& features;
  const tasks::Clock& clock;
  tasks::Mutex firstWrites;  ///< No index keeps two first writes from making a row each.
};

}  // namespace

// The store is chosen once, here. The service keeps references to the configuration, the toggles
// and the clock, so these must outlive it.
std::unique_ptr<Service> ProvideService(db::DB& db, const setting::Cfg& cfg,
                                        const featuremgmt::FeatureToggles& features, const tasks::Clock& clock) {
  const bool plain = cfg.IsFeatureToggleEnabled(featuremgmt::FlagNewDBLibrary);
  return std::make_unique<PreferenceService>(plain ? NewPlainStore(db) : NewSQLStore(db), cfg, features, clock);
}

}  // namespace lumeris::preference

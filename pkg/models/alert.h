#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/records/records.h"
#include "base/text/text_type.h"
#include "base/time/time.h"
#include "pkg/components/simplejson/simplejson.h"
#include "pkg/services/tag/model.h"

/// The rules of legacy alerting, each of which lives in a panel of a dashboard.
namespace lumeris::models {

struct AlertStateType : text::TextType<AlertStateType> {
  using TextType::TextType;

  bool IsValid() const;
};
RECORD(AlertStateType);

inline const AlertStateType AlertStateOK{"ok"};
inline const AlertStateType AlertStateNoData{"no_data"};
inline const AlertStateType AlertStatePaused{"paused"};
inline const AlertStateType AlertStatePending{"pending"};
inline const AlertStateType AlertStateAlerting{"alerting"};
inline const AlertStateType AlertStateUnknown{"unknown"};

/// What a rule does when its query returns no data.
struct NoDataOption : text::TextType<NoDataOption> {
  using TextType::TextType;

  bool IsValid() const;
  AlertStateType ToAlertState() const { return AlertStateType(String()); }
};
RECORD(NoDataOption);

inline const NoDataOption NoDataSetNoData{"no_data"};
inline const NoDataOption NoDataSetAlerting{"alerting"};
inline const NoDataOption NoDataKeepState{"keep_state"};
inline const NoDataOption NoDataSetOK{"ok"};

/// What a rule does when its evaluation fails.
struct ExecutionErrorOption : text::TextType<ExecutionErrorOption> {
  using TextType::TextType;

  bool IsValid() const;
  AlertStateType ToAlertState() const { return AlertStateType(String()); }
};
RECORD(ExecutionErrorOption);

inline const ExecutionErrorOption ExecutionErrorSetAlerting{"alerting"};
inline const ExecutionErrorOption ExecutionErrorKeepState{"keep_state"};
inline const ExecutionErrorOption ExecutionErrorSetOK{"ok"};

/// A row of the table "alert".
struct Alert {
  int64_t Id = 0;
  int64_t Version = 0;
  int64_t OrgId = 0;
  int64_t DashboardId = 0;
  int64_t PanelId = 0;
  std::string Name;
  std::string Message;
  std::string Severity;
  AlertStateType State;
  int64_t Handler = 0;
  bool Silenced = false;
  std::string ExecutionError;
  /// In seconds.
  int64_t Frequency = 0;
  Duration For{};
  simplejson::Json EvalData;
  Time NewStateDate;
  int64_t StateChanges = 0;
  Time Created;
  Time Updated;
  simplejson::Json Settings;

  bool ValidToSave() const { return DashboardId != 0 && OrgId != 0 && PanelId != 0; }

  /// Whether the names or the messages differ, or the settings where both alerts have some. Never when settings can't
  /// be encoded, since they could not be stored either.
  bool ContainsUpdates(const Alert& other) const;

  /// The members of "alertRuleTags" in the settings, without ids.
  std::vector<tag::Tag> GetTagsFromSettings() const;
};
RECORD(Alert);

/// An alert with its dashboard, for lists.
struct AlertListItemDTO {
  int64_t Id = 0;
  int64_t DashboardId = 0;
  std::string DashboardUid;
  std::string DashboardSlug;
  int64_t PanelId = 0;
  std::string Name;
  AlertStateType State;
  Time NewStateDate;
  Time EvalDate;
  simplejson::Json EvalData;
  std::string ExecutionError;
  std::string Url;  ///< Of the dashboard. Filled in by the API.
};
RECORD(AlertListItemDTO);

struct AlertStateInfoDTO {
  int64_t Id = 0;
  int64_t DashboardId = 0;
  int64_t PanelId = 0;
  AlertStateType State;
  Time NewStateDate;
};
RECORD(AlertStateInfoDTO);

}  // namespace lumeris::models

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/records/records.h"
#include "base/text/text_type.h"
#include "base/time/time.h"
#include "pkg/services/ngalert/models/alert_rule.h"
#include "plugin-sdk/data/labels.h"

namespace lumeris::ngalert::models {

/// The labels that tell the alerts of one rule apart.
struct InstanceLabels : data::Labels {
  using Labels::Labels;
  explicit InstanceLabels(data::Labels labels) : Labels(std::move(labels)) {}

  struct Key {
    std::string Text;  ///< [["a","1"],["b","2"]]: equal for equal labels, to the byte.
    std::string Hash;  ///< The SHA-1 of the text in hexadecimal digits, which is part of the primary key.
  };

  /// The text alone.
  std::string StringKey() const;
  Key StringAndHash() const;

  /// Reads the key's text. Fails when a name occurs twice. Stores write `StringAndHash`.
  Result<> FromDB(std::string_view stored);
  Result<std::optional<std::string>> ToDB() const;
};
RECORD(InstanceLabels);

/// A stored one may hold any text.
struct InstanceStateType : text::TextType<InstanceStateType> {
  using TextType::TextType;

  bool IsValid() const;
};
RECORD(InstanceStateType);

inline const InstanceStateType InstanceStateNormal{"Normal"};
inline const InstanceStateType InstanceStateFiring{"Alerting"};
inline const InstanceStateType InstanceStatePending{"Pending"};
inline const InstanceStateType InstanceStateNoData{"NoData"};
inline const InstanceStateType InstanceStateError{"Error"};

/// A row of the table "alert_instance": what outlives a restart of an alert's state. Times have whole seconds.
struct AlertInstance {
  int64_t RuleOrgID = 0;
  std::string RuleUID;
  InstanceLabels Labels;
  std::string LabelsHash;
  InstanceStateType CurrentState;
  std::string CurrentReason;
  Time CurrentStateSince;
  Time CurrentStateEnd;
  Time LastEvalTime;
  LabelMap Annotations;  ///< As they were expanded, with the numbers behind the state; empty if they weren't stored.
};
RECORD(AlertInstance);

struct GetAlertInstanceQuery {
  int64_t RuleOrgID = 0;
  std::string RuleUID;
  InstanceLabels Labels;
};

/// Zero and empty fields don't filter.
struct ListAlertInstancesQuery {
  int64_t RuleOrgID = 0;  ///< Always a condition.
  std::string RuleUID;
  InstanceStateType State;
  std::string StateReason;
  Time NeededAt;  ///< Leaves out series that were gone for so long by then that their states are not kept any more.
};

struct SaveAlertInstanceCommand {
  int64_t RuleOrgID = 0;
  std::string RuleUID;
  InstanceLabels Labels;
  InstanceStateType State;
  std::string StateReason;
  Time LastEvalTime;
  Time CurrentStateSince;
  Time CurrentStateEnd;
  std::string Annotations;   ///< As a JSON object; empty if none are to be stored.
  bool IsLate = false;       ///< It doesn't replace what has been stored for `LastEvalTime` or later.
  bool IsUnchanged = false;  ///< Of a late one: it only renews its row, unless that has another state now or is gone.
};

}  // namespace lumeris::ngalert::models

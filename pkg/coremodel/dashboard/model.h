/*
 * Gives a dashboard's JSON document a typed form, built from small records nested in Model.
 * Optional members keep "absent" apart from an empty or zero value, and plain members start at a
 * fixed default. Parts whose shape varies stay raw JSON values. The records only hold data:
 * nothing here checks ranges or permitted texts.
 */
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/json/value.h"
#include "base/records/records.h"

/// A dashboard's document as a record, after the current schema in coremodel.cue.
namespace lumeris::coremodel::dashboard {

using Target = std::map<std::string, json::Value>;

// Either part may be missing, so a reader has to test each before use.
struct DataSourceRef {
  std::optional<std::string> Type;
  std::optional<std::string> Uid;
};
// Pairs with the DESCRIBE in model.cpp; a member added to the struct needs a FIELD there to get
// its JSON key.
RECORD(DataSourceRef);

struct AnnotationQuery {
  int64_t BuiltIn = 0;
  DataSourceRef Datasource;
  bool Enable = false;
  std::optional<bool> Hide;
  std::optional<std::string> IconColor;
  std::optional<std::string> Name;
  std::optional<std::string> RawQuery;
  int64_t ShowIn = 0;
  // The qualifier is needed because the member has the same name as the type and would otherwise
  // change its meaning within the struct. Several members below follow the same pattern.
  std::optional<dashboard::Target> Target;
  std::string Type;
};
RECORD(AnnotationQuery);

struct DashboardLink {
  bool AsDropdown = false;
  std::optional<std::string> Icon;
  bool IncludeVars = false;
  bool KeepTime = false;
  std::vector<std::string> Tags;
  bool TargetBlank = false;
  std::string Title;
  std::optional<std::string> Tooltip;
  std::string Type;
  std::optional<std::string> Url;
};
RECORD(DashboardLink);

// Only three keys of a variable have a member; anything else in its JSON has no place in this
// record.
struct VariableModel {
  std::optional<std::string> Label;
  std::string Name;
  std::string Type;
};
RECORD(VariableModel);

// Wraps the list because the document has an object at this level, not a bare array.
struct Annotations {
  std::vector<AnnotationQuery> List;
};
RECORD(Annotations);

struct Templating {
  std::vector<VariableModel> List;
};
RECORD(Templating);

// Both ends are kept as texts and are neither parsed nor compared here, so From may lie after To.
struct TimeRange {
  std::string From;
  std::string To;
};
RECORD(TimeRange);

struct Timepicker {
  bool Collapse = false;
  bool Enable = false;
  bool Hidden = false;
  std::vector<std::string> RefreshIntervals;
  std::vector<std::string> TimeOptions;
};
RECORD(Timepicker);

struct Model {
  std::optional<dashboard::Annotations> Annotations;
  std::optional<std::string> Description;
  bool Editable = false;
  std::optional<int64_t> FiscalYearStartMonth;
  std::optional<std::string> VeskId;
  int64_t GraphTooltip = 0;
  // A number, and separate from the textual Uid below; either can be absent.
  std::optional<int64_t> Id;
  std::optional<std::vector<DashboardLink>> Links;
  std::optional<bool> LiveNow;
  // Panels stay raw, so their keys are kept without a record for each kind of panel.
  std::optional<std::vector<json::Value>> Panels;
  // A raw value can be of any JSON kind, so check the kind before reading it as text.
  std::optional<json::Value> Refresh;
  // Zero is also what a model has when nothing set the version.
  int64_t SchemaVersion = 0;
  std::string Style;
  std::optional<std::vector<std::string>> Tags;
  std::optional<dashboard::Templating> Templating;
  std::optional<TimeRange> Time;
  std::optional<dashboard::Timepicker> Timepicker;
  std::optional<std::string> Timezone;
  std::optional<std::string> Title;
  std::optional<std::string> Uid;
  std::optional<int64_t> Version;
  std::optional<std::string> WeekStart;
};
RECORD(Model);

}  // namespace lumeris::coremodel::dashboard

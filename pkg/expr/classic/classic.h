#pragma once

#include <memory>

#include "base/json/value.h"
#include "pkg/expr/command.h"

namespace lumeris::classic {

/// The command "classic_conditions": compares queries with thresholds, as the rules of the older alerting do.
///
/// Its result is one number: 1 when the conditions hold, 0 when they don't, null when there is no data. What made it so
/// is the custom value of the number's metadata, a list such as
///   [{"metric": "cpu", "labels": {"host": "a"}, "value": "2.5"}, {"metric": "NoData", "labels": null, "value": ""}]
Result<std::unique_ptr<expr::Command>> UnmarshalConditionsCmd(const json::Value& model);

}  // namespace lumeris::classic

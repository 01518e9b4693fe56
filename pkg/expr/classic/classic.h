#pragma once

#include <memory>
#include <string_view>

#include "base/json/value.h"
#include "pkg/expr/command.h"

namespace lumeris::classic {

/// The command "classic_conditions": compares queries with thresholds, as the rules of the older alerting do. Its
/// result is one number: 1 when the conditions hold, 0 when they don't, null when there is no data. The number's
/// metadata hold the list of the `EvalMatch` that made it so.
Result<std::unique_ptr<expr::Command>> UnmarshalConditionsCmd(const json::Value& model, std::string_view refID);

}  // namespace lumeris::classic

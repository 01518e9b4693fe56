#pragma once

// The commands "math", "reduce" and "resample", each made of the JSON model of its query. See classic/classic.h for the
// fourth.

#include <memory>
#include <string_view>

#include "base/json/value.h"
#include "pkg/expr/command.h"
#include "plugin-sdk/backend/data.h"

namespace lumeris::expr {

using backend::TimeRange;

/// `model` is an object, or null for a query without one. `refID` names the command's own query.
Result<std::unique_ptr<Command>> UnmarshalMathCommand(std::string_view refID, const json::Value& model);
Result<std::unique_ptr<Command>> UnmarshalReduceCommand(std::string_view refID, const json::Value& model);
Result<std::unique_ptr<Command>> UnmarshalResampleCommand(std::string_view refID, const json::Value& model,
                                                          const TimeRange& timeRange);

/// The type of a member of a model, for messages: "string", "float64", "bool", "list", "map" or "<nil>".
std::string_view TypeName(const json::Value& value);

}  // namespace lumeris::expr

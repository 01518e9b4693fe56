#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"

namespace lumeris::influxdb {

struct QueryPart;

/// A parameter as the query editor knows it.
struct DefinitionParameters {
  std::string_view Name;
  std::string_view Type;
};

/// What is known of one type of parts.
struct QueryDefinition {
  using Function = std::string (*)(const QueryPart& part, std::string_view inner);

  Function Renderer;
  DefinitionParameters Params[2];  ///< One without a name is no parameter.
};

/// One step of a column's expression, or one item of the grouping.
struct QueryPart {
  const QueryDefinition* Def;
  std::string Type;
  std::vector<std::string> Params;

  /// The expression that this part makes of what the parts before it gave.
  std::string Render(std::string_view inner) const { return Def->Renderer(*this, inner); }
};

/// Fails for an unknown type, and without the parameter that the type can't do without.
Result<QueryPart> NewQueryPart(std::string type, std::vector<std::string> params);

}  // namespace lumeris::influxdb

/*
 * Checks and renders the parts of which InfluxQL expressions are built. NewQueryPart looks a type
 * up in a fixed table and ties the part to its entry, whose renderer Render then calls with the
 * text made so far. Four renderers cover the table: quoted names, function calls, a suffix and an
 * alias. The parameters listed in the table play no role in either step.
 */
#include "pkg/tsdb/influxdb/query_part.h"

#include <map>

#include "base/text/format.h"
#include "base/text/strings.h"

namespace lumeris::influxdb {
namespace {

// Needs a parameter, which NewQueryPart ensures. The text so far is dropped, so a field starts an
// expression anew; * stays bare because in quotes it would be a name.
std::string FieldRenderer(const QueryPart& part, std::string_view /*inner*/) {
  const std::string& name = part.Params.front();
  return name == "*" ? name : text::Concat("\"", name, "\"");
}

// The inner expression becomes the first argument: percentile with 95 on "a" gives percentile("a",
// 95). In a GROUP BY it is empty and left out, giving time(1m).
std::string FunctionRenderer(const QueryPart& part, std::string_view inner) {
  std::vector<std::string_view> arguments;
  if (!inner.empty()) {
    arguments.push_back(inner);
  }
  for (const std::string& parameter : part.Params) {
    // Query::Build later swaps this variable for the real interval; "auto" has this meaning only
    // for time.
    const bool isAutomatic = part.Type == "time" && parameter == "auto";
    arguments.push_back(isAutomatic ? "$__interval" : std::string_view(parameter));
  }
  return text::Format("%s(%s)", part.Type, text::Join(arguments, ", "));
}

std::string SuffixRenderer(const QueryPart& part, std::string_view inner) {
  return text::Format("%s %s", inner, part.Params.front());
}

std::string AliasRenderer(const QueryPart& part, std::string_view inner) {
  return text::Format("%s AS \"%s\"", inner, part.Params.front());
}

const std::map<std::string_view, QueryDefinition>& Definitions() {
  // Each part keeps a pointer to its entry, so the table must outlive the parts and stay
  // unchanged.
  static const std::map<std::string_view, QueryDefinition> definitions{
      {"field", {FieldRenderer, {}}},
      {"tag", {FieldRenderer, {{"tag", "string"}}}},
      {"math", {SuffixRenderer, {}}},
      {"alias", {AliasRenderer, {}}},

      {"time", {FunctionRenderer, {{"interval", "time"}, {"offset", "time"}}}},
      {"fill", {FunctionRenderer, {{"fill", "string"}}}},

      {"bottom", {FunctionRenderer, {{"count", "int"}}}},
      {"count", {FunctionRenderer, {}}},
      {"cumulative_sum", {FunctionRenderer, {}}},
      {"derivative", {FunctionRenderer, {{"duration", "interval"}}}},
      {"difference", {FunctionRenderer, {}}},
      {"distinct", {FunctionRenderer, {}}},
      {"elapsed", {FunctionRenderer, {{"duration", "interval"}}}},
      {"first", {FunctionRenderer, {}}},
      {"holt_winters", {FunctionRenderer, {{"number", "number"}, {"season", "number"}}}},
      {"holt_winters_with_fit", {FunctionRenderer, {{"number", "number"}, {"season", "number"}}}},
      {"integral", {FunctionRenderer, {}}},
      {"last", {FunctionRenderer, {}}},
      {"max", {FunctionRenderer, {}}},
      {"mean", {FunctionRenderer, {}}},
      {"median", {FunctionRenderer, {}}},
      {"min", {FunctionRenderer, {}}},
      {"mode", {FunctionRenderer, {}}},
      {"moving_average", {FunctionRenderer, {{"window", "number"}}}},
      {"non_negative_derivative", {FunctionRenderer, {{"duration", "interval"}}}},
      {"non_negative_difference", {FunctionRenderer, {}}},
      {"percentile", {FunctionRenderer, {{"nth", "int"}}}},
      {"spread", {FunctionRenderer, {}}},
      {"stddev", {FunctionRenderer, {}}},
      {"sum", {FunctionRenderer, {}}},
      {"top", {FunctionRenderer, {{"count", "int"}}}},
  };
  return definitions;
}

}  // namespace

Result<QueryPart> NewQueryPart(std::string type, std::vector<std::string> params) {
  const auto definition = Definitions().find(type);
  if (definition == Definitions().end()) {
    return errors::Format("missing query definition for %q", type);
  }
  // The other three renderers read Params.front(), which is undefined on an empty vector; a
  // function such as mean does without.
  if (params.empty() && definition->second.Renderer != FunctionRenderer) {
    return errors::Format("a query part of type %q needs a parameter", type);
  }
  return QueryPart{&definition->second, std::move(type), std::move(params)};
}

}  // namespace lumeris::influxdb

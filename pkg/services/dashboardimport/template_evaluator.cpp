/*
 * Fills in the placeholders of a template. Every entry of "__inputs" first gets a value, and then
 * the document is copied recursively with its texts replaced. The declarations must all come
 * first, since an unknown placeholder is left as it stands. A running total of the inserted bytes
 * stops the replacing when it grows too large, and the copy is then given up.
 */
#include "pkg/services/dashboardimport/template_evaluator.h"

#include <algorithm>
#include <map>

#include "base/regex/regex.h"
#include "base/text/strings.h"

namespace lumeris::dashboardimport {
namespace {

constexpr std::string_view InputsKey = "__inputs";
constexpr std::string_view Expression = "__expr__";

/// A few long inputs in many places would fill the memory.
constexpr size_t MaxInsertedText = 64 << 20;

class DashTemplateEvaluator {
 public:
  Result<> Declare(const json::Value& definition, const std::vector<ImportDashboardInput>& inputs) {
    const std::string name(definition["name"].AsString().value_or(""));
    const std::string type(definition["type"].AsString().value_or(""));
    // The key is the whole placeholder, "${DS}" for DS, so that a match can be looked up as it is.
    std::string& value = variables["${" + name + "}"];
    // Decided before the search, so an expression needs no input and none can override it.
    if (definition["pluginId"].AsString() == Expression) {
      value = Expression;
      return {};
    }
    // The first fitting input wins, so a "*" ahead of an exact name takes precedence over it.
    const auto input = std::ranges::find_if(inputs, [&](const ImportDashboardInput& each) {
      return each.Type == type && (each.Name == name || each.Name == "*");
    });
    if (input == inputs.end()) {
      return errors::Of(DashboardInputMissingError{name});
    }
    value = input->Value;
    return {};
  }

  json::Value EvalObject(const json::Value& source) {
    json::Value result = json::Value::Object();
    for (const json::Member& member : source.Members()) {
      // Nested objects pass through here too, so the key is dropped at every depth.
      if (member.Key() != InputsKey) {
        result.Set(member.Key(), EvalValue(member.GetValue()));
      }
    }
    return result;
  }

  bool HasInsertedTooMuch() const { return inserted > MaxInsertedText; }

 private:
  json::Value EvalValue(const json::Value& source) {
    if (const auto text = source.AsString()) {
      return EvalText(*text);
    }
    if (source.IsArray()) {
      json::Value result = json::Value::Array();
      for (const json::Value& item : source.Items()) {
        result.Append(EvalValue(item));
      }
      return result;
    }
    return source.IsObject() ? EvalObject(source) : source;
  }

  std::string EvalText(std::string_view text) {
    // The match ends at the first closing brace, so "${A}-${B}" holds two placeholders.
    static const regex::Regex placeholder = regex::Regex::MustCompile(R"(\$\{.+?\})");
    return placeholder.ReplaceAllWith(text, [this](const regex::Match& match) {
      const auto variable = variables.find(match[0]);
      // Tested before inserting, so the total exceeds the limit by one value at most.
      if (variable == variables.end() || HasInsertedTooMuch()) {
        return std::string(match[0]);
      }
      inserted += variable->second.size();
      return variable->second;
    });
  }

  std::map<std::string, std::string, std::less<>> variables;
  // Counts over all texts, so an evaluator serves for one template only.
  size_t inserted = 0;
};

}  // namespace

Result<simplejson::Json> EvaluateTemplate(const simplejson::Json& dashboard,
                                          const std::vector<ImportDashboardInput>& inputs) {
  DashTemplateEvaluator evaluator;
  const json::Value& definitions = dashboard.Interface()[InputsKey];
  for (const json::Value& definition : definitions.Items()) {
    TRY(evaluator.Declare(definition, inputs));
  }
  simplejson::Json result(evaluator.EvalObject(dashboard));
  // Past the limit the copy still holds unfilled placeholders, so it must not be returned.
  if (evaluator.HasInsertedTooMuch()) {
    return errors::New("the inputs make the dashboard too large");
  }
  return result;
}

}  // namespace lumeris::dashboardimport

#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "base/records/records.h"
#include "base/tmpl/template.h"
#include "plugin-sdk/data/labels.h"

namespace lumeris::ngalert::eval {
struct Result;
}
namespace lumeris::url {
struct URL;
}

namespace lumeris::ngalert::state {

/// A number that an evaluation saw, as templates have it.
struct TemplateCaptureValue {
  data::Labels Labels;
  double Value = 0;  ///< NaN where there was none.

  /// The number, without an exponent.
  std::string String() const;
};
RECORD(TemplateCaptureValue);

/// What a template shows of a result: $labels, $values and $value.
struct TemplateData {
  data::Labels Labels;
  std::map<std::string, TemplateCaptureValue> Values;
  std::string Value;
};
RECORD(TemplateData);

TemplateData NewTemplateData(data::Labels labels, const eval::Result& result);

/// No templates yet, but all functions that they may call.
tmpl::Set NewTemplateSet(const url::URL& externalURL);

/// The value of a rule's label or annotation. Parsing it takes a microsecond, and its parsed form kilobytes: make it
/// for an evaluation, and use it for all results.
class Template {
 public:
  /// `title`, the rule's, stands in the errors. `text` must outlive the template; a fault in it shows when it is
  /// expanded.
  Template(const tmpl::Set& functions, std::string_view title, std::string_view text);

  /// Bounded in time and memory, whatever the template does: `tmpl::ErrTooMuchWork`.
  Result<std::string> Expand(const Context& ctx, const TemplateData& data) const;

 private:
  std::string name;
  std::string_view text;
  std::optional<tmpl::Set> set;  ///< None for a text without actions.
  Result<> parsed;
};

}  // namespace lumeris::ngalert::state

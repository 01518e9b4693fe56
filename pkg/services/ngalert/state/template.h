#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "base/records/records.h"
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

/// The value of a rule's label or annotation, parsed once. Any number of tasks share it.
class Template {
 public:
  /// `name`, the rule's title, stands in the errors. A fault in the text shows when it is expanded.
  Template(std::string_view name, std::string text);

  /// As it was written.
  const std::string& Text() const;

  /// Bounded in time and memory, whatever the template does: `tmpl::ErrTooMuchWork`.
  Result<std::string> Expand(const TemplateData& data, const url::URL& externalURL) const;

 private:
  struct Parsed;

  std::shared_ptr<const Parsed> parsed;
};

}  // namespace lumeris::ngalert::state

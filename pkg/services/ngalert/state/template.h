#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/context/context.h"
#include "base/url/url.h"
#include "plugin-sdk/data/labels.h"

namespace lumeris::ngalert::eval {
struct Result;
}
namespace lumeris::prom {
class Registry;
}

namespace lumeris::ngalert::state {

/// The value of a rule's label or annotation, parsed once. Any number of tasks share it.
class Template {
 public:
  /// `name`, the rule's title, stands in the errors. A fault in the text shows when it is expanded.
  Template(std::string_view name, std::string text);

  /// As it was written.
  const std::string& Text() const;

 private:
  friend class TemplateExpander;
  struct Parsed;

  std::shared_ptr<const Parsed> parsed;
};

/// Expands templates with what an evaluation has found. Safe to use from any thread.
class TemplateExpander {
 public:
  /// Without an external URL, templates that ask for it get an empty one.
  TemplateExpander(std::optional<url::URL> externalURL, prom::Registry& metrics);

  /// Bounded in time and memory, whatever the template does.
  Result<std::string> ExpandTemplate(const Context& ctx, const Template& text, const data::Labels& labels,
                                     const eval::Result& result) const;

 private:
  struct Environment;

  std::shared_ptr<const Environment> environment;
};

}  // namespace lumeris::ngalert::state

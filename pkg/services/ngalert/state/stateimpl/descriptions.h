#pragma once

#include "base/prom/registry.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/ngalert/state/prepared_rule.h"
#include "pkg/services/ngalert/state/stateimpl/template.h"

namespace lumeris::ngalert::state {

/// What all expansions of templates have in common.
struct TemplateEnvironment {
  TemplateEnvironment(const url::URL& externalURL, prom::Registry& metrics);

  const tmpl::Set Functions;
  prom::Counter& Expansions;
  prom::Counter& Failures;
};

/// What an alert says of itself. All texts are UTF-8, and each has a name.
struct Description {
  data::Labels Labels;  ///< Tell it apart from the other alerts.
  models::LabelMap Annotations;
};

/// Expands a rule's templates for the results of one evaluation. In annotations, "?" stands for numbers that are
/// missing. A text that can't be expanded stays as it was written, and so do all once the context has ended.
class Descriptions {
 public:
  /// All that it is given must outlive it.
  Descriptions(const Context& ctx, const PreparedRule& rule, const TemplateEnvironment& environment,
               const log::Logger& logger);

  Description Describe(const eval::Result& result);

  /// The annotations of an alert of which only the labels are known. "?" stands for its numbers.
  models::LabelMap AnnotationsFor(const data::Labels& labels);

 private:
  /// The value of a label or an annotation.
  struct Entry {
    std::string_view Name;
    std::string_view Text;
    Template Parsed;
    bool IsEndless = false;  ///< Its expansion was too much work, and would be for every result.
  };

  std::vector<Entry> Parse(const models::LabelMap& texts) const;
  /// Adds NaN for each query of which the data have no number, and for those of a classic condition that `text` names.
  TemplateData WithUnknownNumbers(TemplateData data, std::string_view text = "") const;
  models::LabelMap Expand(std::vector<Entry>& entries, const TemplateData& data);
  Result<std::string> Expand(Entry& entry, const TemplateData& data);

  const Context& ctx;
  const PreparedRule& rule;
  const TemplateEnvironment& environment;
  const log::Logger& logger;
  std::vector<Entry> labels;
  std::vector<Entry> annotations;
  size_t outputLeft = size_t{64} << 20;
};

}  // namespace lumeris::ngalert::state

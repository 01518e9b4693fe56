#pragma once

#include <set>

#include "base/prom/registry.h"
#include "base/url/url.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/ngalert/state/prepared_rule.h"

namespace lumeris::ngalert::state {

/// What all expansions of templates have in common.
struct TemplateEnvironment {
  TemplateEnvironment(url::URL externalURL, prom::Registry& metrics);

  const url::URL ExternalURL;
  prom::Counter& Expansions;
  prom::Counter& Failures;
};

/// What an alert says of itself.
struct Description {
  data::Labels Labels;  ///< Tell it apart from the other alerts.
  models::LabelMap Annotations;
};

/// Expands a rule's templates for the results of one evaluation. A text that can't be expanded stays as it was written.
class Descriptions {
 public:
  Descriptions(const PreparedRule& rule, const TemplateEnvironment& environment, const log::Logger& logger)
      : rule(rule), environment(environment), logger(logger) {}

  Description Describe(const eval::Result& result);

 private:
  models::LabelMap Expand(const std::map<std::string, Template>& templates, const TemplateData& data);
  Result<std::string> Expand(const Template& text, const TemplateData& data);

  const PreparedRule& rule;
  const TemplateEnvironment& environment;
  const log::Logger& logger;
  size_t outputLeft = size_t{64} << 20;
  std::set<const Template*> endless;  ///< They would take as long for every result.
};

}  // namespace lumeris::ngalert::state

#include "pkg/services/ngalert/state/stateimpl/descriptions.h"

#include "base/tmpl/budget.h"

namespace lumeris::ngalert::state {

TemplateEnvironment::TemplateEnvironment(url::URL externalURL, prom::Registry& metrics)
    : ExternalURL(std::move(externalURL)),
      Expansions(metrics.Add<prom::Counter>({.Name = "prometheus_template_text_expansions_total",
                                             .Help = "The total number of template text expansions."})),
      Failures(metrics.Add<prom::Counter>({.Name = "prometheus_template_text_expansion_failures_total",
                                           .Help = "The total number of template text expansion failures."})) {}

Description Descriptions::Describe(const eval::Result& result) {
  data::Labels shown = rule.ExtraLabels;
  shown.insert(result.Instance.begin(), result.Instance.end());
  const TemplateData data = NewTemplateData(std::move(shown), result);

  Description description{.Labels = rule.ExtraLabels, .Annotations = Expand(rule.Annotations, data)};
  data::Labels ignored;
  for (const auto& [name, value] : Expand(rule.Labels, data)) {
    if (const auto [label, isNew] = description.Labels.emplace(name, value); !isNew && label->second != value) {
      ignored.emplace(name, value);
    }
  }
  if (!ignored.empty()) {
    logger.Warn("Rule declares one or many reserved labels. Those rules labels will be ignored", "labels", ignored);
    ignored.clear();
  }
  for (const auto& [name, value] : result.Instance) {
    if (!description.Labels.emplace(name, value).second) {
      ignored.emplace(name, value);
    }
  }
  if (!ignored.empty()) {
    logger.Warn(
        "evaluation result contains either reserved labels or labels declared in the rules. Those labels from the "
        "result will be ignored",
        "labels", ignored);
  }
  return description;
}

models::LabelMap Descriptions::Expand(const std::map<std::string, Template>& templates, const TemplateData& data) {
  models::LabelMap expanded;
  for (const auto& [name, text] : templates) {
    environment.Expansions.Inc();
    Result<std::string> value = Expand(text, data);
    if (!value.Ok()) {
      environment.Failures.Inc();
      logger.Error("error in expanding template", "name", name, "value", text.Text(), "err", value.Err());
      value = text.Text();
    }
    expanded.emplace(name, *std::move(value));
  }
  return expanded;
}

Result<std::string> Descriptions::Expand(const Template& text, const TemplateData& data) {
  if (endless.contains(&text)) {
    return tmpl::ErrTooMuchWork;
  }
  Result<std::string> expanded = text.Expand(data, environment.ExternalURL);
  if (expanded.Is(tmpl::ErrTooMuchWork)) {
    endless.insert(&text);
  }
  if (expanded.Ok() && expanded->size() > outputLeft) {
    return errors::New("the labels and annotations of the evaluation are too long");
  }
  outputLeft -= expanded.Ok() ? expanded->size() : 0;
  return expanded;
}

}  // namespace lumeris::ngalert::state

#include "pkg/services/ngalert/state/stateimpl/descriptions.h"

#include <limits>

#include "base/regex/regex.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"

namespace lumeris::ngalert::state {
namespace {

// Alert managers refuse an alert if a label or an annotation isn't UTF-8, or has no name.

std::string ToValidText(std::string text) {
  if (!text::IsValidUtf8(text)) {  // Hardly ever, and to replace costs 20 times as much as to look.
    text = text::ToValidUtf8(text);
  }
  return text;
}

/// Without its number, such a text may say that all is well.
bool HasConditions(std::string_view text) {
  static const auto condition = regex::Regex::MustCompile(R"(\{\{-?\s*(if|else)\b)");
  return condition.Matches(text);
}

std::string ToValidName(std::string_view name) {
  return name.empty() ? "_" : ToValidText(std::string(name));
}

}  // namespace

TemplateEnvironment::TemplateEnvironment(const url::URL& externalURL, prom::Registry& metrics)
    : Functions(NewTemplateSet(externalURL)),
      Expansions(metrics.Add<prom::Counter>({.Name = "prometheus_template_text_expansions_total",
                                             .Help = "The total number of template text expansions."})),
      Failures(metrics.Add<prom::Counter>({.Name = "prometheus_template_text_expansion_failures_total",
                                           .Help = "The total number of template text expansion failures."})) {}

Descriptions::Descriptions(const Context& ctx, const PreparedRule& rule, const TemplateEnvironment& environment,
                           const log::Logger& logger)
    : ctx(ctx),
      rule(rule),
      environment(environment),
      logger(logger),
      labels(Parse(rule.Rule->Labels)),
      annotations(Parse(rule.Rule->Annotations)) {}

std::vector<Descriptions::Entry> Descriptions::Parse(const models::LabelMap& texts) const {
  std::vector<Entry> entries;
  for (const auto& [name, text] : texts) {
    entries.push_back({name, text, Template(environment.Functions, rule.Rule->Title, text)});
  }
  return entries;
}

Description Descriptions::Describe(const eval::Result& result) {
  data::Labels shown = rule.ExtraLabels;
  shown.insert(result.Instance.begin(), result.Instance.end());
  const TemplateData data = NewTemplateData(std::move(shown), result);

  Description description{.Labels = rule.ExtraLabels, .Annotations = Expand(annotations, data)};
  data::Labels ignored;
  for (const auto& [name, value] : Expand(labels, data)) {
    if (const auto [label, isNew] = description.Labels.emplace(name, value); !isNew && label->second != value) {
      ignored.emplace(name, value);
    }
  }
  if (!ignored.empty()) {
    logger.Warn("Rule declares one or many reserved labels. Those rules labels will be ignored", "labels", ignored);
    ignored.clear();
  }
  for (const auto& [name, value] : result.Instance) {
    if (!description.Labels.emplace(ToValidName(name), ToValidText(value)).second) {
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

TemplateData Descriptions::WithUnknownNumbers(TemplateData data, std::string_view text) const {
  const TemplateCaptureValue unknown{data.Labels, std::numeric_limits<double>::quiet_NaN()};
  for (const models::AlertQuery& query : rule.Rule->Data) {
    data.Values.emplace(query.RefID, unknown);
  }
  // A classic condition B has the numbers B0, B1 and so on, one for each series that meets it.
  for (char digit = '0'; digit <= '9'; ++digit) {
    if (const std::string name = rule.Condition.RefID + digit; text.contains(name)) {
      data.Values.emplace(name, unknown);
    }
  }
  return data;
}

models::LabelMap Descriptions::AnnotationsFor(const data::Labels& labels) {
  models::LabelMap expanded = Expand(annotations, WithUnknownNumbers({.Labels = labels}));
  for (auto& [name, text] : expanded) {
    text = text::ReplaceAll(text, "NaN", "?");
  }
  return expanded;
}

models::LabelMap Descriptions::Expand(std::vector<Entry>& entries, const TemplateData& data) {
  models::LabelMap expanded;
  for (Entry& entry : entries) {
    environment.Expansions.Inc();
    Result<std::string> value = Expand(entry, data);
    if (!value.Ok()) {
      environment.Failures.Inc();
      logger.Error("error in expanding template", "name", entry.Name, "value", entry.Text, "err", value.Err());
      value = std::string(entry.Text);
      if (&entries == &annotations && !HasConditions(entry.Text)) {
        if (const Result<std::string> readable = Expand(entry, WithUnknownNumbers(data, entry.Text)); readable.Ok()) {
          value = text::ReplaceAll(text::ReplaceAll(*readable, "NaN", "?"), "<no value>", "?");
        }
      }
    } else if (&entries == &labels && value->contains('\n')) {
      // Template actions on lines of their own leave line breaks, and matchers compare the whole text.
      value = std::string(text::TrimSpace(*value));
    }
    expanded.emplace(ToValidName(entry.Name), ToValidText(*std::move(value)));  // "slice" may have divided a character.
  }
  return expanded;
}

Result<std::string> Descriptions::Expand(Entry& entry, const TemplateData& data) {
  if (entry.IsEndless) {
    return tmpl::ErrTooMuchWork;
  }
  Result<std::string> expanded = entry.Parsed.Expand(ctx, data);
  entry.IsEndless = expanded.Is(tmpl::ErrTooMuchWork);
  if (expanded.Ok() && expanded->size() > outputLeft) {
    return errors::New("the labels and annotations of the evaluation are too long");
  }
  outputLeft -= expanded.Ok() ? expanded->size() : 0;
  return expanded;
}

}  // namespace lumeris::ngalert::state

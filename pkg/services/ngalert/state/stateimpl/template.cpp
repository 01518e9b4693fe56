#include "pkg/services/ngalert/state/stateimpl/template.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "alertmanager/template/template.h"
#include "base/errors/guard.h"
#include "base/json/json.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/tmpl/template.h"
#include "base/url/url.h"
#include "pkg/services/ngalert/eval/eval.h"

namespace lumeris::ngalert::state {

DESCRIBE(TemplateCaptureValue, FIELD(Labels), FIELD(Value));
DESCRIBE(TemplateData, FIELD(Labels), FIELD(Values), FIELD(Value));

namespace {

/// What a link to the explore page shows.
struct Query {
  std::string Datasource;
  std::string Expr;
};
DESCRIBE(Query, FIELD(Datasource, .json = "datasource"), FIELD(Expr, .json = "expr"));

// The function "query" returns nothing, so there never are samples. They would be like the numbers of evaluations.
using Sample = TemplateCaptureValue;
using Samples = std::vector<Sample>;

/// For labels and annotations, of which an evaluation may make thousands.
constexpr size_t MaxOutput = size_t{1} << 20;
constexpr size_t MaxWork = 1'000'000;

std::string ExploreLink(std::string_view text, bool isInstant) {
  Query query;
  if (!json::Unmarshal(text, query)) {
    return "";
  }
  const std::string source = url::QueryEscape(query.Datasource);
  return text::Format(R"(/explore?left=["now-1h","now","%s",{"datasource":"%s","expr":"%s","instant":%t,"range":%t}])",
                      source, source, url::QueryEscape(query.Expr), isInstant, !isInstant);
}

Result<double> NumberFrom(const tmpl::Value& value) {
  if (value.IsNumber()) {
    return value.Float();
  }
  if (value.GetKind() != tmpl::Value::Kind::Text) {
    return errors::Format("%s is no number", value.TypeName());
  }
  return text::ParseFloat(value.Text());
}

using Prefixes = std::span<const std::string_view>;

constexpr std::string_view Thousands[] = {"k", "M", "G", "T", "P", "E", "Z", "Y"};
constexpr std::string_view PowersOf1024[] = {"ki", "Mi", "Gi", "Ti", "Pi", "Ei", "Zi", "Yi"};
constexpr std::string_view Thousandths[] = {"m", "u", "n", "p", "f", "a", "z", "y"};

/// With four digits and the prefix of the power of `base` that is next to the number.
std::string WithPrefix(double number, double base, Prefixes larger, Prefixes smaller) {
  std::string_view prefix;
  if (number != 0 && std::isfinite(number)) {
    for (auto next = larger.begin(); std::abs(number) >= base && next != larger.end(); ++next) {
      number /= base;
      prefix = *next;
    }
    for (auto next = smaller.begin(); std::abs(number) < 1 && next != smaller.end(); ++next) {
      number *= base;
      prefix = *next;
    }
  }
  return text::Concat(text::FormatSignificant(number, 4), prefix);
}

Result<std::string> Humanize(const tmpl::Value& value) {
  return WithPrefix(TRY(NumberFrom(value)), 1000, Thousands, Thousandths);
}

Result<std::string> Humanize1024(const tmpl::Value& value) {
  return WithPrefix(TRY(NumberFrom(value)), 1024, PowersOf1024, {});
}

/// "1d 2h 3m 4s", and below a second "5ms".
Result<std::string> HumanizeDuration(const tmpl::Value& value) {
  const double seconds = TRY(NumberFrom(value));
  if (std::abs(seconds) < 1 || !std::isfinite(seconds)) {
    return WithPrefix(seconds, 1000, {}, Thousandths) + "s";
  }
  std::string shown;
  double left = std::abs(seconds);
  for (const auto& [unit, length] : {std::pair("d ", 86400), std::pair("h ", 3600), std::pair("m ", 60)}) {
    const double count = std::floor(left / length);
    left -= count * length;
    if (count > 0 || !shown.empty()) {
      shown += text::FormatFixed(count, 0) + unit;
    }
  }
  const std::string rest = shown.empty() ? text::FormatSignificant(left, 4) : text::FormatFixed(std::floor(left), 0);
  return text::Concat(seconds < 0 ? "-" : "", shown, rest, "s");
}

Result<std::string> HumanizePercentage(const tmpl::Value& value) {
  return text::FormatSignificant(TRY(NumberFrom(value)) * 100, 4) + "%";
}

Result<std::string> HumanizeTimestamp(const tmpl::Value& value) {
  const double seconds = TRY(NumberFrom(value));
  constexpr double MaxSeconds = 253'402'300'799;  // The end of the year 9999.
  if (!(std::abs(seconds) <= MaxSeconds)) {
    return text::FormatSignificant(seconds, 4);
  }
  return Time::FromUnixMilli(std::llround(seconds * 1000)).UTC().String();
}

Result<Sample> First(const Samples& samples) {
  if (samples.empty()) {
    return errors::New("first() called on vector with no elements");
  }
  return samples.front();
}

Samples SortByLabel(std::string_view name, Samples samples) {
  std::ranges::stable_sort(samples, {}, [name](const Sample& sample) { return sample.Labels.Get(name); });
  return samples;
}

tmpl::Map NameArguments(tmpl::Arguments arguments) {
  tmpl::Map named;
  for (const tmpl::Value& argument : arguments) {
    named.emplace(text::Format("arg%d", named.size()), argument);
  }
  return named;
}

tmpl::FuncMap TemplateFunctions(const url::URL& externalURL) {
  tmpl::FuncMap functions{
      {"graphLink", [](std::string_view query) { return ExploreLink(query, false); }},
      {"tableLink", [](std::string_view query) { return ExploreLink(query, true); }},
      {"strvalue", [](const TemplateCaptureValue&) { return std::string(); }},
      {"query", [](std::string_view) { return Samples(); }},
      {"first", First},
      {"label", [](std::string_view name, const Sample& sample) { return std::string(sample.Labels.Get(name)); }},
      {"value", [](const Sample& sample) { return sample.Value; }},
      {"sortByLabel", SortByLabel},
      {"args", NameArguments},
      {"humanize", Humanize},
      {"humanize1024", Humanize1024},
      {"humanizeDuration", HumanizeDuration},
      {"humanizePercentage", HumanizePercentage},
      {"humanizeTimestamp", HumanizeTimestamp},
      {"externalURL", [text = externalURL.String()] { return text; }},
      {"pathPrefix", [path = externalURL.Path] { return path; }},
  };
  const tmpl::FuncMap& texts = alertmanager::templates::DefaultFuncs();
  for (const std::string_view name : {"match", "reReplaceAll", "safeHtml", "title", "toLower", "toUpper"}) {
    functions.insert(*texts.find(name));
  }
  return functions;
}

}  // namespace

std::string TemplateCaptureValue::String() const {
  return text::FormatFloat(Value, text::FloatLayout::Plain);
}

TemplateData NewTemplateData(data::Labels labels, const eval::Result& result) {
  TemplateData data{.Labels = std::move(labels), .Values = {}, .Value = result.EvaluationString};
  for (const auto& [name, number] : result.Values) {
    data.Values.emplace(
        name, TemplateCaptureValue{number.Labels, number.Value.value_or(std::numeric_limits<double>::quiet_NaN())});
  }
  return data;
}

tmpl::Set NewTemplateSet(const url::URL& externalURL) {
  return tmpl::Set({.MaxOutput = MaxOutput, .MaxWork = MaxWork}, TemplateFunctions(externalURL));
}

Template::Template(const tmpl::Set& functions, std::string_view title, std::string_view text)
    : name(text::Concat("__alert_", title)), text(text) {
  if (text.contains("{{")) {
    set = functions;
    parsed = set->Parse(name, text::Concat("{{- $labels := .Labels -}}{{- $values := .Values -}}"
                                           "{{- $value := .Value -}}",
                                           text));
  }
}

Result<std::string> Template::Expand(const Context& ctx, const TemplateData& data) const {
  if (!set) {
    return std::string(text::TrimLeft(text, " \t\r\n"));
  }
  TRY_OR(parsed, errors::Format("error parsing template %v: %w", name, error));
  std::string expanded;
  const Result<> outcome = errors::Guard([&] { return set->Execute(ctx, name, tmpl::Value::Of(data), expanded); });
  if (outcome) {
    return expanded;
  }
  if (const auto* caught = outcome.Err().Payload<errors::Caught>()) {
    return errors::Format("panic expanding template %v: %v", name, caught->Reason);
  }
  return errors::Format("error executing template %v: %w", name, outcome.Err());
}

}  // namespace lumeris::ngalert::state

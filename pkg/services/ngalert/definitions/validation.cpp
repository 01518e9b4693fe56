/*
 * Checks message templates and mute time intervals by running them through the parsers that would
 * read them. Validating a template also rewrites it into its final form, while a mute time
 * interval is left as it is.
 */
#include "alertmanager/template/template.h"
#include "base/regex/regex.h"
#include "base/text/strings.h"
#include "base/yaml/yaml.h"
#include "pkg/services/ngalert/definitions/provisioning.h"
#include "pkg/services/ngalert/notifier/template_name.h"

namespace lumeris::ngalert::definitions {
namespace {

Result<> Parse(std::string_view name, std::string_view text) {
  tmpl::Set set({.Produces = tmpl::Output::Html, .OnMissingKey = tmpl::MissingKey::Zero},
                alertmanager::templates::DefaultFuncs());
  TRY_OR(set.Parse(name, text), errors::Format("invalid template: %w", error));
  return {};
}

}  // namespace

Result<> MessageTemplate::Validate() {
  if (Name.empty()) {
    return errors::New("template must have a name");
  }
  if (Template.empty()) {
    return errors::New("template must have content");
  }
  TRY(notifier::CheckTemplateName(Name));
  TRY(Parse(Name, Template));

  // The optional dash and spaces let `{{define`, `{{ define` and `{{- define` all count as
  // definitions.
  static const auto definition = regex::Regex::MustCompile(R"(\{\{-?\s*define)");
  std::string content(text::TrimSpace(Template));
  if (!definition.Matches(content)) {
    content = text::Format("{{ define %q }}\n  %s\n{{ end }}", Name, text::ReplaceAll(content, "\n", "\n  "));
    TRY(Parse(Name, content));
  }
  // Assigned only after every check, so a refused template keeps its text.
  Template = std::move(content);
  return {};
}

Result<> MuteTimeInterval::Validate() const {
  const alertmanager::config::MuteTimeInterval& own = *this;
  alertmanager::config::MuteTimeInterval read;
  // The round trip through YAML applies the reader's own checks to an interval that was filled in
  // by other means; the copy is then dropped.
  TRY(yaml::Unmarshal(TRY(yaml::Marshal(own)), read));
  for (const alertmanager::timeinterval::TimeInterval& interval : TimeIntervals) {
    TRY(Zone::Load(interval.Location.Name).Status());
  }
  return {};
}

}  // namespace lumeris::ngalert::definitions

/*
 * Turns Alertmanager's template data into the extended form that notification templates see, and
 * renders text with it. The TmplText constructor calls ExtendData once, which runs ExtendAlert on
 * each alert to add links and the value string and then drops private labels and annotations. Each
 * later call of the TmplText object renders one template against that data and keeps the first
 * error in Failure. The default templates at the end use the same fields and the Firing and
 * Resolved methods registered here.
 */
#include "pkg/services/ngalert/notifier/channels/template_data.h"

#include <algorithm>

#include "alertmanager/notify/texts.h"
#include "base/logging/logger.h"
#include "base/tasks/clock.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"
#include "base/url/escape.h"
#include "pkg/services/ngalert/models/alert_rule.h"
#include "pkg/services/ngalert/notifier/channels/factory.h"

namespace lumeris::ngalert::channels {

DESCRIBE(ExtendedAlert, FIELD(Status, .json = "status"), FIELD(Labels, .json = "labels"),
         FIELD(Annotations, .json = "annotations"), FIELD(StartsAt, .json = "startsAt"),
         FIELD(EndsAt, .json = "endsAt"), FIELD(GeneratorURL, .json = "generatorURL"),
         FIELD(Fingerprint, .json = "fingerprint"), FIELD(SilenceURL, .json = "silenceURL"),
         FIELD(DashboardURL, .json = "dashboardURL"), FIELD(PanelURL, .json = "panelURL"),
         FIELD(ValueString, .json = "valueString"), FIELD(ImageURL, .json = "imageURL,omitempty"),
         FIELD(EmbeddedImage, .json = "embeddedImage,omitempty"));
// The Methods facet lets templates call Firing and Resolved on the list, as in ".Alerts.Firing".
DESCRIBE_AS_WITH(ExtendedAlerts, FACETS(tmpl::Methods), std::vector<std::shared_ptr<ExtendedAlert>>);
DESCRIBE(ExtendedData, FIELD(Receiver, .json = "receiver"), FIELD(Status, .json = "status"),
         FIELD(Alerts, .json = "alerts"), FIELD(GroupLabels, .json = "groupLabels"),
         FIELD(CommonLabels, .json = "commonLabels"), FIELD(CommonAnnotations, .json = "commonAnnotations"),
         FIELD(ExternalURL, .json = "externalURL"));

namespace {

using alertmanager::templates::KV;

// Both ends must match: "__orgId__" is private, "__orgId" is not.
bool IsPrivate(std::string_view name) {
  return name.starts_with("__") && name.ends_with("__");
}

void RemovePrivateItems(KV& items) {
  std::erase_if(items, [](const auto& item) { return IsPrivate(item.first); });
}

// Returns an empty string for a missing name, so callers treat a missing and an empty value alike.
std::string Find(const KV& items, std::string_view name) {
  const auto found = items.find(std::string(name));
  return found != items.end() ? found->second : "";
}

// Works on its own copy of the address and keeps the other parameters: a panel link with
// viewPanel=4 and organization 1 ends up with both viewPanel=4 and orgId=1.
std::string WithOrgID(url::URL page, const std::string& orgID) {
  url::Values query = page.Query();
  query.Set("orgId", orgID);
  page.RawQuery = query.Encode();
  return page.String();
}

/// Links the alert to its dashboard and panel, if it has any. Fails when the address of its rule can't be read.
Result<> LinkDashboard(ExtendedAlert& alert, const url::URL& console) {
  const std::string uid = Find(alert.Annotations, models::DashboardUIDAnnotation);
  // Without a dashboard the function succeeds at once, so the generator address is neither parsed
  // nor given an orgId.
  if (uid.empty()) {
    return {};
  }
  url::URL dashboard = console;
  dashboard.Path = path::Join(console.Path, "/d/", uid);
  alert.DashboardURL = dashboard.String();
  // Copied before any query is added, so viewPanel goes into the panel link alone.
  url::URL panel = dashboard;
  if (const std::string id = Find(alert.Annotations, models::PanelIDAnnotation); !id.empty()) {
    panel.RawQuery = url::Values({{"viewPanel", id}}).Encode();
    alert.PanelURL = panel.String();
  }
  // A failure here leaves the links set above in place, but without an orgId.
  const url::URL generator = TRY(url::Parse(alert.GeneratorURL));
  if (const std::string orgID = Find(alert.Annotations, "__orgId__"); !orgID.empty()) {
    alert.DashboardURL = WithOrgID(dashboard, orgID);
    alert.PanelURL = WithOrgID(panel, orgID);
    alert.GeneratorURL = WithOrgID(generator, orgID);
  }
  return {};
}

/// The form for a silence that mutes these labels; `form` is the empty one.
std::string SilenceFor(const KV& labels, url::URL& form) {
  std::vector<std::string> matchers;
  for (const auto& [name, value] : labels) {
    // The labels still hold their private items at this point, as ExtendAlert removes them only
    // afterwards.
    if (!IsPrivate(name)) {
      matchers.push_back(text::Concat(name, "=", value));
    }
  }
  // Gives the same labels the same address, whatever order they were stored in.
  std::ranges::sort(matchers);
  // Assigning, not appending, discards the matchers of the previous alert, since ExtendData passes
  // one form for all alerts.
  form.RawQuery = "alertmanager=zephrin";
  for (const std::string& matcher : matchers) {
    // The whole matcher is escaped, including its equals sign: severity=high becomes
    // "&matcher=severity%3Dhigh".
    form.RawQuery.append("&matcher=").append(url::QueryEscape(matcher));
  }
  return form.String();
}

// Moves the strings and maps out of `given`, so the caller must not read them from it afterwards.
ExtendedAlert ExtendAlert(alertmanager::templates::Alert& given, const url::URL& console, url::URL& silenceForm,
                          const logging::Logger& logger) {
  ExtendedAlert alert{.Status = std::move(given.Status),
                      .Labels = std::move(given.Labels),
                      .Annotations = std::move(given.Annotations),
                      .StartsAt = given.StartsAt,
                      .EndsAt = given.EndsAt,
                      .GeneratorURL = std::move(given.GeneratorURL),
                      .Fingerprint = std::move(given.Fingerprint)};
  // An empty console address gives links nothing to build on, so the alert then keeps its own
  // generator address and gets no value string.
  if (console != url::URL()) {
    if (const Result<> linked = LinkDashboard(alert, console); linked) {
      alert.ValueString = Find(alert.Annotations, "__value_string__");
      alert.SilenceURL = SilenceFor(alert.Labels, silenceForm);
    } else {
      logger.Debug("failed to parse generator URL while extending template data", "url", alert.GeneratorURL, "err",
                   linked.Err());
    }
  }
  // Must come after the links and the value string, which are read from private annotations such
  // as "__orgId__" and "__value_string__".
  RemovePrivateItems(alert.Labels);
  RemovePrivateItems(alert.Annotations);
  return alert;
}

ExtendedData ExtendData(alertmanager::templates::Data data, const url::URL& console, const logging::Logger& logger) {
  ExtendedData extended{.Receiver = std::move(data.Receiver),
                        .Status = std::move(data.Status),
                        .GroupLabels = std::move(data.GroupLabels),
                        .CommonLabels = std::move(data.CommonLabels),
                        .CommonAnnotations = std::move(data.CommonAnnotations),
                        .ExternalURL = std::move(data.ExternalURL)};
  // Done before any template runs, so the label count and list in the default subject leave
  // private names out.
  RemovePrivateItems(extended.CommonLabels);
  RemovePrivateItems(extended.CommonAnnotations);
  // The path is joined once here; SilenceFor then replaces only the query for each alert.
  url::URL silenceForm = console;
  silenceForm.Path = path::Join(console.Path, "/alerting/silence/new");
  extended.Alerts.reserve(data.Alerts.size());
  for (alertmanager::templates::Alert& alert : data.Alerts) {
    extended.Alerts.push_back(std::make_shared<ExtendedAlert>(ExtendAlert(alert, console, silenceForm, logger)));
  }
  return extended;
}

// Keeps the order and copies only the pointers, so the chosen list shares its alerts with the full
// one. An alert with another status lands in neither Firing nor Resolved.
ExtendedAlerts WithStatus(const ExtendedAlerts& alerts, std::string_view status) {
  ExtendedAlerts chosen;
  chosen.reserve(alerts.size());
  std::ranges::copy_if(alerts, std::back_inserter(chosen), [&](const auto& alert) { return alert->Status == status; });
  return chosen;
}

}  // namespace

ExtendedAlerts ExtendedAlerts::Firing() const {
  return WithStatus(*this, "firing");
}

ExtendedAlerts ExtendedAlerts::Resolved() const {
  return WithStatus(*this, "resolved");
}

tmpl::FuncMap ExtendedAlerts::TemplateMethods() {
  return {{"Firing", &ExtendedAlerts::Firing}, {"Resolved", &ExtendedAlerts::Resolved}};
}

TmplText::TmplText(const Context& ctx, const alertmanager::templates::Template& tmpl,
                   const alertmanager::types::AlertSlice& alerts, const tasks::Clock& clock,
                   const logging::Logger& logger)
    : Data(ExtendData(alertmanager::notify::GetTemplateData(ctx, tmpl, alerts, clock.Now(), logger), tmpl.ExternalURL,
                      logger)),
      ctx(ctx),
      tmpl(tmpl) {}

// Returns what has been rendered even after a failure, so callers have to look at Failure to learn
// of it.
std::string TmplText::operator()(std::string_view text) {
  std::string rendered;
  if (const Result<> outcome = tmpl.ExecuteTextString(ctx, text, tmpl::Value::Of(Data), rendered); !outcome) {
    // Keeps the first error over all calls on this object, while the next line reports every one
    // to the trial.
    Failure = Failure.value_or(outcome.Err());
    ReportToTrial(ctx, outcome.Err());
  }
  return text::ToValidUtf8(rendered);  // "slice" may have divided a character, for which services refuse a message.
}

std::string RuleListURL(const alertmanager::templates::Template& tmpl) {
  url::URL page = tmpl.ExternalURL;
  // Joining keeps a path the console is served under: "/console" becomes "/console/alerting/list".
  page.Path = path::Join(page.Path, "/alerting/list");
  return page.String();
}

std::string_view DefaultTemplateText() {
  // With two firing alerts and one resolved, the subject starts "[FIRING:2, RESOLVED:1]"; once the
  // group is resolved, it is just "[RESOLVED]". Common labels follow in parentheses only if there
  // are more of them than group labels, without those already listed. The Teams variants write
  // addresses as Markdown links and put blank lines between entries, because Markdown would join
  // single line breaks into one paragraph.
  return R"(
{{ define "__subject" }}[{{ .Status | toUpper }}{{ if eq .Status "firing" }}:{{ len .Alerts.Firing }}{{ if .Alerts.Resolved }}, RESOLVED:{{ len .Alerts.Resolved }}{{ end }}{{ end }}] {{ .GroupLabels.Values | join " " }} {{ if gt (len .CommonLabels) (len .GroupLabels) }}({{ (.CommonLabels.Remove .GroupLabels.Names).Values | join " " }}){{ end }}{{ end }}

{{ define "__text_alert_list" }}{{ range . }}
Value: {{ or .ValueString "[no value]" }}
Labels:
{{ template "__text_pairs" .Labels }}Annotations:
{{ template "__text_pairs" .Annotations }}{{ if .GeneratorURL }}Source: {{ .GeneratorURL }}
{{ end }}{{ if .SilenceURL }}Silence: {{ .SilenceURL }}
{{ end }}{{ if .DashboardURL }}Dashboard: {{ .DashboardURL }}
{{ end }}{{ if .PanelURL }}Panel: {{ .PanelURL }}
{{ end }}{{ end }}{{ end }}

{{ define "default.title" }}{{ template "__subject" . }}{{ end }}

{{ define "default.message" }}{{ if .Alerts.Firing }}**Firing**
{{ template "__text_alert_list" .Alerts.Firing }}{{ if .Alerts.Resolved }}

{{ end }}{{ end }}{{ if .Alerts.Resolved }}**Resolved**
{{ template "__text_alert_list" .Alerts.Resolved }}{{ end }}{{ end }}

{{ define "__teams_text_alert_list" }}{{ range . }}
Value: {{ or .ValueString "[no value]" }}
Labels:
{{ template "__text_pairs" .Labels }}
Annotations:
{{ template "__text_pairs" .Annotations }}
{{ if .GeneratorURL }}Source: [{{ .GeneratorURL }}]({{ .GeneratorURL }})

{{ end }}{{ if .SilenceURL }}Silence: [{{ .SilenceURL }}]({{ .SilenceURL }})

{{ end }}{{ if .DashboardURL }}Dashboard: [{{ .DashboardURL }}]({{ .DashboardURL }})

{{ end }}{{ if .PanelURL }}Panel: [{{ .PanelURL }}]({{ .PanelURL }})

{{ end }}
{{ end }}{{ end }}

{{ define "teams.default.message" }}{{ if .Alerts.Firing }}**Firing**
{{ template "__teams_text_alert_list" .Alerts.Firing }}{{ if .Alerts.Resolved }}

{{ end }}{{ end }}{{ if .Alerts.Resolved }}**Resolved**
{{ template "__teams_text_alert_list" .Alerts.Resolved }}{{ end }}{{ end }}
)";
}

}  // namespace lumeris::ngalert::channels

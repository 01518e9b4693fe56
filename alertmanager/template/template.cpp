/*
 * Parses notification templates, builds the data that they show and renders them. Each parsed file
 * goes into two sets, one that writes plain text and one that escapes for HTML. Data turns a group
 * of alerts into records, whose fields and listed methods the templates reach by name. Rendering
 * parses the caller's text into a copy of one set and runs it there, so the object itself stays as
 * it was. The functions for patterns and joining charge their work to a budget, which can refuse
 * it.
 */
#include "alertmanager/template/template.h"

#include "alertmanager/asset/asset.h"
#include "base/os/file.h"
#include "base/regex/regex.h"
#include "base/text/glob.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "base/text/unicode.h"

namespace lumeris::alertmanager::templates {

DESCRIBE(Pair, FIELD(Name), FIELD(Value));
DESCRIBE_AS_WITH(Pairs, FACETS(tmpl::Methods), std::vector<Pair>);
DESCRIBE_AS_WITH(KV, FACETS(tmpl::Methods), std::map<std::string, std::string>);
// The lower-case names are for JSON only. Templates use the names of the fields, as in
// `.GroupLabels`.
DESCRIBE(Alert, FIELD(Status, .json = "status"), FIELD(Labels, .json = "labels"),
         FIELD(Annotations, .json = "annotations"), FIELD(StartsAt, .json = "startsAt"),
         FIELD(EndsAt, .json = "endsAt"), FIELD(GeneratorURL, .json = "generatorURL"),
         FIELD(Fingerprint, .json = "fingerprint"));
DESCRIBE_AS_WITH(Alerts, FACETS(tmpl::Methods), std::vector<Alert>);
DESCRIBE(Data, FIELD(Receiver, .json = "receiver"), FIELD(Status, .json = "status"), FIELD(Alerts, .json = "alerts"),
         FIELD(GroupLabels, .json = "groupLabels"), FIELD(CommonLabels, .json = "commonLabels"),
         FIELD(CommonAnnotations, .json = "commonAnnotations"), FIELD(ExternalURL, .json = "externalURL"));

namespace {

using Texts = std::vector<std::string>;

/// At worst, a search passes through all of the pattern at each byte of the text, and takes its groups along.
Result<> ChargeSearch(tmpl::Budget& budget, const regex::Regex& regex, std::string_view text, size_t groups) {
  // Searching 1024 bytes with a regex of size 10 and one group costs 1024 * 10 * 1 / 256 = 40
  // units. The division rounds down, so a product below 256 costs nothing.
  constexpr size_t StepsPerUnit = 256;
  return budget.Charge(text.size() * regex.Size() * groups / StepsPerUnit);
}

Result<bool> Match(std::string_view pattern, std::string_view text, tmpl::Budget& budget) {
  const regex::Regex regex = TRY(budget.Compile(pattern));
  // No groups are asked for here, yet the factor is 1, as 0 would make the search free.
  TRY(ChargeSearch(budget, regex, text, 1));
  return regex.Matches(text);
}

Result<std::string> ReplaceAll(std::string_view pattern, std::string_view replacement, std::string_view text,
                               tmpl::Budget& budget) {
  const regex::Regex regex = TRY(budget.Compile(pattern));
  TRY(ChargeSearch(budget, regex, text, regex.GroupNames().size()));
  constexpr size_t BytesReadPerUnit = 1024;
  std::string replaced;
  size_t copied = 0;
  // Starts as a success, which is what remains if nothing matches.
  Result<> affordable;
  regex.ForEachMatch(text, [&](const regex::Match& match) {
    const std::string expanded = match.Expand(replacement);
    // Adds the text between the last match and this one, then the replacement. For the match of
    // "ab" in "xab", that is "x" and what the replacement expands to.
    replaced.append(text, copied, match.Begin() - copied).append(expanded);
    copied = match.End();
    // Each replacement may be long, there may be one at every place, and finding it may take reading to the very end.
    affordable = budget.Charge(1 + (text.size() - copied) / BytesReadPerUnit);
    // Charges the bytes only if the first charge went through, so that its error isn't
    // overwritten.
    affordable = affordable ? budget.ChargeBytes(expanded.size()) : affordable;
    return affordable.Ok();
  });
  TRY(affordable);
  // The rest after the last match, or the whole text if there was none.
  return replaced.append(text, copied);
}

Result<std::string> Join(std::string_view separator, const Texts& texts, tmpl::Budget& budget) {
  // Counts one separator for each text, which is one too many: three texts with ", " are charged 6
  // bytes, while 4 are written. The charge comes first, so that nothing is built that the budget
  // refuses.
  TRY(budget.ChargeBytes(separator.size() * texts.size()));
  return text::Join(texts, separator);
}

// Copies the alerts and keeps their order, so an index into the result counts only those with this
// status.
Alerts WithStatus(const Alerts& alerts, std::string_view status) {
  Alerts chosen;
  for (const Alert& alert : alerts) {
    if (alert.Status == status) {
      chosen.push_back(alert);
    }
  }
  return chosen;
}

/// Removes what the other labels don't have with the same value, where a missing one counts as empty.
void KeepCommon(KV& common, const types::LabelSet& other) {
  std::erase_if(common, [&](const auto& entry) { return other.Get(entry.first) != entry.second; });
}

/// A path may look like a pattern, so whatever exists is meant itself.
Result<Texts> FilesOf(const std::string& pattern) {
  if (os::Stat(pattern).Ok()) {
    return Texts{pattern};
  }
  // Only the error matters here, and the compiled pattern is dropped. It makes a malformed pattern
  // such as "[x" fail, whereas a valid one without matches gives an empty list.
  TRY(text::Glob::Compile(pattern, "/"));
  return os::Glob("", pattern);
}

// Takes the set by value, since parsing adds the text and its definitions to it. With a reference
// they would stay for later renderings, and threads that share the template would get in each
// other's way.
Result<> Execute(const Context& ctx, tmpl::Set set, std::string_view text, const tmpl::Value& data, std::string& out) {
  constexpr std::string_view Name;
  // Without "{{" there is nothing to run, so the text is its own result.
  if (!text.contains("{{")) {
    out += text;
    return {};
  }
  // Nothing has been written to `out` yet if this fails.
  TRY(set.Parse(Name, text));
  return set.Execute(ctx, Name, data, out);
}

}  // namespace

Texts Pairs::Names() const {
  Texts names;
  for (const Pair& pair : *this) {
    names.push_back(pair.Name);
  }
  return names;
}

Texts Pairs::Values() const {
  Texts values;
  for (const Pair& pair : *this) {
    values.push_back(pair.Value);
  }
  return values;
}

tmpl::FuncMap Pairs::TemplateMethods() {
  return {{"Names", &Pairs::Names}, {"Values", &Pairs::Values}};
}

Pairs KV::SortedPairs() const {
  constexpr std::string_view First = "alertname";
  Pairs pairs;
  pairs.reserve(size());
  for (const auto& [name, value] : *this) {
    // The map yields its names in byte order, where "Zone" precedes "alertname". Inserting the
    // latter in front gives "alertname", "Zone", "area".
    pairs.insert(name == First ? pairs.begin() : pairs.end(), {name, value});
  }
  return pairs;
}

KV KV::Remove(const Texts& names) const {
  // Works on a copy, so the template's data stays whole for later use. Names that aren't there are
  // ignored.
  KV rest = *this;
  for (const std::string& name : names) {
    rest.erase(name);
  }
  return rest;
}

tmpl::FuncMap KV::TemplateMethods() {
  return {{"SortedPairs", &KV::SortedPairs}, {"Names", &KV::Names}, {"Values", &KV::Values}, {"Remove", &KV::Remove}};
}

Alerts Alerts::Firing() const {
  return WithStatus(*this, "firing");
}

Alerts Alerts::Resolved() const {
  return WithStatus(*this, "resolved");
}

tmpl::FuncMap Alerts::TemplateMethods() {
  return {{"Firing", &Alerts::Firing}, {"Resolved", &Alerts::Resolved}};
}

const tmpl::FuncMap& DefaultFuncs() {
  // Where a function takes several arguments, the text or list to work on comes last, so that a
  // pipe can supply it: `stringSlice "a" "b" | join ", "`. Templates don't pass the budget.
  static const tmpl::FuncMap functions{
      {"toUpper", [](std::string_view text) { return text::ToUpper(text); }},
      {"toLower", [](std::string_view text) { return text::ToLower(text); }},
      {"title", [](std::string_view text) { return text::TitleCase(text); }},
      {"join", Join},
      {"match", Match},
      {"safeHtml", [](std::string_view text) { return tmpl::Html{std::string(text)}; }},
      {"reReplaceAll", ReplaceAll},
      {"stringSlice", [](tmpl::Arguments texts) { return tmpl::List(texts.begin(), texts.end()); }},
  };
  return functions;
}

Template::Template()
    : textSet({.OnMissingKey = tmpl::MissingKey::Zero}, DefaultFuncs()),
      htmlSet({.Produces = tmpl::Output::Html, .OnMissingKey = tmpl::MissingKey::Zero}, DefaultFuncs()) {}

const Template& Template::Defaults() {
  // Parsed on the first call only. Other threads that call meanwhile wait for it, as the language
  // guarantees for static locals.
  static const Template defaults = [] {
    Template parsed;
    for (const std::string_view name : {"default.tmpl", "email.tmpl"}) {
      MUST(parsed.Parse(name, MUST(asset::AssetFS.Open(path::Join("/templates", name)))));
    }
    return parsed;
  }();
  return defaults;
}

Result<> Template::Parse(std::string_view name, std::string_view text) {
  // If only the second parse fails, the text set already has the new definitions and the HTML set
  // lacks them, so the object is of no more use.
  TRY(textSet.Parse(name, text));
  return htmlSet.Parse(name, text);
}

Result<Template> Template::FromGlobs(std::span<const std::string> patterns) {
  // A copy, so the shared defaults keep their own definitions.
  Template result = Defaults();
  for (const std::string& pattern : patterns) {
    for (const std::string& file : TRY(FilesOf(pattern))) {
      // Later files win: by the order of the patterns, then by that of the files within one. The
      // folder is not part of the name.
      TRY(result.Parse(path::Base(file), TRY(os::ReadFile(file))));
    }
  }
  return result;
}

Result<> Template::ExecuteTextString(const Context& ctx, std::string_view text, const tmpl::Value& data,
                                     std::string& out) const {
  return Execute(ctx, textSet, text, data, out);
}

Result<> Template::ExecuteHTMLString(const Context& ctx, std::string_view text, const tmpl::Value& data,
                                     std::string& out) const {
  return Execute(ctx, htmlSet, text, data, out);
}

templates::Data Template::Data(std::string_view receiver, const types::LabelSet& groupLabels,
                               const types::AlertSlice& alerts, const Time& now) const {
  templates::Data data;
  // Escapes what has a meaning in a regex: "team & co." becomes "team & co\."
  data.Receiver = regex::QuoteMeta(receiver);
  data.Status = "resolved";
  data.GroupLabels = KV(groupLabels);
  data.ExternalURL = ExternalURL.String();
  // These are copies, which the last loop may move from. An alert that still fires at `now` has no
  // end in them, even if one was set.
  std::vector<types::PlainAlert> plain = types::Alerts(alerts, now);
  if (!plain.empty()) {
    // Starts with all that the first alert has. The loop below can only take away from it, so what
    // remains is shared by all alerts.
    data.CommonLabels = KV(plain.front().Labels);
    data.CommonAnnotations = KV(plain.front().Annotations);
  }
  for (const types::PlainAlert& alert : plain) {
    if (data.CommonLabels.empty() && data.CommonAnnotations.empty()) {
      break;
    }
    KeepCommon(data.CommonLabels, alert.Labels);
    KeepCommon(data.CommonAnnotations, alert.Annotations);
  }
  data.Alerts.reserve(plain.size());
  // Needs a loop of its own, because it moves out the labels and annotations that the loop above
  // compares.
  for (types::PlainAlert& alert : plain) {
    const std::string_view status = alert.Status(now);
    // One firing alert is enough, and a resolved one after it doesn't change that back. Without
    // alerts the status stays "resolved".
    data.Status = status == "firing" ? status : data.Status;
    // Computed ahead of the braces below, which are evaluated from left to right and would have
    // moved the labels away by then.
    std::string fingerprint = String(alert.Fingerprint());
    data.Alerts.push_back({std::string(status), KV(std::move(alert.Labels)), KV(std::move(alert.Annotations)),
                           alert.StartsAt, alert.EndsAt, std::move(alert.GeneratorURL), std::move(fingerprint)});
  }
  return data;
}

}  // namespace lumeris::alertmanager::templates

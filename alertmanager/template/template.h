#pragma once

#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "alertmanager/types/alert.h"
#include "base/records/records.h"
#include "base/tmpl/template.h"
#include "base/url/url.h"

/// The texts of notifications, and the data that they are rendered with.
namespace lumeris::alertmanager::templates {

struct Pair {
  std::string Name;
  std::string Value;
};
RECORD(Pair);

struct Pairs : std::vector<Pair> {
  using vector::vector;

  std::vector<std::string> Names() const;
  std::vector<std::string> Values() const;

  static tmpl::FuncMap TemplateMethods();
};
RECORD(Pairs);

/// Labels or annotations.
struct KV : std::map<std::string, std::string> {
  using map::map;
  explicit KV(types::LabelSet labels) { merge(labels); }

  /// "alertname" first, then the others by their names.
  Pairs SortedPairs() const;
  /// The names and the values of `SortedPairs`.
  std::vector<std::string> Names() const { return SortedPairs().Names(); }
  std::vector<std::string> Values() const { return SortedPairs().Values(); }
  KV Remove(const std::vector<std::string>& names) const;

  static tmpl::FuncMap TemplateMethods();
};
RECORD(KV);

struct Alert {
  std::string Status;  ///< "firing" or "resolved".
  KV Labels;
  KV Annotations;
  Time StartsAt;
  Time EndsAt;  ///< The zero time while it fires.
  std::string GeneratorURL;
  std::string Fingerprint;
};
RECORD(Alert);

struct Alerts : std::vector<Alert> {
  using vector::vector;

  Alerts Firing() const;
  Alerts Resolved() const;

  static tmpl::FuncMap TemplateMethods();
};
RECORD(Alerts);

/// One notification.
struct Data {
  std::string Receiver;  ///< As a pattern that matches the receiver's name.
  std::string Status;    ///< "firing" as long as any of the alerts is.
  templates::Alerts Alerts;
  KV GroupLabels;
  KV CommonLabels;
  KV CommonAnnotations;
  std::string ExternalURL;
};
RECORD(Data);

/// The functions that templates may call beside those of the language.
const tmpl::FuncMap& DefaultFuncs();

/// The default templates, and those of an organisation in their place. Any number of threads may use it. Copies are
/// cheap, as all share the default templates.
class Template {
 public:
  /// Parses the files that the patterns name or match. A pattern that matches nothing is no error.
  static Result<Template> FromGlobs(std::span<const std::string> patterns);

  /// Adds a file's text under the file's name, and the definitions in it, which replace earlier ones. Nobody else may
  /// use the object yet, and nobody at all after a failure.
  Result<> Parse(std::string_view name, std::string_view text);

  /// Where the console is found. Set it before anybody else uses the object.
  url::URL ExternalURL;

  /// Renders a text, which may call all templates and define more for itself. Appends to `out`, which after a failure
  /// holds what was written before it: nothing if the text didn't parse. The end of the context ends it.
  Result<> ExecuteTextString(const Context& ctx, std::string_view text, const tmpl::Value& data,
                             std::string& out) const;
  /// The same for HTML, in which every value is escaped for its place.
  Result<> ExecuteHTMLString(const Context& ctx, std::string_view text, const tmpl::Value& data,
                             std::string& out) const;

  /// Alerts that end after `now` are still firing.
  templates::Data Data(std::string_view receiver, const types::LabelSet& groupLabels, const types::AlertSlice& alerts,
                       const Time& now) const;

 private:
  Template();

  static const Template& Defaults();

  tmpl::Set textSet;
  tmpl::Set htmlSet;
};

}  // namespace lumeris::alertmanager::templates

#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "alertmanager/labels/matcher.h"
#include "alertmanager/textform/text_form.h"
#include "base/records/records.h"
#include "base/time/duration.h"
#include "base/url/url.h"

/// What configuration documents hold beside plain texts and numbers. No secret is ever written or quoted in an error.
namespace lumeris::alertmanager::config {

using textform::TextForm;

/// A password, key or token. It is read literally and written as "<secret>".
struct Secret : TextForm<Secret> {
  std::string Value;

  bool IsZero() const { return Value.empty(); }
  Result<> FromText(std::string_view text);
  std::string ToText() const;
  Result<> WriteYAML(yaml::Writer& writer) const;
};
RECORD(Secret);

/// An absolute web address.
struct URL : url::URL, TextForm<URL> {
  Result<> FromText(std::string_view text);
  std::string ToText() const { return String(); }
};
RECORD(URL);

Result<URL> ParseURL(std::string_view text);

/// A web address that is a secret itself. Read from "<secret>", as written documents have it, it is without parts.
struct SecretURL : url::URL, TextForm<SecretURL> {
  Result<> FromText(std::string_view text);
  std::string ToText() const;
};
RECORD(SecretURL);

/// "host:port", or nothing.
struct HostPort : TextForm<HostPort> {
  std::string Host;  ///< An IPv6 address has no brackets.
  std::string Port;

  bool IsZero() const { return Host.empty() && Port.empty(); }
  std::string String() const;
  Result<> FromText(std::string_view text);
  std::string ToText() const { return String(); }
};
RECORD(HostPort);

/// A pattern that has been found to compile, and must match a whole text.
struct Regexp : TextForm<Regexp> {
  std::string Pattern;  ///< As it was written.

  /// "^(?:a|b)$" for "a|b".
  std::string Anchored() const;
  Result<> FromText(std::string_view text);
  std::optional<std::string> ToText() const;
};
RECORD(Regexp);

/// Patterns by the names of their labels.
struct MatchRegexps : std::map<std::string, Regexp> {
  using map::map;

  Result<> ReadYAML(const yaml::Node& node);
};
RECORD(MatchRegexps);

/// Label matchers, written as a list of texts. A text that is read may hold several; the list gets sorted.
struct Matchers : labels::Matchers {
  using labels::Matchers::Matchers;
  Matchers(labels::Matchers matchers) : labels::Matchers(std::move(matchers)) {}

  Result<> ReadYAML(const yaml::Node& node);
  Result<> ReadJSON(json::Reader& reader);
  Result<> WriteYAML(yaml::Writer& writer) const;
  Result<> WriteJSON(json::Writer& writer) const;
};
RECORD(Matchers);

/// In the metrics notation: "1h30m".
struct MetricsDuration : Duration, TextForm<MetricsDuration> {
  using Duration::Duration;
  constexpr MetricsDuration(Duration duration = {}) : Duration(duration) {}

  bool IsZero() const { return *this == Duration::zero(); }
  Result<> FromText(std::string_view text);
  std::string ToText() const;
};
RECORD(MetricsDuration);

/// In the plain notation: "1h30m0s".
struct PlainDuration : Duration, TextForm<PlainDuration> {
  using Duration::Duration;
  constexpr PlainDuration(Duration duration = {}) : Duration(duration) {}

  bool IsZero() const { return *this == Duration::zero(); }
  Result<> FromText(std::string_view text);
  std::string ToText() const { return FormatDuration(*this); }
};
RECORD(PlainDuration);

/// Letters, digits and "_", with no digit in front.
bool IsLabelName(std::string_view text);

}  // namespace lumeris::alertmanager::config

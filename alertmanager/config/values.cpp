#include "alertmanager/config/values.h"

#include <algorithm>
#include <vector>

#include "base/json/json.h"
#include "base/net/address.h"
#include "base/regex/regex.h"
#include "base/text/strings.h"
#include "base/time/duration_text.h"
#include "base/yaml/yaml.h"

namespace lumeris::alertmanager::config {

DESCRIBE_OPAQUE(Secret);
DESCRIBE_OPAQUE(URL);
DESCRIBE_OPAQUE(SecretURL);
DESCRIBE_OPAQUE(HostPort);
DESCRIBE_OPAQUE(Regexp);
DESCRIBE_AS(MatchRegexps, std::map<std::string, Regexp>);
DESCRIBE_AS(Matchers, std::vector<labels::Matcher>);
DESCRIBE_OPAQUE(MetricsDuration);
DESCRIBE_OPAQUE(PlainDuration);

namespace {

constexpr std::string_view HiddenSecret = "<secret>";

/// Why a URL could not be read, without the parts of it that the parser quotes: any of them may be a secret.
std::string ReasonAlone(const Error& error) {
  const std::string_view reason = error.Causes().front().Text();
  const size_t quote = reason.find(" \"");
  return quote == std::string_view::npos ? std::string(reason)
                                         : text::Concat(reason.substr(0, quote), reason.substr(reason.rfind('"') + 1));
}

Result<labels::Matchers> ParseAll(const std::vector<std::string>& texts) {
  labels::Matchers all;
  for (const std::string& text : texts) {
    const labels::Matchers matchers = TRY(labels::ParseMatchers(text));
    all.insert(all.end(), matchers.begin(), matchers.end());
  }
  std::ranges::sort(all);
  return all;
}

std::vector<std::string> Texts(const labels::Matchers& matchers) {
  std::vector<std::string> texts;
  for (const labels::Matcher& matcher : matchers) {
    texts.push_back(matcher.String());
  }
  return texts;
}

}  // namespace

Result<> Secret::FromText(std::string_view text) {
  Value = text;
  return {};
}

std::string Secret::ToText() const {
  return std::string(HiddenSecret);
}

Result<> Secret::WriteYAML(yaml::Writer& writer) const {
  return IsZero() ? textform::WriteText(writer, std::optional<std::string>()) : TextForm::WriteYAML(writer);
}

Result<URL> ParseURL(std::string_view text) {
  URL url;
  url.url::URL::operator=(TRY_OR(url::Parse(text), errors::New(ReasonAlone(error))));
  if (url.Scheme != "http" && url.Scheme != "https") {
    return errors::Format("unsupported scheme %q for URL", url.Scheme);
  }
  if (url.Host.empty()) {
    return errors::New("missing host for URL");
  }
  return url;
}

Result<> URL::FromText(std::string_view text) {
  *this = TRY(ParseURL(text));
  return {};
}

Result<> SecretURL::FromText(std::string_view text) {
  url::URL::operator=(text == HiddenSecret ? url::URL() : TRY(ParseURL(text)));
  return {};
}

std::string SecretURL::ToText() const {
  return std::string(HiddenSecret);
}

std::string HostPort::String() const {
  return IsZero() ? "" : text::Concat(Host, ":", Port);
}

Result<> HostPort::FromText(std::string_view text) {
  const net::HostPort address = text.empty() ? net::HostPort() : TRY(net::SplitHostPort(text));
  if (!text.empty() && address.Port.empty()) {
    return errors::Format("address %q: port cannot be empty", text);
  }
  Host = address.Host;
  Port = address.Port;
  return {};
}

std::string Regexp::Anchored() const {
  return text::Concat("^(?:", Pattern, ")$");
}

Result<> Regexp::FromText(std::string_view text) {
  Regexp read;
  read.Pattern = text;
  TRY(regex::Regex::Compile(read.Anchored()));
  *this = read;
  return {};
}

std::optional<std::string> Regexp::ToText() const {
  return Pattern.empty() ? std::nullopt : std::optional(Pattern);
}

Result<> MatchRegexps::ReadYAML(const yaml::Node& node) {
  TRY(yaml::ReadWithoutHook(node, *this));
  for (const auto& [name, pattern] : node.Entries()) {
    if (!IsLabelName(name.Text())) {
      return errors::Format("invalid label name %q", name.Text());
    }
    if (pattern.IsNull()) {
      return errors::Format("invalid regexp value for %q", name.Text());
    }
  }
  return {};
}

Result<> Matchers::ReadYAML(const yaml::Node& node) {
  std::vector<std::string> texts;
  TRY(yaml::Read(node, texts));
  *this = TRY(ParseAll(texts));
  return {};
}

Result<> Matchers::ReadJSON(json::Reader& reader) {
  std::vector<std::string> texts;
  TRY(json::Read(reader, texts));
  *this = TRY(ParseAll(texts));
  return {};
}

Result<> Matchers::WriteYAML(yaml::Writer& writer) const {
  return yaml::Write(writer, Texts(*this));
}

Result<> Matchers::WriteJSON(json::Writer& writer) const {
  return json::Write(writer, Texts(*this));
}

Result<> MetricsDuration::FromText(std::string_view text) {
  *this = TRY(ParseMetricsDuration(text));
  return {};
}

std::string MetricsDuration::ToText() const {
  return FormatMetricsDuration(*this);
}

Result<> PlainDuration::FromText(std::string_view text) {
  *this = TRY(ParsePlainDuration(text));
  return {};
}

bool IsLabelName(std::string_view text) {
  const auto isNameByte = [](char byte) { return text::IsAsciiAlphanumeric(byte) || byte == '_'; };
  return !text.empty() && !text::IsAsciiDigit(text.front()) && std::ranges::all_of(text, isNameByte);
}

}  // namespace lumeris::alertmanager::config

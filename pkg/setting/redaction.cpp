#include "pkg/setting/redaction.h"

#include <algorithm>
#include <initializer_list>

#include "base/net/shown_address.h"
#include "base/regex/regex.h"
#include "base/text/strings.h"
#include "base/text/unicode.h"
#include "pkg/util/strings.h"

namespace lumeris::setting {
namespace {

constexpr std::string_view Hidden = "*********";
constexpr std::string_view SchemeMark = "://";
constexpr size_t Nowhere = std::string_view::npos;

bool ContainsAny(std::string_view text, std::initializer_list<std::string_view> words) {
  return std::any_of(words.begin(), words.end(), [text](std::string_view word) { return text.contains(word); });
}

/// Connection strings have many ways to quote, so nothing tells where the password ends.
std::string WithoutPasswordParameter(std::string_view value) {
  static const regex::Regex Parameter = regex::Regex::MustCompile(R"((?i)password\s*=)");
  const std::optional<regex::Match> found = Parameter.Find(value);
  return found ? text::Concat(value.substr(0, found->Begin()), "password=", Hidden) : std::string(value);
}

/// For a text that is no URL: hides everything that could be the password in front of an "@".
std::string WithoutUserPassword(std::string_view value) {
  const size_t at = value.rfind('@');
  const size_t scheme = value.substr(0, at).find(SchemeMark);
  const size_t colon = value.find(':', scheme == Nowhere ? 0 : scheme + SchemeMark.size());
  if (at == Nowhere || colon > at) {
    return std::string(value);
  }
  return text::Concat(value.substr(0, colon + 1), "xxxxx", value.substr(at));
}

}  // namespace

std::string RedactedValue(std::string_view key, std::string_view value) {
  const std::string name = text::ToUpper(key);
  if (ContainsAny(name, {"PASSWORD", "SECRET", "PROVIDER_CONFIG", "PRIVATE_KEY", "CERTIFICATE", "ACCOUNT_KEY",
                         "ENCRYPTION_KEY", "VAULT_TOKEN", "RENDERER_TOKEN"})) {
    return std::string(Hidden);
  }
  // A section such as [plugin.rain], whose keys are the plug-in's own.
  if (ContainsAny(name, {"PLUGIN.", "PLUGIN_"}) && ContainsAny(name, {"TOKEN", "API_KEY", "APIKEY"})) {
    return std::string(Hidden);
  }
  // The values of these keys go to every browser anyway.
  if (ContainsAny(name, {"RUDDERSTACK", "APPLICATION_INSIGHTS", "SENTRY"})) {
    return std::string(value);
  }
  const std::string shown = WithoutPasswordParameter(value);
  // Only user information is left to hide. Other values would just come back escaped or spaced differently.
  if (!shown.contains('@')) {
    return shown;
  }
  Result<std::string> redacted = RedactedURL(shown);
  // A password with "/", "?" or "#" in it can also parse, as a port or a host and what follows one. Its "@" is then
  // left without a mark in front of it.
  if (!redacted || text::Count(*redacted, "@") != text::Count(*redacted, ":xxxxx@")) {
    return WithoutUserPassword(shown);
  }
  return *redacted;
}

Result<std::string> RedactedURL(std::string_view value) {
  constexpr std::string_view AssumedScheme = "http://";
  std::vector<std::string> words = util::SplitString(value);
  for (std::string& word : words) {
    const std::string_view added = word.contains(SchemeMark) ? "" : AssumedScheme;
    const url::URL parsed = TRY(url::Parse(text::Concat(added, word)));
    word = text::TrimPrefix(parsed.Redacted(), added);
  }
  return text::Join(words, value.contains(',') ? "," : " ");
}

Result<url::URL> ParseURL(std::string_view value) {
  const bool mayHoldSecret = RedactedValue("url", value) != value || net::ShownAddress(value) != value;
  return TRY_OR(url::Parse(value), mayHoldSecret ? errors::New("invalid URL") : error);
}

}  // namespace lumeris::setting

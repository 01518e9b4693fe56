/*
 * Takes media type fields apart with small readers that each cut what they accept off the front of
 * a shared view. ParseMediaType checks the type first, then reads parameters until the view is
 * empty, and at last lets decoded extended parameters replace the plain ones. A syntax error
 * anywhere fails the whole field, whereas an extended value that can't be decoded is merely left
 * as it is.
 */
#include "base/http/content/content_type.h"

#include <algorithm>
#include <optional>

#include "base/http/header.h"
#include "base/text/strings.h"
#include "base/url/escape.h"

namespace lumeris::http {
namespace {

struct Parameter {
  std::string name;
  std::string value;
};

// An empty result means that no token starts here; the view is then unchanged.
std::string_view TakeToken(std::string_view& rest) {
  const std::string_view token(rest.begin(), std::find_if_not(rest.begin(), rest.end(), IsTokenByte));
  rest.remove_prefix(token.size());
  return token;
}

/// Takes a separator with the spaces around it.
bool TakeSeparator(std::string_view& rest, std::string_view separator) {
  rest = TrimBlanks(rest);
  const bool found = text::ConsumePrefix(rest, separator);
  rest = TrimBlanks(rest);
  return found;
}

// Reads a token or a quoted string. An unquoted value can't be empty, but "" in quotes can. A line
// break or a missing closing quote makes it fail.
std::optional<std::string> TakeValue(std::string_view& rest) {
  if (!text::ConsumePrefix(rest, "\"")) {
    const std::string_view token = TakeToken(rest);
    return token.empty() ? std::nullopt : std::optional<std::string>(token);
  }
  std::string value;
  for (size_t i = 0; i < rest.size() && rest[i] != '\r' && rest[i] != '\n'; ++i) {
    if (rest[i] == '"') {
      rest.remove_prefix(i + 1);
      return value;
    }
    // Some browsers send Windows paths unescaped, so a backslash before a letter stays.
    if (rest[i] == '\\' && i + 1 < rest.size() && text::IsAscii(rest[i + 1]) && !IsTokenByte(rest[i + 1])) {
      // Skips the backslash so that the next byte is added as it is: a\"b becomes a"b, while the
      // backslash in C:\dir stays because "d" is a token byte.
      ++i;
    }
    value += rest[i];
  }
  return std::nullopt;
}

std::optional<Parameter> TakeParameter(std::string_view& rest) {
  const std::string_view name = TakeToken(rest);
  if (name.empty() || !TakeSeparator(rest, "=")) {
    return std::nullopt;
  }
  auto value = TakeValue(rest);
  // After a value there must be a semicolon or the end, so "a=b c=d" fails and "a=b;" passes.
  // TakeSeparator also trims the view, so it has to run before the check for emptiness.
  if (!value || (!TakeSeparator(rest, ";") && !rest.empty())) {
    return std::nullopt;
  }
  return Parameter{text::AsciiLower(name), std::move(*value)};
}

Result<> CheckType(std::string_view type) {
  if (TakeToken(type).empty()) {
    return errors::New("mime: no media type");
  }
  // A single token is enough, as "form-data" in a "Content-Disposition" field has no slash.
  if (type.empty()) {
    return {};
  }
  if (!text::ConsumePrefix(type, "/")) {
    return errors::New("mime: expected slash after first token");
  }
  if (TakeToken(type).empty()) {
    return errors::New("mime: expected token after slash");
  }
  if (!type.empty()) {
    return errors::New("mime: unexpected content after media subtype");
  }
  return {};
}

/// Reads charset'language'escaped-text, for the character sets that need no conversion.
std::optional<std::string> DecodeExtended(std::string_view value) {
  // "UTF-8''%C3%A4" gives the charset, an empty language and the escaped text. The limit of three
  // keeps later apostrophes in the text.
  const auto pieces = text::SplitN(value, "'", 3);
  if (pieces.size() < 3 || !(text::AsciiEqualFold(pieces[0], "utf-8") || text::AsciiEqualFold(pieces[0], "us-ascii"))) {
    return std::nullopt;
  }
  auto decoded = url::PathUnescape(pieces[2]);
  return decoded ? std::optional(std::move(*decoded)) : std::nullopt;
}

// Adding to a std::map while walking it is allowed, as its iterators stay valid. The starred entry
// remains beside the decoded one.
void PreferExtendedParameters(MediaType& mediaType) {
  for (const auto& [name, value] : mediaType.Params) {
    if (auto decoded = name.ends_with('*') ? DecodeExtended(value) : std::nullopt) {
      // The shorter name sorts before this one, so the loop does not meet it again.
      mediaType.Params[name.substr(0, name.size() - 1)] = std::move(*decoded);
    }
  }
}

}  // namespace

// The view points into Params, so it must not outlive the MediaType or a change to that entry.
std::string_view MediaType::Param(std::string_view name) const {
  const auto found = Params.find(name);
  return found == Params.end() ? std::string_view() : found->second;
}

Result<MediaType> ParseMediaType(std::string_view text) {
  const text::Halves halves = text::Cut(text, ";");
  MediaType mediaType;
  mediaType.Type = text::AsciiLower(TrimBlanks(halves.Before));
  TRY(CheckType(mediaType.Type));

  for (std::string_view rest = TrimBlanks(halves.After); !rest.empty();) {
    auto parameter = TakeParameter(rest);
    if (!parameter) {
      return errors::New("mime: invalid media parameter");
    }
    // Names are already in lower case, so "A=1; a=2" is a duplicate. "filename" and "filename*"
    // are different names here and may appear together.
    if (!mediaType.Params.emplace(std::move(parameter->name), std::move(parameter->value)).second) {
      return errors::New("mime: duplicate parameter name");
    }
  }
  PreferExtendedParameters(mediaType);
  return mediaType;
}

}  // namespace lumeris::http

#include "base/tmpl/escape.h"

#include <algorithm>

#include "base/text/format.h"
#include "base/text/html.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"
#include "base/tmpl/print.h"

namespace lumeris::tmpl {
namespace {

using Place = HtmlScanner::Place;
using Content = HtmlScanner::Content;

constexpr char Refused[] = "unsafe";

/// A value and its text, not escaped yet.
struct Printed {
  const Value& Original;
  std::string Text;

  template <class Language>
  bool IsTrusted() const {
    return Original.As<Language>() != nullptr;
  }

  /// The characters that it stands for, where HTML has references but no elements.
  std::string Characters() const {
    if (!IsTrusted<Html>()) {
      return Text;
    }
    // The ampersand comes last, so that nothing is undone twice.
    std::string characters = Text;
    for (const std::string_view special : {"<", ">", "\"", "'", "&"}) {
      characters = text::ReplaceAll(characters, text::EscapeHtml(special), special);
    }
    return characters;
  }
};

/// JSON in code. Elsewhere the printed text, and none for an absent value.
Result<std::string> TextAt(const HtmlScanner& page, const Value& value, Budget& budget) {
  if (IsWrittenAsJSON(page, value)) {
    const std::string literal = TRY(PrintJSON(value, budget));
    // A number or a word must not run into its neighbours.
    return literal.find_first_of("\"[{") == 0 ? literal : text::Concat(" ", literal, " ");
  }
  std::string printed;
  if (!value.IsAbsent()) {
    TRY(AppendPrinted(printed, value, budget));
  }
  return printed;
}

bool IsOneOf(char byte, std::string_view punctuation) {
  return text::IsAsciiAlphanumeric(byte) || punctuation.contains(byte);
}

bool ConsistsOf(std::string_view text, std::string_view punctuation) {
  return std::ranges::all_of(text, [punctuation](char byte) { return IsOneOf(byte, punctuation); });
}

/// Writes each byte that is not kept as its number in the format.
template <class Predicate>
std::string EscapeBytes(std::string_view plain, std::string_view format, Predicate isKept) {
  std::string escaped;
  for (char byte : plain) {
    if (isKept(byte)) {
      escaped += byte;
    } else {
      escaped += text::Format(format, static_cast<int>(static_cast<unsigned char>(byte)));
    }
  }
  return escaped;
}

/// The scheme is checked as a whole, so a value may not complete one that began before it.
bool HasSafeScheme(std::string_view url, UrlScanner::Place place) {
  size_t end = url.find_first_of(":/?#");
  if (place > UrlScanner::Place::Scheme || end == std::string_view::npos || url[end] != ':') {
    return true;
  }
  std::string scheme = text::AsciiLower(url.substr(0, end));
  return place == UrlScanner::Place::Start && (scheme == "http" || scheme == "https" || scheme == "mailto");
}

std::string ForUrl(const UrlScanner& url, const Printed& value) {
  const std::string printed = value.Characters();
  bool trusted = value.IsTrusted<Url>();
  // After "javascript:" the browser undoes a URL's escapes, so those of a trusted one protect nothing either.
  if (url.Current() == UrlScanner::Place::Code || (!trusted && !HasSafeScheme(printed, url.Current()))) {
    return text::Concat("#", Refused);
  }
  bool isComponent = !trusted && url.Current() == UrlScanner::Place::Query;
  std::string_view kept = isComponent ? "-._~" : "-._~!#$%&*+,/:;=?@[]";
  return EscapeBytes(printed, "%%%02X", [kept](char byte) { return IsOneOf(byte, kept); });
}

std::string ForPattern(std::string_view plain) {
  // Two slashes would begin a comment.
  if (plain.empty()) {
    return "(?:)";
  }
  std::string escaped;
  for (char32_t rune : text::Runes(plain)) {
    bool kept = rune < 0x80 ? IsOneOf(static_cast<char>(rune), " _") : rune != 0x2028 && rune != 0x2029;
    escaped += kept ? text::EncodeRune(rune) : text::Format("\\u%04X", static_cast<int>(rune));
  }
  return escaped;
}

Result<std::string> ForScript(const ScriptScanner& script, const Printed& value) {
  switch (script.Current()) {
    case ScriptScanner::Place::Code:
      return value.Text;
    case ScriptScanner::Place::String:
      return value.IsTrusted<ScriptString>() ? value.Text : EscapeScriptString(value.Text);
    case ScriptScanner::Place::Pattern:
      return ForPattern(value.Text);
    case ScriptScanner::Place::Comment:
      return std::string();
    default:
      return errors::Format("a value cannot follow a backslash in a script");
  }
}

Result<std::string> ForStyle(const StyleScanner& style, const Printed& value) {
  const std::string& printed = value.Text;
  switch (style.Current()) {
    case StyleScanner::Place::Code: {
      bool harmless =
          ConsistsOf(printed, " #%+,-._!") && text::AsciiFindFold(printed, "expression") == std::string::npos;
      return harmless || value.IsTrusted<Style>() ? printed : Refused;
    }
    case StyleScanner::Place::String:
      return EscapeBytes(printed, "\\%06x", [](char byte) { return !text::IsAscii(byte) || IsOneOf(byte, " ,-._"); });
    case StyleScanner::Place::Url:
      return ForUrl(style.Url(), value);
    case StyleScanner::Place::Comment:
      return std::string();
    default:
      return errors::Format("a value cannot follow a backslash in a style");
  }
}

/// The value in the language of the element or attribute, before any escaping for HTML.
Result<std::string> ForContent(const HtmlScanner& page, const Printed& value) {
  switch (page.CurrentContent()) {
    case Content::Url:
      return ForUrl(page.Url(), value);
    case Content::Script:
      return ForScript(page.Script(), value);
    case Content::Style:
      return ForStyle(page.Style(), value);
    case Content::Document:
      return value.IsTrusted<Html>() ? value.Text : text::EscapeHtml(value.Text);
    default:
      return value.Characters();
  }
}

/// Keeps escaped text from going on with the tag or the character reference that "<" or "&" may begin before it.
std::string Detached(std::string escaped) {
  if (escaped.empty() || !IsOneOf(escaped[0], "/!?#;")) {
    return escaped;
  }
  return text::Format("&#%d;%s", static_cast<int>(escaped[0]), escaped.substr(1));
}

Result<std::string> ForAttributeValue(const HtmlScanner& page, const Printed& value) {
  const std::string content = TRY(ForContent(page, value));
  const auto needsNoQuotes = [](char byte) { return !text::IsAscii(byte) || IsOneOf(byte, "!#$%()*+,-./:;?@_~"); };
  std::string escaped =
      page.InQuotedAttribute() ? text::EscapeHtml(content) : EscapeBytes(content, "&#%d;", needsNoQuotes);
  return page.InReference() ? Detached(std::move(escaped)) : escaped;
}

/// Only whole, plain names: a value must not make an event handler or a link of an attribute.
std::string ForAttributeName(Place place, std::string name) {
  bool harmless = place != Place::AttributeName && ConsistsOf(name, "-") &&
                  HtmlScanner::ContentOfAttribute(text::AsciiLower(name)) == Content::Plain;
  return harmless || name.empty() ? name : Refused;
}

}  // namespace

DESCRIBE_AS(ScriptString, std::string);

bool IsWrittenAsJSON(const HtmlScanner& page, const Value& value) {
  return page.CurrentContent() == Content::Script && page.Script().Current() == ScriptScanner::Place::Code &&
         value.As<Script>() == nullptr;
}

Result<std::string> EscapeForPlace(const HtmlScanner& page, const Value& original, Budget& budget) {
  std::string printed = TRY(TextAt(page, original, budget));
  TRY(ChargeEscaping(budget, printed));
  const Printed value{original, std::move(printed)};
  switch (page.Current()) {
    case Place::Text:
      return value.IsTrusted<Html>() ? value.Text : text::EscapeHtml(value.Text);
    case Place::RawText:
      if (page.CurrentContent() == Content::Plain) {
        return text::EscapeHtml(value.Characters());
      }
      return ForContent(page, value);
    case Place::Comment:
      return std::string();
    case Place::TagOpen:
      return Detached(text::EscapeHtml(value.Characters()));
    case Place::TagName:
      return text::IsAsciiDigits(value.Text) ? value.Text : Refused;
    case Place::BeforeAttributeValue:
    case Place::AttributeValue:
      return ForAttributeValue(page, value);
    default:
      return ForAttributeName(page.Current(), value.Text);
  }
}

Result<> ChargeEscaping(Budget& budget, std::string_view text) {
  return budget.Charge(text.size() - static_cast<size_t>(std::ranges::count_if(text, text::IsAsciiAlphanumeric)));
}

std::string EscapeScriptString(std::string_view plain) {
  constexpr std::string_view Special = "\"'`<>&=${}/\\";
  std::string escaped;
  for (char32_t rune : text::Runes(plain)) {
    bool special =
        rune < ' ' || rune == 0x2028 || rune == 0x2029 || (rune < 0x80 && Special.contains(static_cast<char>(rune)));
    if (!special) {
      text::AppendRune(escaped, rune);
    } else if (rune == '\\' || rune == '/') {
      escaped += {'\\', static_cast<char>(rune)};
    } else {
      escaped += text::Format("\\u%04X", static_cast<int>(rune));
    }
  }
  return escaped;
}

}  // namespace lumeris::tmpl

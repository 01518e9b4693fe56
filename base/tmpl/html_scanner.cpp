/*
 * Runs a state machine over the HTML written so far, so that the state after the last byte tells
 * where the next value would land. `Advance` dispatches on `place`; a helper that finds a byte
 * belonging to the next state changes `place` and passes the same byte on. Attribute values and
 * raw text flow through `AdvanceContent` to the URL, script or style scanner that `content`
 * selects, attribute values after their character references are resolved. `BeginContent` is the
 * one place that sets `content` and resets those scanners, so content must be entered and left
 * through it.
 */
#include "base/tmpl/html_scanner.h"

#include <algorithm>
#include <utility>

#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::tmpl {
namespace {

// Counts the "&" but not the ";". A reference that reaches this length without a ";" is passed on
// as plain text, which bounds what is held back.
constexpr size_t LongestReference = 12;
constexpr std::string_view CommentEnd = "-->";

/// The character that "&name" or "&#number" stands for, if it can matter to a script, a style or a
/// URL; otherwise a letter.
char ReferencedCharacter(std::string_view reference) {
  // The names have no ";" because `AdvanceAttributeValue` consumes it without storing it.
  static constexpr std::pair<std::string_view, char> Names[] = {
      {"&quot", '"'}, {"&apos", '\''}, {"&amp", '&'}, {"&lt", '<'}, {"&gt", '>'}};
  for (const auto& [name, character] : Names) {
    if (reference == name) {
      return character;
    }
  }
  if (text::ConsumePrefix(reference, "&#")) {
    // "&#x27" leaves "27" in base 16 and "&#39" leaves "39" in base 10; both give 39, the
    // apostrophe.
    int base = text::ConsumePrefix(reference, "x") || text::ConsumePrefix(reference, "X") ? 16 : 10;
    if (Result<uint64_t> code = text::ParseUint(reference, base); code && *code < 0x80) {
      return static_cast<char>(*code);
    }
  }
  return 'x';
}

}  // namespace

HtmlScanner::Content HtmlScanner::ContentOfAttribute(std::string_view name) {
  static constexpr std::string_view UrlAttributes[] = {
      "action", "archive",  "background", "cite", "classid", "codebase", "data",   "formaction", "href",
      "icon",   "longdesc", "manifest",   "ping", "poster",  "profile",  "usemap", "xmlns"};
  // Without a colon `rfind` gives npos, and adding 1 wraps to 0, so the whole name stays.
  // "xlink:href" becomes "href" and "data-src" becomes "src", while plain "data" lacks the dash
  // and is still found in the list.
  name = text::TrimPrefix(name.substr(name.rfind(':') + 1), "data-");
  if (name.starts_with("on")) {
    return Content::Script;
  }
  if (name == "style") {
    return Content::Style;
  }
  if (name == "srcdoc") {
    return Content::Document;
  }
  bool holdsUrl = std::ranges::find(UrlAttributes, name) != std::end(UrlAttributes) || name.contains("src") ||
                  name.contains("uri") || name.contains("url");
  return holdsUrl ? Content::Url : Content::Plain;
}

void HtmlScanner::Advance(std::string_view output) {
  for (char byte : output) {
    Advance(byte);
  }
}

void HtmlScanner::Advance(char byte) {
  switch (place) {
    case Place::Text:
      if (byte == '<') {
        place = Place::TagOpen;
        closingTag = false;
        element.clear();
      }
      break;
    case Place::RawText:
      AdvanceRawText(byte);
      break;
    case Place::Comment:
      // Dropping the oldest byte first keeps a window of three: with "a--" held, a ">" leaves
      // "-->".
      if (recent.size() == CommentEnd.size()) {
        recent.erase(0, 1);
      }
      recent += byte;
      place = recent == CommentEnd ? Place::Text : place;
      break;
    case Place::TagOpen:
      AdvanceTagOpen(byte);
      break;
    case Place::BeforeAttributeValue:
      if (!text::IsAsciiSpace(byte)) {
        place = Place::AttributeValue;
        quote = byte == '"' || byte == '\'' ? byte : '\0';
        // An opening quote is consumed here, but an unquoted first byte is already part of the
        // value, or is the ">" that ends the tag.
        if (quote == 0) {
          AdvanceAttributeValue(byte);
        }
      }
      break;
    case Place::AttributeValue:
      AdvanceAttributeValue(byte);
      break;
    default:
      AdvanceInTag(byte);
  }
}

void HtmlScanner::AdvanceRawText(char byte) {
  // Only the whole name ends the element: "</scripts" is still script.
  if (endTagBytes == endTag.size() && (text::IsAsciiSpace(byte) || byte == '/' || byte == '>')) {
    // The bytes of "</script" went to the content scanner before they proved to be an end tag; the
    // reset discards their effect. `element` still holds the name, so without `closingTag` the ">"
    // would make `EndTag` enter raw text again.
    BeginContent(Place::TagName, Content::Plain);
    closingTag = true;
    AdvanceInTag(byte);
    return;
  }
  AdvanceContent(byte);
  // "<" occurs only at the start of `endTag`, so a mismatch restarts at 1 for "<" and at 0
  // otherwise. In "<</script" the second "<" therefore begins the match.
  const bool goesOn = endTagBytes < endTag.size() && text::AsciiLower(byte) == endTag[endTagBytes];
  endTagBytes = goesOn ? endTagBytes + 1 : static_cast<size_t>(byte == '<');
}

void HtmlScanner::AdvanceDocument(std::string_view json) {
  // `front` and `back` need at least one byte, so `json` must not be empty. "[1,2]" reaches the
  // scanner as "[]".
  Advance(json.front());
  Advance(json.back());
}

void HtmlScanner::AdvanceTagOpen(char byte) {
  if (byte == '/' && !closingTag) {
    closingTag = true;
  } else if (text::IsAsciiLetter(byte) || byte == '!') {
    place = Place::TagName;
    AdvanceInTag(byte);
  } else {
    place = Place::Text;
    // The byte is read again as text, so in "<<b" the second "<" still opens a tag.
    Advance(byte);
  }
}

void HtmlScanner::AdvanceInTag(char byte) {
  // Taken before `place` changes: a "=" starts a value only after an attribute name, otherwise it
  // becomes part of a name.
  bool afterName = place == Place::AttributeName || place == Place::AfterAttributeName;
  if (byte == '>') {
    EndTag();
  } else if (text::IsAsciiSpace(byte)) {
    place = afterName ? Place::AfterAttributeName : Place::InTag;
  } else if (byte == '/') {
    place = Place::InTag;
  } else if (place == Place::TagName) {
    element += text::AsciiLower(byte);
    if (element == "!--") {
      BeginContent(Place::Comment, Content::Plain);
      recent = "--";  // "<!-->" is a whole comment
    }
  } else if (byte == '=' && afterName) {
    BeginContent(Place::BeforeAttributeValue, ContentOfAttribute(attribute));
  } else {
    // Arriving from another state starts a new name; staying in `AttributeName` extends the
    // present one.
    if (std::exchange(place, Place::AttributeName) != Place::AttributeName) {
      attribute.clear();
    }
    attribute += text::AsciiLower(byte);
  }
}

void HtmlScanner::EndTag() {
  place = Place::Text;
  if (closingTag) {
    return;
  }
  // Leaves out the ">", since a space or a "/" may also follow the name.
  endTag = "</" + element;
  if (element == "script") {
    BeginContent(Place::RawText, Content::Script);
  } else if (element == "style") {
    BeginContent(Place::RawText, Content::Style);
  } else if (element == "textarea" || element == "title") {
    BeginContent(Place::RawText, Content::Plain);
  }
}

void HtmlScanner::BeginContent(Place next, Content language) {
  place = next;
  content = language;
  recent.clear();
  endTagBytes = 0;
  reference.clear();
  url = {};
  script = {};
  style = {};
}

void HtmlScanner::AdvanceAttributeValue(char byte) {
  // Inside quotes a ">" is ordinary content. Without quotes the ending byte belongs to the tag and
  // is passed on below.
  if (quote != 0 ? byte == quote : text::IsAsciiSpace(byte) || byte == '>') {
    BeginContent(Place::InTag, Content::Plain);
    if (quote == 0) {
      AdvanceInTag(byte);
    }
    return;
  }
  if (!reference.empty() && byte == ';') {
    // The character goes straight to the content, so "&amp;lt;" yields "&lt;" and is not resolved
    // a second time.
    AdvanceContent(ReferencedCharacter(std::exchange(reference, {})));
  } else if (!reference.empty() && reference.size() < LongestReference &&
             (text::IsAsciiAlphanumeric(byte) || byte == '#')) {
    reference += byte;
  } else {
    // Held bytes must go first to keep the order: in "a&b=c" the "&b" is released when "="
    // arrives.
    SettleReference();
    if (byte == '&') {
      reference = "&";
    } else {
      AdvanceContent(byte);
    }
  }
}

/// What looked like the start of a reference is plain text after all.
void HtmlScanner::SettleReference() {
  for (char byte : std::exchange(reference, {})) {
    AdvanceContent(byte);
  }
}

void HtmlScanner::AdvanceContent(char byte) {
  if (content == Content::Url) {
    url.Advance(byte);
  } else if (content == Content::Script) {
    script.Advance(byte);
  } else if (content == Content::Style) {
    style.Advance(byte);
  }
}

}  // namespace lumeris::tmpl

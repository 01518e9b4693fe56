#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/tmpl/code_scanners.h"

namespace lumeris::tmpl {

/// Reads a page as it is written, the way a browser will, and knows what a value would become at
/// the present place. Following the output rather than the templates' text makes every branch, loop
/// and call come out right without analysing them.
class HtmlScanner {
 public:
  enum class Place : uint8_t {
    Text,
    RawText,  ///< in script, style, textarea and title
    Comment,
    TagOpen,  ///< after "<" or "</"
    TagName,
    InTag,
    AttributeName,
    AfterAttributeName,
    BeforeAttributeValue,
    AttributeValue,
  };

  /// The language of an element's or an attribute's content.
  enum class Content : uint8_t { Plain, Url, Script, Style, Document };

  void Advance(std::string_view output);

  /// Like `Advance`, for a JSON string, list or object in the code of a script element. Only its ends matter: all that
  /// it opens it closes, and its "<" are escaped.
  void AdvanceDocument(std::string_view json);

  Place Current() const { return place; }
  Content CurrentContent() const { return content; }
  bool InQuotedAttribute() const { return place == Place::AttributeValue && quote != 0; }
  bool InReference() const { return !reference.empty(); }
  const UrlScanner& Url() const { return url; }
  const ScriptScanner& Script() const { return script; }
  const StyleScanner& Style() const { return style; }

  /// What an attribute of this name, in lower case, holds.
  static Content ContentOfAttribute(std::string_view name);

 private:
  void Advance(char byte);
  void AdvanceRawText(char byte);
  void AdvanceTagOpen(char byte);
  void AdvanceInTag(char byte);
  void AdvanceAttributeValue(char byte);
  void SettleReference();
  void AdvanceContent(char byte);
  void BeginContent(Place next, Content language);
  void EndTag();

  Place place = Place::Text;
  Content content = Content::Plain;
  bool closingTag = false;
  char quote = 0;
  std::string element;
  std::string attribute;
  std::string reference;  // an unfinished one such as "&quo"
  std::string recent;     // the last bytes of a comment
  std::string endTag;
  size_t endTagBytes = 0;  // how many bytes of `endTag` the raw text ends with
  UrlScanner url;
  ScriptScanner script;
  StyleScanner style;
};

}  // namespace lumeris::tmpl

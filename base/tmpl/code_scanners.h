#pragma once

#include <cstdint>
#include <string>
#include <vector>

/// Follow the languages inside HTML byte by byte, just far enough to know how a value must be
/// escaped at the present place.
namespace lumeris::tmpl {

class UrlScanner {
 public:
  enum class Place : uint8_t {
    Start,
    Scheme,  ///< a colon would still end a scheme
    Path,
    Query,  ///< or the fragment
    Code,   ///< after "javascript:", where the browser undoes escapes and runs the rest
  };

  void Advance(char byte);
  Place Current() const { return place; }

 private:
  Place place = Place::Start;
  std::string scheme;  // as far as it is known, in lower case
};

class ScriptScanner {
 public:
  enum class Place : uint8_t { Code, String, Pattern, Comment, AfterBackslash };

  void Advance(char byte);
  Place Current() const;

 private:
  enum class State : uint8_t {
    Code,
    Slash,  ///< may begin a comment, a pattern or a division
    String,
    Pattern,
    PatternClass,
    LineComment,
    BlockComment,
  };

  void AdvanceCode(char byte);
  void AdvanceSlash(char byte);
  void AdvanceLiteral(char byte);
  bool ExpectsOperand() const;

  State state = State::Code;
  char quote = 0;
  char previous = 0;
  bool escaped = false;
  bool afterOperand = false;
  std::string word;  // the last token, if it is a word
  /// For each open brace, whether it is the "${" of a back-quoted string.
  std::vector<bool> braces;
};

class StyleScanner {
 public:
  enum class Place : uint8_t { Code, String, Url, Comment, AfterBackslash };

  void Advance(char byte);
  Place Current() const;
  const UrlScanner& Url() const { return url; }

 private:
  void AdvanceCode(char byte);

  bool inComment = false;
  bool inUrl = false;
  bool escaped = false;
  char quote = 0;
  std::string recent;  // the last few bytes of code or comment, in lower case
  UrlScanner url;
};

}  // namespace lumeris::tmpl

#pragma once

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"
#include "base/time/duration.h"

/// Ini documents: sections of keys with text values, both in order and with case-sensitive names.
///
/// A document is made to be shared. Every operation locks it for its own duration and so may be called from any
/// thread, and nothing is ever removed, so the `Section` and `Key` views stay valid for as long as the document lives.
/// Looking things up can add to a document, through a const handle too.
namespace lumeris::ini {

/// The section of the keys before the first header.
inline constexpr std::string_view DefaultSection = "DEFAULT";

struct DocumentData;
struct SectionData;
struct KeyData;

/// The text without spaces around it and quotes that enclose it, which variables of containers and lines of other
/// systems bring along. No switch, number or known word has them.
std::string_view BareWord(std::string_view text);

/// A value that is not empty and still tells its reader nothing.
struct Unreadable {
  std::string Section;
  std::string Key;
  std::string Value;
  std::string InForce;  ///< What the reader uses in its place.
};

/// A view of one key.
class Key {
 public:
  const std::string& Name() const;

  /// The value as written.
  std::string Value() const;
  void SetValue(std::string_view value) const;

  /// The value with each `%(name)s` replaced by that key of the same section, or else of the default section.
  /// References to no key stay as they are; at most 99 are followed. All reads below start from this text.
  std::string String() const;

  /// The value, or the fallback when it is empty, which is then stored in the key.
  std::string MustString(std::string_view fallback) const;

  // The reads below take the `BareWord` of `String()`. Those with a fallback store what they return in the key, as it
  // was written, so that references to the key find no quotes either.

  /// True are 1 t T true TRUE True y yes YES Yes on ON On, false 0 f F false FALSE False n no NO No off OFF Off.
  std::optional<bool> Bool() const;

  /// The value as the type, or the fallback when it is empty or cannot be read. The latter is told to the document's
  /// listener. Integers may have a base prefix such as 0x; durations are in the plain notation.
  bool MustBool(bool fallback) const;
  int64_t MustInt(int64_t fallback) const;
  uint64_t MustUint64(uint64_t fallback) const;
  double MustFloat64(double fallback) const;
  Duration MustDuration(Duration fallback) const;

  /// Like `MustBool`, for a value that must be one of the candidates.
  std::string In(std::string_view fallback, std::initializer_list<std::string_view> candidates) const;

  /// Any word, for a reader that knows what it may be.
  std::string MustWord(std::string_view fallback = {}) const;

  /// The value, or 0 when it cannot be read. Stores nothing.
  int64_t MustInt() const;

  /// For readers of their own: tells the document's listener of a value that cannot be read, unless it is empty.
  void ReportUnreadable(std::string_view inForce) const;

  /// A failure to make sense of the value, with the key's place in front: "[auth] lifetime: missing unit".
  Error WrapError(const Error& cause) const;

 private:
  friend class Section;
  explicit Key(KeyData& data) : data(&data) {}

  KeyData* data;
};

/// A view of one section.
class Section {
 public:
  const std::string& Name() const;

  /// The key, added with an empty value when it is missing.
  ini::Key Key(std::string_view name) const;
  std::optional<ini::Key> FindKey(std::string_view name) const;
  std::vector<ini::Key> Keys() const;

 private:
  friend class Document;
  explicit Section(SectionData& data) : data(&data) {}

  SectionData* data;
};

/// A handle on a document; copies share it.
class Document {
 public:
  /// A document with nothing but the empty default section.
  Document();

  /// Reads this syntax, line by line:
  ///
  ///     # a comment, as is a line that begins with ;
  ///     [section]
  ///     key = value            # or key: value. A comment after a value needs white space before it.
  ///     key = "  value # "     # Also '...' and `...`. There are no escapes.
  ///     key = """value, which may span lines"""
  ///
  /// A repeated section continues the first; a repeated key takes the later value. Errors give the line's number but
  /// never its text, which may hold a secret.
  static Result<Document> Parse(std::string_view text);
  static Result<Document> Load(std::string_view path);

  /// The section, added at the end when it is missing. The empty name means the default section.
  ini::Section Section(std::string_view name) const;

  /// The section, or the error `section "NAME" does not exist`.
  Result<ini::Section> GetSection(std::string_view name) const;
  bool HasSection(std::string_view name) const;
  std::vector<ini::Section> Sections() const;

  /// From now on `listener` hears of each value that a read cannot make sense of, once, in the thread that reads it.
  void OnUnreadable(std::function<void(const Unreadable&)> listener) const;

 private:
  std::shared_ptr<DocumentData> data;
};

}  // namespace lumeris::ini

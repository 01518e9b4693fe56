#pragma once

#include <cstdint>
#include <initializer_list>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"
#include "base/json/value.h"

namespace lumeris::yaml {

/// What a node is. A scalar in quotes or in a block is a string; a plain one is what it looks like:
///
///   null     nothing, ~, null
///   boolean  true, false, yes, no, on, off
///   integer  12, -0x1F, 0o17, 017, 0b11, 1_000, as far as 64 bits reach
///   float    1.5, 1e3, .inf, .nan
///
/// Words count in lower case, capitalised or in upper case. All else is a string, dates and 22:00
/// too. The tags !!str, !!null, !!bool, !!int and !!float are honoured and others ignored.
enum class Kind : uint8_t { Null, Bool, Integer, Float, String, Sequence, Mapping };

std::string_view KindName(Kind kind);

/// The kind of a plain scalar.
Kind ImplicitKind(std::string_view text);

/// What becomes of a key that the record it is read into does not have.
enum class UnknownKeys : uint8_t { Skip, Refuse };

struct Entry;

/// A node of a document, with aliases and merge keys already resolved. It never changes; copies are
/// cheap and may be used by any thread.
class Node {
 public:
  /// Null.
  Node() = default;
  static Node Scalar(Kind kind, std::string text, int line);
  static Node Sequence(std::vector<Node> items, int line);
  static Node Mapping(std::vector<Entry> entries, int line, UnknownKeys unknownKeys = UnknownKeys::Skip);

  Kind GetKind() const { return kind; }
  bool IsNull() const { return kind == Kind::Null; }
  bool IsScalar() const { return kind < Kind::Sequence; }
  bool RefusesUnknownKeys() const { return unknownKeys == UnknownKeys::Refuse; }
  /// Counted from 1.
  int Line() const { return line; }

  /// A scalar's text as it was written, whatever its kind.
  std::string_view Text() const;
  /// Nothing for other kinds and numbers out of range. A whole float is an integer and an integer a
  /// float; y and n are booleans when one is asked for.
  std::optional<bool> AsBool() const;
  std::optional<int64_t> AsInt64() const;
  std::optional<uint64_t> AsUint64() const;
  std::optional<double> AsDouble() const;

  /// Empty for other kinds. Entries keep their order, merged ones coming first.
  std::span<const Node> Items() const;
  std::span<const Entry> Entries() const;

  /// The value of the last entry with that key, or nullptr.
  const Node* Find(std::string_view key) const;

  /// The mapping without these keys: for a hook that reads them itself, or lets them pass where unknown
  /// ones are refused.
  Node Without(std::initializer_list<std::string_view> keys) const;

  /// The node as a dynamic document. Entries whose key is not a string are dropped.
  json::Value ToJson() const;

 private:
  struct Content;

  Node(Kind kind, int line, Content content);

  Kind kind = Kind::Null;
  UnknownKeys unknownKeys = UnknownKeys::Skip;
  int line = 0;
  std::shared_ptr<const Content> content;
};

struct Entry {
  Node Key;
  Node Value;
};

/// Reads the first document of a text; null if it has none. Nesting beyond 1,000 levels, and aliases
/// or merges that would blow the document up out of all proportion are errors. Every mapping remembers
/// what is to become of unknown keys, so that it holds for hooks too.
Result<Node> Parse(std::string_view text, UnknownKeys unknownKeys = UnknownKeys::Skip);

}  // namespace lumeris::yaml

/*
 * Decides what plain scalars mean and holds the tree of nodes that a document becomes. A scalar
 * keeps its written text beside its kind, and the text is interpreted only when a value is asked
 * for. The contents are shared between copies and never altered, which makes copying cheap. The
 * conversions lean on each other: whole floats pass for integers, and integers reach double by way
 * of JSON.
 */
#include "base/yaml/node.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <limits>
#include <utility>

#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::yaml {
namespace {

/// Whether the text is the word, capitalised, in upper case or as given.
bool IsWord(std::string_view text, std::string_view word) {
  // For the word true this accepts true, True and TRUE but not tRUE. The rest must match as given,
  // or the whole must be in upper case. The word must not be empty: the comparison then fails for
  // an empty text before substr(1) could throw.
  return text::AsciiEqualFold(text, word) && (text.substr(1) == word.substr(1) || text == text::AsciiUpper(word));
}

std::optional<bool> BoolOf(std::string_view text) {
  if (IsWord(text, "true") || IsWord(text, "yes") || IsWord(text, "on")) {
    return true;
  }
  if (IsWord(text, "false") || IsWord(text, "no") || IsWord(text, "off")) {
    return false;
  }
  return std::nullopt;
}

bool StartsLikeNumber(std::string_view text) {
  return text.find_first_of("+-.0123456789") == 0;
}

std::string WithoutUnderscores(std::string_view text) {
  return text::ReplaceAll(text, "_", "");
}

std::optional<int64_t> SignedOf(std::string_view text) {
  return text::ParseInt(WithoutUnderscores(text), text::BaseFromPrefix).OrNothing();
}

std::optional<uint64_t> UnsignedOf(std::string_view text) {
  // The plus sign is removed first so that an explicitly positive number is read like one without
  // a sign.
  return text::ParseUint(WithoutUnderscores(text::TrimPrefix(text, "+")), text::BaseFromPrefix).OrNothing();
}

std::optional<double> FloatOf(std::string_view text) {
  if (text == ".nan" || text == ".NaN" || text == ".NAN") {
    return std::numeric_limits<double>::quiet_NaN();
  }
  // Skips one sign, so that .inf, +.inf and -.INF are all recognised. A match implies that text is
  // not empty, which makes text[0] valid.
  std::string_view word = text.substr(text.find_first_of("+-") == 0 ? 1 : 0);
  if (text::ConsumePrefix(word, ".") && IsWord(word, "inf")) {
    return (text[0] == '-' ? -1 : 1) * std::numeric_limits<double>::infinity();
  }
  // Only characters of decimal notation get as far as ParseFloat, which keeps out words and
  // hexadecimal floats.
  if (text.find_first_not_of("0123456789+-._eE") != std::string_view::npos) {
    return std::nullopt;
  }
  return text::ParseFloat(WithoutUnderscores(text)).OrNothing();
}

// 1000.0 passes and 1.5 gives an empty value. NaN fails because it equals nothing, itself
// included. Whether the number fits an integer is left to the conversion that follows.
json::Value IfWhole(std::optional<double> number) {
  return number && std::trunc(*number) == *number ? json::Value(*number) : json::Value();
}

}  // namespace

std::string_view KindName(Kind kind) {
  // The order must match that of the enumeration, whose value is the index.
  static constexpr std::string_view Names[] = {"null", "boolean", "integer", "float", "string", "sequence", "mapping"};
  return Names[std::to_underlying(kind)];
}

Kind ImplicitKind(std::string_view text) {
  if (text.empty() || text == "~" || IsWord(text, "null")) {
    return Kind::Null;
  }
  // No boolean begins with a sign, a dot or a digit, so the two groups are told apart by the first
  // character.
  if (!StartsLikeNumber(text)) {
    return BoolOf(text) ? Kind::Bool : Kind::String;
  }
  // Integers are tried before floats, which would accept 12 as well. The unsigned attempt covers
  // 2^63 up to 2^64 - 1; a decimal number beyond that, such as 18446744073709551616, becomes a
  // float.
  if (SignedOf(text) || UnsignedOf(text)) {
    return Kind::Integer;
  }
  return FloatOf(text) ? Kind::Float : Kind::String;
}

// Only the part that suits the kind is filled. A default node has no content at all, hence the
// null checks in the accessors.
struct Node::Content {
  std::string text;
  std::vector<Node> items;
  std::vector<Entry> entries;
};

Node::Node(Kind kind, int line, Content content)
    : kind(kind), line(line), content(std::make_shared<Content>(std::move(content))) {}

Node Node::Scalar(Kind kind, std::string text, int line) {
  return {kind, line, {std::move(text), {}, {}}};
}

Node Node::Sequence(std::vector<Node> items, int line) {
  return {Kind::Sequence, line, {{}, std::move(items), {}}};
}

Node Node::Mapping(std::vector<Entry> entries, int line, UnknownKeys unknownKeys) {
  Node mapping(Kind::Mapping, line, {{}, {}, std::move(entries)});
  mapping.unknownKeys = unknownKeys;
  return mapping;
}

std::string_view Node::Text() const {
  return content ? content->text : std::string_view();
}

std::span<const Node> Node::Items() const {
  return content ? content->items : std::span<const Node>();
}

std::span<const Entry> Node::Entries() const {
  return content ? content->entries : std::span<const Entry>();
}

std::optional<bool> Node::AsBool() const {
  // A lone y or n has the kind of a string, so that it can still be read as text; only this
  // question turns it into a boolean.
  if (kind == Kind::String && (IsWord(Text(), "y") || IsWord(Text(), "n"))) {
    return IsWord(Text(), "y");
  }
  return kind == Kind::Bool ? BoolOf(Text()) : std::nullopt;
}

std::optional<int64_t> Node::AsInt64() const {
  // Integers are parsed from their text, as a detour over double would lose digits beyond 2^53.
  // For floats, 1e3 gives 1000 and 1.5 gives nothing.
  return kind == Kind::Integer ? SignedOf(Text()) : IfWhole(AsDouble()).AsInt64();
}

std::optional<uint64_t> Node::AsUint64() const {
  return kind == Kind::Integer ? UnsignedOf(Text()) : IfWhole(AsDouble()).AsUint64();
}

std::optional<double> Node::AsDouble() const {
  if (kind == Kind::Integer) {
    // ToJson picks the signed or unsigned reading. It does not lead back here, because AsInt64 and
    // AsUint64 parse an integer's text directly.
    return ToJson().AsDouble();
  }
  return kind == Kind::Float ? FloatOf(Text()) : std::nullopt;
}

const Node* Node::Find(std::string_view key) const {
  const Node* found = nullptr;
  // The search runs to the end instead of stopping at the first match. As merged entries come
  // first, an own entry prevails over them.
  for (const Entry& entry : Entries()) {
    if (entry.Key.IsScalar() && entry.Key.Text() == key) {
      found = &entry.Value;
    }
  }
  return found;
}

Node Node::Without(std::initializer_list<std::string_view> keys) const {
  if (kind != Kind::Mapping) {
    return *this;
  }
  std::vector<Entry> entries;
  std::ranges::copy_if(Entries(), std::back_inserter(entries), [&](const Entry& entry) {
    // Keys that are collections are kept, since no text can name them.
    return !entry.Key.IsScalar() || std::ranges::count(keys, entry.Key.Text()) == 0;
  });
  // Line and treatment of unknown keys carry over, so a hook that passes the rest on gets the same
  // strictness.
  return Mapping(std::move(entries), line, unknownKeys);
}

json::Value Node::ToJson() const {
  switch (kind) {
    case Kind::Null:
      return {};
    case Kind::Bool:
      return AsBool().value_or(false);
    case Kind::Integer:
      // A number above the signed range falls through to the unsigned reading.
      if (std::optional<int64_t> number = AsInt64()) {
        return *number;
      }
      return AsUint64().value_or(0);
    case Kind::Float:
      return AsDouble().value_or(0);
    case Kind::String:
      return Text();
    case Kind::Sequence: {
      json::Value array = json::Value::Array();
      for (const Node& item : Items()) {
        array.Append(item.ToJson());
      }
      return array;
    }
    case Kind::Mapping:
      break;
  }
  std::vector<json::Member> members;
  for (const Entry& entry : Entries()) {
    // A key such as 1 or true is not of the string kind and its entry is dropped, unless the key
    // is quoted.
    if (entry.Key.kind == Kind::String) {
      members.emplace_back(entry.Key.Text(), entry.Value.ToJson());
    }
  }
  return json::Value::TakeMembers(members);
}

}  // namespace lumeris::yaml

/*
 * Turns described values into bytes and back by walking their type descriptions. Encode writes the
 * type's name and hands the value to Write; Decode compares the name and hands the rest to Read.
 * Both recurse through the functions for lists, maps and records, and Read takes pieces off the
 * front in exactly the order in which Write appended them, so the two sides must change together.
 * Input that breaks the form ends in ErrMalformed, and the target may then be partly filled.
 */
#include "pkg/infra/remotecache/remotecacheimpl/codec.h"

#include <algorithm>
#include <bit>

#include "base/json/json.h"
#include "base/text/byte_order.h"
#include "base/time/time.h"

namespace lumeris::remotecache {
namespace {

using records::ConstRef;
using records::Kind;
using records::Ref;
using text::AppendVarint;

constexpr errors::Named ErrMalformed{"malformed cache item"};
// Bounds the recursion of Read, since the bytes may be anything. A list, a map and a record each
// add one level. Writing has no such limit.
constexpr int MaxDepth = 100;

/// Stored, so never to be changed. Numbers of one family may change their width.
enum class Tag : char {
  Bool = 'b',
  Signed = 'i',
  Unsigned = 'u',
  Float = 'f',
  Text = 's',
  Bytes = 'x',
  Time = 't',
  List = 'l',
  Map = 'm',
  Record = 'r',
  JSON = 'j',
};

// Kinds that share a tag can be read as one another: an optional is a list of at most one element.
// Signed and unsigned numbers have different tags, so a field can't change between them.
Tag TagOf(Kind kind) {
  switch (kind) {
    case Kind::Bool:
      return Tag::Bool;
    case Kind::Text:
      return Tag::Text;
    case Kind::Bytes:
      return Tag::Bytes;
    case Kind::Time:
      return Tag::Time;
    case Kind::Array:
    case Kind::List:
    case Kind::Optional:
      return Tag::List;
    case Kind::Map:
      return Tag::Map;
    case Kind::Record:
      return Tag::Record;
    case Kind::Opaque:
      return Tag::JSON;
    default:
      return records::IsSigned(kind) ? Tag::Signed : records::IsUnsigned(kind) ? Tag::Unsigned : Tag::Float;
  }
}

// Writing.

Result<> Write(std::string& out, ConstRef value);

// The length goes first, so the text may contain any byte, zero included.
void WriteText(std::string& out, std::string_view text) {
  AppendVarint(out, text.size());
  out += text;
}

void WriteTime(std::string& out, const Time& time) {
  for (const int64_t part : {time.Unix(), int64_t{time.Nanosecond()}, int64_t{time.Offset()}}) {
    // A negative part wraps around and takes ten bytes: -5 is written as 2^64 - 5, which ReadTime
    // casts back.
    AppendVarint(out, static_cast<uint64_t>(part));
  }
}

Result<> WriteList(std::string& out, ConstRef list) {
  const size_t length = list.type->length(list.value);
  AppendVarint(out, length);
  for (size_t index = 0; index < length; index++) {
    TRY(Write(out, {list.type->element(), list.type->at(list.value, index)}));
  }
  return {};
}

Result<> WriteMap(std::string& out, ConstRef map) {
  using Entries = std::vector<std::pair<const void*, const void*>>;
  Entries entries;
  // The number of entries has to precede them, and the callback can't return an error of Write. So
  // it only collects pointers, which hold while the map stays unchanged.
  map.type->each(map.value, &entries, [](void* state, const void* key, const void* element) {
    static_cast<Entries*>(state)->emplace_back(key, element);
  });
  AppendVarint(out, entries.size());
  for (const auto& [key, element] : entries) {
    TRY(Write(out, {map.type->key(), key}));
    TRY(Write(out, {map.type->element(), element}));
  }
  return {};
}

Result<> WriteRecord(std::string& out, ConstRef record) {
  AppendVarint(out, record.type->fields.size());
  for (const records::Field& field : record.type->fields) {
    // Encoded on its own first, because its length goes in front. With that, a reader can step
    // over a field it doesn't know.
    std::string encoded;
    TRY(Write(encoded, record[field]));
    WriteText(out, field.name);
    WriteText(out, encoded);
  }
  return {};
}

Result<> Write(std::string& out, ConstRef value) {
  const Tag tag = TagOf(value.type->kind);
  out += std::to_underlying(tag);
  switch (tag) {
    case Tag::Bool:
    case Tag::Signed:
    case Tag::Unsigned:
      // Widened to 64 bits with its sign, so that an int32_t of -7 can be read into an int64_t.
      AppendVarint(out, static_cast<uint64_t>(records::GetInteger(value)));
      break;
    case Tag::Float:
      // The bits of the double, so that no digit is lost as in a decimal form.
      AppendVarint(out, std::bit_cast<uint64_t>(records::GetFloat(value)));
      break;
    case Tag::Text:
      WriteText(out, *static_cast<const std::string*>(value.value));
      break;
    case Tag::Bytes:
      WriteText(out, AsText(*static_cast<const Bytes*>(value.value)));
      break;
    case Tag::Time:
      WriteTime(out, *static_cast<const Time*>(value.value));
      break;
    case Tag::List:
      return WriteList(out, value);
    case Tag::Map:
      return WriteMap(out, value);
    case Tag::Record:
      return WriteRecord(out, value);
    case Tag::JSON:
      WriteText(out, TRY(json::Marshal(value)));
      break;
  }
  return {};
}

// Reading. Each function takes what it has read off the front of `in`.

Result<> Read(std::string_view& in, Ref value, int depth);

Result<> Expect(bool wellFormed) {
  return wellFormed ? Result<>() : ErrMalformed;
}

// Seven bits per byte, the lowest first; a set high bit says that another byte follows. 0xAC 0x02
// is 44 + 2 * 128 = 300. After ten bytes, or at the end of the input, a number that is still
// unfinished is malformed.
Result<uint64_t> ReadNumber(std::string_view& in) {
  uint64_t number = 0;
  for (int shift = 0; shift < 64 && !in.empty(); shift += 7) {
    const auto byte = static_cast<uint8_t>(in.front());
    in.remove_prefix(1);
    number |= uint64_t{byte & 0x7fU} << shift;
    if (byte < 0x80) {
      return number;
    }
  }
  return ErrMalformed;
}

Result<std::string_view> ReadText(std::string_view& in) {
  const uint64_t length = TRY(ReadNumber(in));
  // Must come before the cut: removing more than there is would be undefined behaviour.
  TRY(Expect(length <= in.size()));
  const std::string_view text = in.substr(0, length);
  in.remove_prefix(length);
  return text;
}

Result<Time> ReadTime(std::string_view& in) {
  constexpr int64_t MaxSeconds = int64_t{1} << 40;
  constexpr int64_t MaxOffset = int64_t{24} * 60 * 60;
  const auto seconds = static_cast<int64_t>(TRY(ReadNumber(in)));
  const uint64_t nanoseconds = TRY(ReadNumber(in));
  const auto offset = static_cast<int64_t>(TRY(ReadNumber(in)));
  // Checked before the conversions below, so that the offset fits an int. Nanoseconds stay
  // unsigned until then, which makes a negative count a huge one that fails. The seconds may lie
  // almost 35,000 years either side of 1970.
  TRY(Expect(seconds > -MaxSeconds && seconds < MaxSeconds && nanoseconds < 1'000'000'000 && offset >= -MaxOffset &&
             offset <= MaxOffset));
  return Time::FromUnix(seconds, static_cast<int64_t>(nanoseconds)).In(Zone::Fixed(static_cast<int>(offset)));
}

Result<> ReadList(std::string_view& in, Ref list, int depth) {
  const records::Type& type = *list.type;
  const uint64_t length = TRY(ReadNumber(in));
  const bool fixed = type.kind == Kind::Array;
  // An array needs its exact length and an optional at most 1. A list may claim any length:
  // elements are added one by one and each needs at least its tag byte, so a false claim fails
  // when the input runs out.
  TRY(Expect(fixed ? length == type.length(list.value) : type.kind == Kind::List || length <= 1));
  // The target may hold defaults, to which the elements would otherwise be added.
  type.reset(list.value);
  for (size_t index = 0; index < length; index++) {
    TRY(Read(in, {type.element(), fixed ? type.at(list.value, index) : type.append(list.value)}, depth));
  }
  return {};
}

Result<> ReadMap(std::string_view& in, Ref map, int depth) {
  map.type->reset(map.value);
  for (uint64_t left = TRY(ReadNumber(in)); left > 0; left--) {
    const records::Box key(map.type->key());
    TRY(Read(in, key.Get(), depth));
    // The element is read straight into its place in the map, which exists only once the key has
    // been read and inserted.
    TRY(Read(in, {map.type->element(), map.type->insert(map.value, key.Get().value)}, depth));
  }
  return {};
}

// Leftover bytes are an error. `in` is a copy here, so the caller's view doesn't move.
Result<> ReadWhole(std::string_view in, Ref value, int depth) {
  TRY(Read(in, value, depth));
  return Expect(in.empty());
}

Result<> ReadRecord(std::string_view& in, Ref record, int depth) {
  const std::span<const records::Field> fields = record.type->fields;
  for (uint64_t left = TRY(ReadNumber(in)); left > 0; left--) {
    const std::string_view name = TRY(ReadText(in));
    const std::string_view encoded = TRY(ReadText(in));
    // Both texts are already off the front, so an unknown name needs no further step.
    if (const auto field = std::ranges::find(fields, name, &records::Field::name); field != fields.end()) {
      TRY(ReadWhole(encoded, record[*field], depth));
    }
  }
  return {};
}

Result<> Read(std::string_view& in, Ref value, int depth) {
  const Tag tag = TagOf(value.type->kind);
  // The tag follows from the target's type and the bytes must agree with it, so the casts below
  // never depend on the input. Empty input fails here too.
  TRY(Expect(depth < MaxDepth && in.starts_with(std::to_underlying(tag))));
  in.remove_prefix(1);
  switch (tag) {
    case Tag::Bool:
      *static_cast<bool*>(value.value) = TRY(ReadNumber(in)) != 0;
      break;
    case Tag::Signed:
      // A number too large for the target's width is malformed, not cut off.
      return Expect(records::SetInteger(value, static_cast<int64_t>(TRY(ReadNumber(in)))));
    case Tag::Unsigned:
      return Expect(records::SetUnsigned(value, TRY(ReadNumber(in))));
    case Tag::Float:
      records::SetFloat(value, std::bit_cast<double>(TRY(ReadNumber(in))));
      break;
    case Tag::Text:
      *static_cast<std::string*>(value.value) = TRY(ReadText(in));
      break;
    case Tag::Bytes:
      *static_cast<Bytes*>(value.value) = ToBytes(TRY(ReadText(in)));
      break;
    case Tag::Time:
      *static_cast<Time*>(value.value) = TRY(ReadTime(in));
      break;
    case Tag::List:
      return ReadList(in, value, depth + 1);
    case Tag::Map:
      return ReadMap(in, value, depth + 1);
    case Tag::Record:
      return ReadRecord(in, value, depth + 1);
    case Tag::JSON:
      return json::Unmarshal(TRY(ReadText(in)), value);
  }
  return {};
}

}  // namespace

Result<std::string> Encode(ConstRef value) {
  std::string out;
  WriteText(out, records::TypeName(*value.type));
  TRY(Write(out, value));
  return out;
}

Result<> Decode(std::string_view bytes, Ref value) {
  const std::string wanted = records::TypeName(*value.type);
  if (TRY(ReadText(bytes)) != wanted) {
    return errors::Format("cache item is not of type %s", wanted);
  }
  return ReadWhole(bytes, value, 0);
}

}  // namespace lumeris::remotecache

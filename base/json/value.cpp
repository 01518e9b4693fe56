/*
 * Keeps any JSON value in 16 bytes: a tag, and a payload that holds a number or short text itself
 * or else points to a counted block on the heap. Copies share the block and the last holder frees
 * it, so an edit of a container, made in place, shows through all its holders. The members of an
 * object stay sorted by key without repeats, and look-ups, insertions and comparisons depend on
 * that. The tag alone says how the payload is to be read, so it is checked first.
 */
#include "base/json/value.h"

#include <algorithm>
#include <atomic>
#include <charconv>
#include <memory>
#include <new>
#include <utility>

#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::json {
namespace {

static_assert(sizeof(Value) == 16);

// The count starts at 1 for the value that takes the new block over, which therefore does not call
// `Retain`.
struct Counted {
  std::atomic<uint32_t> holders{1};

  /// Whether the caller was the last holder. A sole holder, the usual case, needs no atomic write.
  bool Drop() {
    // If two holders drop at once, both may load 2, but the subtractions return 2 and 1, so
    // exactly one of them frees the block. The acquire order lets that one see what the others did
    // before they let go.
    return holders.load(std::memory_order_acquire) == 1 || holders.fetch_sub(1, std::memory_order_acq_rel) == 1;
  }
};

/// A text, with its bytes right behind it.
struct TextBlock : Counted {
  size_t size = 0;

  // One allocation holds the header and the bytes, with no terminating zero. A block's text does
  // not change after this, so copies and even `DeepCopy` may share it.
  static TextBlock* Make(std::string_view text) {
    auto* block = new (::operator new(sizeof(TextBlock) + text.size())) TextBlock;
    block->size = text.size();
    text.copy(reinterpret_cast<char*>(block + 1), text.size());
    return block;
  }

  std::string_view View() const { return {reinterpret_cast<const char*>(this + 1), size}; }
};

/// The elements of a container. They lie right behind the block until it outgrows that room, so
/// that reading a document costs one allocation for each container.
template <class Element>
class Block : public Counted {
 public:
  // Capacity 0 is allowed: `elements` then points just past the block, and the first `Append`
  // moves to storage for four.
  static Block* Make(size_t capacity) {
    return new (::operator new(sizeof(Block) + capacity * sizeof(Element))) Block(capacity);
  }

  void Destroy() {
    std::destroy_n(elements, size);
    FreeOwnStorage();
    ::operator delete(this);
  }

  std::span<Element> Elements() { return {elements, size}; }

  void Append(Element&& element) {
    // The element must not lie in this block, since `Grow` moves the old elements away before it
    // is read.
    if (size == capacity) {
      Grow();
    }
    new (elements + size++) Element(std::move(element));
  }

  void Insert(size_t index, Element&& element) {
    Append(std::move(element));
    // Rotates the new last element into place: b put into [a, c, d] at 1 gives [a, c, d, b], then
    // [a, b, c, d].
    std::rotate(elements + index, elements + size - 1, elements + size);
  }

  void Erase(size_t index) {
    std::move(elements + index + 1, elements + size, elements + index);
    std::destroy_at(elements + --size);
  }

 private:
  explicit Block(size_t capacity) : capacity(capacity), elements(InlineStorage()) {}

  Element* InlineStorage() { return reinterpret_cast<Element*>(this + 1); }

  void FreeOwnStorage() {
    if (elements != InlineStorage()) {
      ::operator delete(elements);
    }
  }

  void Grow() {
    capacity = std::max<size_t>(4, capacity * 2);
    auto* larger = static_cast<Element*>(::operator new(capacity * sizeof(Element)));
    // The old elements need no destructor call: moving from a `Value` leaves it null, which holds
    // no block.
    std::uninitialized_move_n(elements, size, larger);
    FreeOwnStorage();
    elements = larger;
  }

  size_t size = 0;
  size_t capacity;
  Element* elements;
};

using ArrayBlock = Block<Value>;
using ObjectBlock = Block<Member>;

// Look-ups that find nothing return a reference to this, so that reference stays valid whatever
// happens to the container.
constinit const Value NullValue;

/// Byte order. Most keys differ in their first byte, which spares the call of a full comparison.
bool KeyLess(std::string_view left, std::string_view right) {
  // The bytes are compared as unsigned, as `string_view` does it; a signed char would put 0xC3
  // before "a" and break the order that searches rely on.
  if (!left.empty() && !right.empty() && left[0] != right[0]) {
    return static_cast<unsigned char>(left[0]) < static_cast<unsigned char>(right[0]);
  }
  return left < right;
}

/// Where the key is or belongs.
size_t PlaceOf(std::span<const Member> members, std::string_view key) {
  // A binary search, so the members must be in ascending order. Among the keys a and c, "b" gives
  // 1 and "d" gives 2, which is the size; callers must still check the bound and compare the key.
  auto place = std::partition_point(members.begin(), members.end(),
                                    [key](const Member& member) { return KeyLess(member.Key(), key); });
  return static_cast<size_t>(place - members.begin());
}

/// Sorts by key and keeps equal keys in their order.
void SortMembers(std::span<Member> members) {
  constexpr size_t FewMembers = 24;
  auto less = [](const Member& left, const Member& right) { return KeyLess(left.Key(), right.Key()); };
  if (members.size() > FewMembers) {
    std::stable_sort(members.begin(), members.end(), less);
    return;
  }
  // An insertion sort needs no buffer.
  for (size_t i = 1; i < members.size(); ++i) {
    for (size_t j = i; j > 0 && less(members[j], members[j - 1]); --j) {
      std::swap(members[j], members[j - 1]);
    }
  }
}

template <class Integer>
std::optional<Integer> WholeLiteral(std::string_view literal) {
  Integer value = 0;
  const char* end = literal.data() + literal.size();
  auto [stop, failure] = std::from_chars(literal.data(), end, value);
  // The number must use up the whole text: "1e3" stops at the e and gives nothing, as do a number
  // out of range and, for unsigned types, a minus sign.
  if (failure != std::errc() || stop != end) {
    return std::nullopt;
  }
  return value;
}

std::optional<double> LiteralToDouble(std::string_view literal) {
  return text::ParseFloat(literal).OrNothing();
}

template <class Target, class Source>
std::optional<Target> IfInRange(Source value) {
  if (!std::in_range<Target>(value)) {
    return std::nullopt;
  }
  return static_cast<Target>(value);
}

bool SameNumber(const Value& left, const Value& right) {
  // Integers beyond 2^53 would look alike as doubles.
  if (!left.IsDouble() && !right.IsDouble()) {
    if (left.AsInt64() && right.AsInt64()) {
      return left.AsInt64() == right.AsInt64();
    }
    if (left.AsUint64() && right.AsUint64()) {
      return left.AsUint64() == right.AsUint64();
    }
  }
  // Reached, for instance, when one side is held as a double or written with a fraction: 1 and 1.0
  // meet here.
  if (left.AsDouble() && right.AsDouble()) {
    return left.AsDouble() == right.AsDouble();
  }
  return left.NumberText() == right.NumberText();
}

}  // namespace

std::string_view KindName(Kind kind) {
  static constexpr std::string_view Names[] = {"null", "boolean", "number", "string", "array", "object"};
  return Names[std::to_underlying(kind)];
}

Value Value::Number(std::string_view literal) {
  Value number;
  number.StoreText(Tag::ShortNumber, Tag::LongNumber, literal);
  return number;
}

Value Value::Array(std::initializer_list<Value> items) {
  Value array(Tag::Array, ArrayBlock::Make(items.size()));
  for (const Value& item : items) {
    array.Append(item);
  }
  return array;
}

Value Value::Object(std::initializer_list<std::pair<std::string_view, Value>> members) {
  Value object(Tag::Object, ObjectBlock::Make(members.size()));
  for (const auto& [key, value] : members) {
    object.Set(key, value);
  }
  return object;
}

Value Value::TakeItems(std::span<Value> items) {
  ArrayBlock* block = ArrayBlock::Make(items.size());
  for (Value& item : items) {
    block->Append(std::move(item));
  }
  return {Tag::Array, block};
}

Value Value::TakeMembers(std::span<Member> members) {
  // Equal neighbours count as out of order, so the quick path is taken only for keys that strictly
  // ascend and need no search for repeats.
  auto notAscending = [](const Member& left, const Member& right) { return !KeyLess(left.Key(), right.Key()); };
  bool ascending = std::adjacent_find(members.begin(), members.end(), notAscending) == members.end();
  if (!ascending) {
    SortMembers(members);
  }
  ObjectBlock* block = ObjectBlock::Make(members.size());
  for (size_t i = 0; i < members.size(); ++i) {
    // Of equal neighbours only the last is kept, which the stable sort makes the last one given:
    // b=1, a=2, b=3 becomes a=2, b=1, b=3 and then a=2, b=3.
    if (ascending || i + 1 == members.size() || members[i].Key() != members[i + 1].Key()) {
      block->Append(std::move(members[i]));
    }
  }
  return {Tag::Object, block};
}

void Value::Retain() const {
  // The block is read as its base `Counted`, which works only while that base lies at its very
  // start. Relaxed order is enough, as the holder being copied keeps the block alive meanwhile.
  Load<Counted*>()->holders.fetch_add(1, std::memory_order_relaxed);
}

void Value::Release() {
  if (!Load<Counted*>()->Drop()) {
    return;
  }
  if (IsArray()) {
    Load<ArrayBlock*>()->Destroy();
  } else if (IsObject()) {
    Load<ObjectBlock*>()->Destroy();
  } else {
    ::operator delete(Load<TextBlock*>());
  }
}

void Value::StoreText(Tag shortTag, Tag longTag, std::string_view text) {
  if (text.size() > ShortCapacity) {
    *this = Value(longTag, TextBlock::Make(text));
    return;
  }
  // Overwrites the payload without releasing a block, so short text may be stored only into a
  // value that holds none, such as a fresh one. Fourteen bytes still fit here; fifteen need a
  // block.
  text.copy(payload, text.size());
  shortLength = static_cast<uint8_t>(text.size());
  tag = shortTag;
}

std::string_view Value::LongText() const {
  return Load<TextBlock*>()->View();
}

Kind Value::GetKind() const {
  switch (tag) {
    case Tag::Null:
      return Kind::Null;
    case Tag::False:
    case Tag::True:
      return Kind::Bool;
    case Tag::ShortString:
    case Tag::LongString:
      return Kind::String;
    case Tag::Array:
      return Kind::Array;
    case Tag::Object:
      return Kind::Object;
    // What remains are the number tags; a new tag of another kind needs its own case above.
    default:
      return Kind::Number;
  }
}

std::optional<bool> Value::AsBool() const {
  return IsBool() ? std::optional(tag == Tag::True) : std::nullopt;
}

std::optional<std::string_view> Value::AsString() const& {
  // A short string lies inside this value itself, so the view ends when the value moves or dies,
  // even if a copy lives on.
  return IsString() ? std::optional(Text()) : std::nullopt;
}

std::optional<int64_t> Value::AsInt64() const {
  switch (tag) {
    case Tag::Int:
      return Load<int64_t>();
    case Tag::Uint:
      return IfInRange<int64_t>(Load<uint64_t>());
    case Tag::Double: {
      double number = Load<double>();
      // 2^63 is the first double too large, and NaN fails both comparisons; converting either
      // would be undefined.
      bool fits = number >= -0x1p63 && number < 0x1p63;
      return fits ? std::optional(static_cast<int64_t>(number)) : std::nullopt;
    }
    default:
      return IsLiteralNumber() ? WholeLiteral<int64_t>(Text()) : std::nullopt;
  }
}

std::optional<uint64_t> Value::AsUint64() const {
  switch (tag) {
    case Tag::Int:
      return IfInRange<uint64_t>(Load<int64_t>());
    case Tag::Uint:
      return Load<uint64_t>();
    case Tag::Double: {
      double number = Load<double>();
      // The lower bound is -1 because truncation turns -0.5 into 0.
      bool fits = number > -1 && number < 0x1p64;
      return fits ? std::optional(static_cast<uint64_t>(number)) : std::nullopt;
    }
    default:
      return IsLiteralNumber() ? WholeLiteral<uint64_t>(Text()) : std::nullopt;
  }
}

std::optional<double> Value::AsDouble() const {
  switch (tag) {
    case Tag::Int:
      return static_cast<double>(Load<int64_t>());
    case Tag::Uint:
      return static_cast<double>(Load<uint64_t>());
    case Tag::Double:
      return Load<double>();
    default:
      return IsLiteralNumber() ? LiteralToDouble(Text()) : std::nullopt;
  }
}

std::string Value::NumberText() const {
  switch (tag) {
    case Tag::Int:
      return std::to_string(Load<int64_t>());
    case Tag::Uint:
      return std::to_string(Load<uint64_t>());
    case Tag::Double:
      return text::FormatFloat(Load<double>(), text::FloatLayout::Json);
    default:
      return std::string(IsLiteralNumber() ? Text() : "");
  }
}

size_t Value::Size() const {
  return IsArray() ? Items().size() : Members().size();
}

std::span<const Value> Value::Items() const {
  // Other kinds give an empty span, which makes the index checks in `At`, `SetAt` and `EraseAt`
  // double as kind checks.
  return IsArray() ? Load<ArrayBlock*>()->Elements() : std::span<Value>();
}

std::span<const Member> Value::Members() const {
  return IsObject() ? Load<ObjectBlock*>()->Elements() : std::span<Member>();
}

const Value* Value::Find(std::string_view key) const {
  std::span<const Member> members = Members();
  size_t place = PlaceOf(members, key);
  return place < members.size() && members[place].Key() == key ? &members[place].value : nullptr;
}

const Value& Value::operator[](std::string_view key) const {
  const Value* found = Find(key);
  return found != nullptr ? *found : NullValue;
}

const Value& Value::At(size_t index) const {
  std::span<const Value> items = Items();
  return index < items.size() ? items[index] : NullValue;
}

void Value::Set(std::string_view key, Value value) {
  if (!IsObject()) {
    return;
  }
  auto* block = Load<ObjectBlock*>();
  std::span<Member> members = block->Elements();
  size_t place = PlaceOf(members, key);
  if (place < members.size() && members[place].Key() == key) {
    members[place].value = std::move(value);
  } else {
    // The new member copies the key before the block shifts or grows, so the key may be a view
    // into this very object.
    block->Insert(place, Member(key, std::move(value)));
  }
}

void Value::Erase(std::string_view key) {
  if (Find(key) != nullptr) {
    Load<ObjectBlock*>()->Erase(PlaceOf(Members(), key));
  }
}

void Value::Append(Value item) {
  if (IsArray()) {
    Load<ArrayBlock*>()->Append(std::move(item));
  }
}

void Value::SetAt(size_t index, Value item) {
  if (index < Items().size()) {
    Load<ArrayBlock*>()->Elements()[index] = std::move(item);
  }
}

void Value::EraseAt(size_t index) {
  if (index < Items().size()) {
    Load<ArrayBlock*>()->Erase(index);
  }
}

Value Value::DeepCopy() const {
  if (IsArray()) {
    Value copy(Tag::Array, ArrayBlock::Make(Size()));
    for (const Value& item : Items()) {
      copy.Append(item.DeepCopy());
    }
    return copy;
  }
  if (IsObject()) {
    Value copy(Tag::Object, ObjectBlock::Make(Size()));
    for (const Member& member : Members()) {
      // The members are already sorted and unique, so they are appended without the search that
      // `Set` makes.
      copy.Load<ObjectBlock*>()->Append(Member(member.Key(), member.value.DeepCopy()));
    }
    return copy;
  }
  return *this;
}

std::string Value::String() const {
  switch (GetKind()) {
    case Kind::Null:
      return "<nil>";
    case Kind::Bool:
      return text::ToString(tag == Tag::True);
    case Kind::Number:
      return IsDouble() ? text::ToString(Load<double>()) : NumberText();
    case Kind::String:
      return std::string(Text());
    case Kind::Array:
      return text::ToString(Items());
    case Kind::Object:
      break;
  }
  const auto print = [](const Member& member) { return text::Concat(member.Key(), ":", member.value.String()); };
  return text::Concat("map[", text::Join(Members(), " ", print), "]");
}

bool operator==(const Value& left, const Value& right) {
  if (left.GetKind() != right.GetKind()) {
    return false;
  }
  switch (left.GetKind()) {
    case Kind::Number:
      return SameNumber(left, right);
    case Kind::String:
      return left.Text() == right.Text();
    case Kind::Array:
      return std::ranges::equal(left.Items(), right.Items());
    case Kind::Object:
      // Both sides are sorted by key, so comparing them pair by pair is enough, whatever order the
      // members were added in.
      return std::ranges::equal(left.Members(), right.Members(), [](const Member& one, const Member& other) {
        return one.Key() == other.Key() && one.GetValue() == other.GetValue();
      });
    default:
      // Null and the two booleans have no payload; the tag is the whole value.
      return left.tag == right.tag;
  }
}

}  // namespace lumeris::json

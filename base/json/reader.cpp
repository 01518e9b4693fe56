#include "base/json/reader.h"

#include <algorithm>
#include <array>
#include <charconv>

#include "base/io/io.h"
#include "base/text/format.h"
#include "base/text/numbers.h"
#include "base/text/utf8.h"

namespace lumeris::json {
namespace {

constexpr size_t StreamPiece = 16 * 1024;

/// The bytes of a string that stand for themselves and need no check.
constexpr auto OrdinaryBytes = [] {
  std::array<bool, 256> table{};
  for (size_t byte = ' '; byte < 0x80; ++byte) {
    table[byte] = byte != '"' && byte != '\\';
  }
  return table;
}();

const char* SkipOrdinary(const char* at, const char* end) {
  while (at != end && OrdinaryBytes[static_cast<unsigned char>(*at)]) {
    ++at;
  }
  return at;
}

bool IsSpace(char byte) {
  return byte == ' ' || byte == '\n' || byte == '\t' || byte == '\r';
}

bool IsHighSurrogate(char32_t unit) {
  return unit >= 0xD800 && unit < 0xDC00;
}

bool IsLowSurrogate(char32_t unit) {
  return unit >= 0xDC00 && unit < 0xE000;
}

/// The code unit of a leading \uXXXX.
std::optional<char32_t> LeadingCodeUnit(std::string_view text) {
  if (text.size() < 6 || !text.starts_with("\\u")) {
    return std::nullopt;
  }
  uint32_t unit = 0;
  const char* end = text.data() + 6;
  return std::from_chars(text.data() + 2, end, unit, 16).ptr == end ? std::optional<char32_t>(unit) : std::nullopt;
}

/// The length of the number at the start of the text; 0 if there is none or it is cut short.
size_t NumberLength(std::string_view text) {
  size_t at = 0;
  auto take = [&](char one, char other) {
    bool found = at < text.size() && (text[at] == one || text[at] == other);
    at += found ? 1 : 0;
    return found;
  };
  auto takeDigits = [&] {
    size_t first = at;
    while (at < text.size() && text[at] >= '0' && text[at] <= '9') {
      ++at;
    }
    return at > first;
  };

  take('-', '-');
  if (!take('0', '0') && !takeDigits()) {
    return 0;
  }
  if (take('.', '.') && !takeDigits()) {
    return 0;
  }
  if (take('e', 'E')) {
    take('+', '-');
    if (!takeDigits()) {
      return 0;
    }
  }
  return at;
}

}  // namespace

void Reader::Position::Advance(std::string_view text) {
  if (!text.contains('\n')) {
    column += text.size();
    return;
  }
  line += static_cast<size_t>(std::ranges::count(text, '\n'));
  column = text.size() - text.rfind('\n');
}

Reader::Reader(std::string_view text, Numbers numbers)
    : start(text.data()), cursor(start), end(start + text.size()), numbers(numbers) {}

Reader::Reader(io::Reader& source, Numbers numbers) : Reader("", numbers) {
  this->source = &source;
}

void Reader::Fail(std::string_view message) {
  if (Failed()) {
    return;
  }
  Position position = windowPosition;
  position.Advance({start, cursor});
  Fail(errors::Format("%s at line %d, column %d", message, position.line, position.column));
}

void Reader::Fail(Error error) {
  if (!Failed()) {
    failure = std::move(error);
  }
  // With nothing left to read, the hot paths need no test for a failure.
  end = cursor;
  source = nullptr;
}

void Reader::FailExpecting(std::string_view expected) {
  if (cursor == end) {
    Fail("unexpected end of JSON input");
  } else {
    Fail(text::Format("invalid character %q, expected %s", Rest().substr(0, 1), expected));
  }
}

Result<> Reader::Status() const {
  if (failure) {
    return *failure;
  }
  return {};
}

bool Reader::Refill() {
  if (source == nullptr) {
    return false;
  }
  const char* keep = keepFrom != nullptr ? keepFrom : cursor;
  auto cursorOffset = cursor - keep;
  windowPosition.Advance({start, keep});
  window.erase(0, static_cast<size_t>(keep - start));

  char piece[StreamPiece];
  Result<size_t> count = source->Read(piece);
  if (count) {
    window.append(piece, *count);
  }
  start = window.data();
  cursor = start + cursorOffset;
  end = start + window.size();
  keepFrom = keepFrom != nullptr ? start : nullptr;

  if (!count) {
    Fail(count.Err());
  } else if (*count == 0) {
    source = nullptr;
  }
  return source != nullptr;
}

// A stream's token is brought into the window whole, so that the same code scans it as in a text.
void Reader::BufferBytes(size_t count) {
  while (Rest().size() < count && Refill()) {
  }
}

void Reader::BufferString() {
  for (size_t at = 1;; at += cursor[at] == '\\' ? 2 : 1) {
    BufferBytes(at + 1);
    if (at >= Rest().size() || cursor[at] == '"') {
      return;
    }
  }
}

void Reader::BufferNumber() {
  size_t scanned = 0;
  while (Rest().find_first_not_of("0123456789+-.eE", scanned) == std::string_view::npos) {
    scanned = Rest().size();
    if (!Refill()) {
      return;
    }
  }
}

inline int Reader::NextByte() {
  if (cursor != end && *cursor > ' ') {
    return *cursor;
  }
  return NextByteAfterSpace();
}

int Reader::NextByteAfterSpace() {
  do {
    cursor = std::find_if_not(cursor, end, IsSpace);
  } while (cursor == end && Refill());
  return cursor == end ? End : static_cast<unsigned char>(*cursor);
}

Kind Reader::Peek() {
  int byte = NextByte();
  switch (byte) {
    case '{':
      return Kind::Object;
    case '[':
      return Kind::Array;
    case '"':
      return Kind::String;
    case 't':
    case 'f':
      return Kind::Bool;
    case 'n':
      return Kind::Null;
    default:
      if (byte == '-' || (byte >= '0' && byte <= '9')) {
        return Kind::Number;
      }
      FailExpecting("a value");
      return Kind::Null;
  }
}

bool Reader::Expect(Kind kind) {
  Kind found = Peek();
  if (found != kind) {
    Fail(text::Format("expected %s, found %s", KindName(kind), KindName(found)));
  }
  return !Failed();
}

void Reader::TakeWord(std::string_view word) {
  BufferBytes(word.size());
  for (char letter : word) {
    if (cursor == end || *cursor != letter) {
      FailExpecting(word);
      return;
    }
    ++cursor;
  }
}

bool Reader::SkipNull() {
  if (NextByte() != 'n') {
    return false;
  }
  TakeWord("null");
  return !Failed();
}

bool Reader::ReadBool() {
  if (!Expect(Kind::Bool)) {
    return false;
  }
  bool value = *cursor == 't';
  TakeWord(value ? "true" : "false");
  return value && !Failed();
}

std::string_view Reader::ReadString() {
  return Expect(Kind::String) ? TakeString() : "";
}

inline std::string_view Reader::TakeString() {
  const char* stop = SkipOrdinary(cursor + 1, end);
  if (source != nullptr && (stop == end || *stop != '"')) {
    BufferString();
    if (Failed()) {
      return {};
    }
    stop = SkipOrdinary(cursor + 1, end);
  }
  const char* first = cursor + 1;
  cursor = stop;
  if (cursor != end && *cursor == '"') {
    return {first, cursor++};
  }
  return TakeUnusualString(first);
}

std::string_view Reader::TakeUnusualString(const char* first) {
  unescaped.assign(first, cursor);
  while (cursor != end && static_cast<unsigned char>(*cursor) >= ' ') {
    if (*cursor == '"') {
      ++cursor;
      return unescaped;
    }
    if (*cursor == '\\') {
      TakeEscape();
    } else {
      auto [rune, size] = text::DecodeRune(Rest());
      text::AppendRune(unescaped, rune);
      cursor += size;
    }
    const char* run = std::exchange(cursor, SkipOrdinary(cursor, end));
    unescaped.append(run, static_cast<size_t>(cursor - run));
  }
  FailExpecting("the string's closing quote");
  return {};
}

void Reader::TakeEscape() {
  constexpr std::string_view Letters = "\"\\/bfnrt";
  constexpr std::string_view Meanings = "\"\\/\b\f\n\r\t";
  if (size_t index = Rest().size() < 2 ? Letters.npos : Letters.find(cursor[1]); index != Letters.npos) {
    unescaped += Meanings[index];
    cursor += 2;
    return;
  }
  std::optional<char32_t> rune = LeadingCodeUnit(Rest());
  if (!rune) {
    Fail("invalid escape in string");
    return;
  }
  cursor += 6;
  if (IsHighSurrogate(*rune) && IsLowSurrogate(LeadingCodeUnit(Rest()).value_or(0))) {
    rune = 0x10000 + ((*rune - 0xD800) << 10) + (*LeadingCodeUnit(Rest()) - 0xDC00);
    cursor += 6;
  }
  text::AppendRune(unescaped, *rune);
}

std::string_view Reader::ReadNumber() {
  return Expect(Kind::Number) ? TakeNumber() : "";
}

std::string_view Reader::TakeNumber() {
  size_t length = NumberLength(Rest());
  if (source != nullptr && (length == 0 || length == Rest().size())) {
    BufferNumber();
    length = NumberLength(Rest());
  }
  if (length == 0) {
    Fail("invalid number");
  }
  const char* first = std::exchange(cursor, cursor + length);
  return {first, length};
}

int64_t Reader::ReadInt64() {
  const Result<int64_t> number = text::ParseInt(ReadNumber());
  if (!number) {
    Fail("number is not a 64-bit integer");
  }
  return number.Or(0);
}

double Reader::ReadDouble() {
  const Result<double> number = text::ParseFloat(ReadNumber());
  if (!number) {
    Fail("number out of range");
  }
  return number.Or(0);
}

void Reader::BeginObject() {
  Open(Kind::Object);
}

void Reader::BeginArray() {
  Open(Kind::Array);
}

void Reader::Open(Kind kind) {
  if (!Expect(kind)) {
    return;
  }
  if (++depth > MaxDepth) {
    Fail(text::Format("nested deeper than %d levels", MaxDepth));
    return;
  }
  ++cursor;
  beforeFirst = true;
}

inline bool Reader::NextElement(char closing) {
  int byte = NextByte();
  bool first = std::exchange(beforeFirst, false);
  if (byte == closing) {
    ++cursor;
    --depth;
    return false;
  }
  if (first && byte != End) {
    return true;
  }
  if (byte != ',') {
    FailExpecting(closing == '}' ? R"("," or "}")" : R"("," or "]")");
    return false;
  }
  ++cursor;
  return true;
}

bool Reader::NextItem() {
  return NextElement(']');
}

std::optional<std::string_view> Reader::NextKey() {
  if (!NextElement('}')) {
    return std::nullopt;
  }
  if (NextByte() != '"') {
    FailExpecting("a key");
    return std::nullopt;
  }
  std::string_view key = TakeString();
  if (source != nullptr) {
    // Looking for the colon may move the window.
    key = streamedKey.assign(key);
  }
  if (NextByte() != ':') {
    FailExpecting(R"(":")");
    return std::nullopt;
  }
  ++cursor;
  return key;
}

Value Reader::ReadValue() {
  switch (Peek()) {
    case Kind::Object:
      return ReadObject();
    case Kind::Array:
      return ReadArray();
    case Kind::String:
      return TakeString();
    case Kind::Bool:
      return ReadBool();
    case Kind::Number:
      if (numbers == Numbers::Double) {
        return ReadDouble();
      }
      if (std::string_view literal = TakeNumber(); !literal.empty()) {
        return Value::Number(literal);
      }
      return {};
    case Kind::Null:
      SkipNull();
  }
  return {};
}

Value Reader::ReadArray() {
  size_t first = items.size();
  BeginArray();
  while (NextItem()) {
    items.push_back(ReadValue());
  }
  Value array = Value::TakeItems(std::span(items).subspan(first));
  items.resize(first);
  return array;
}

Value Reader::ReadObject() {
  size_t first = members.size();
  BeginObject();
  while (std::optional<std::string_view> key = NextKey()) {
    size_t index = members.size();
    members.emplace_back(*key, nullptr);
    Value value = ReadValue();
    members[index].value = std::move(value);
  }
  Value object = Value::TakeMembers(std::span(members).subspan(first));
  members.erase(members.begin() + static_cast<ptrdiff_t>(first), members.end());
  return object;
}

void Reader::Skip() {
  switch (Peek()) {
    case Kind::Object:
      for (BeginObject(); NextKey();) {
        Skip();
      }
      break;
    case Kind::Array:
      for (BeginArray(); NextItem();) {
        Skip();
      }
      break;
    case Kind::String:
      TakeString();
      break;
    case Kind::Number:
      TakeNumber();
      break;
    case Kind::Bool:
      ReadBool();
      break;
    case Kind::Null:
      SkipNull();
  }
}

std::string_view Reader::ReadRaw() {
  NextByte();
  keepFrom = cursor;
  Skip();
  std::string_view raw(std::exchange(keepFrom, nullptr), cursor);
  return Failed() ? "" : raw;
}

bool Reader::AtEnd() {
  return NextByte() == End;
}

void Reader::ExpectEnd() {
  if (!AtEnd()) {
    FailExpecting("nothing after the value");
  }
}

Result<Value> Parse(std::string_view text, Numbers numbers) {
  Reader reader(text, numbers);
  if (reader.AtEnd()) {
    return ErrEmpty;
  }
  Value value = reader.ReadValue();
  reader.ExpectEnd();
  TRY(reader.Status());
  return value;
}

Result<> Validate(std::string_view text) {
  Reader reader(text);
  if (reader.AtEnd()) {
    return ErrEmpty;
  }
  reader.Skip();
  reader.ExpectEnd();
  return reader.Status();
}

}  // namespace lumeris::json

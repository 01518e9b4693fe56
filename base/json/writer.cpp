/*
 * Builds JSON text in a string used as a raw buffer: `used` marks the end of the text, while the
 * string's size is the room that may be filled. Each value passes through Separate, which tells
 * from `place` whether a comma or line break is due, then asks Room for space and moves `used` on.
 * With a sink, Grow hands over the text once enough has gathered and Finish sends the rest;
 * without one, Finish cuts the string to `used` and moves it out. After a failure the calls still
 * work on the buffer, but nothing more reaches the sink.
 */
#include "base/json/writer.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstring>

#include "base/io/io.h"
#include "base/json/reader.h"
#include "base/os/memory.h"
#include "base/text/ascii.h"
#include "base/text/numbers.h"
#include "base/text/utf8.h"

namespace lumeris::json {
namespace {

// Looked at only when the room runs out, so the pieces handed to a sink can be longer than this.
constexpr size_t FlushSize = 32 * 1024;
// 18446744073709551615 has 20 digits; -9223372036854775808 has 19 and its sign.
constexpr size_t MaxIntegerLength = 20;

// Whatever was read must be writable again inside some records; deeper is a cycle.
constexpr size_t MaxWriteDepth = MaxDepth + 100;

constexpr char32_t LineSeparator = 0x2028;
constexpr char32_t ParagraphSeparator = 0x2029;

using ByteSet = std::array<bool, 256>;

constexpr bool IsMarkup(char byte) {
  return byte == '<' || byte == '>' || byte == '&';
}

// Marks the bytes that PutQuoted copies without a closer look. Control characters stay unmarked
// for each escaping; bytes from 0x80 on are marked only for `Plain`, so the other two decode them
// in PutSpecial.
constexpr ByteSet CopiedBytes(Escaping escaping) {
  ByteSet copied{};
  for (size_t byte = ' '; byte < (escaping == Escaping::Plain ? 0x100 : 0x80); ++byte) {
    copied[byte] = byte != '"' && byte != '\\' && !(escaping == Escaping::Html && IsMarkup(static_cast<char>(byte)));
  }
  return copied;
}

// Indexed by the value of Escaping, so the order here must be that of the enum.
constexpr ByteSet Copied[] = {CopiedBytes(Escaping::Html), CopiedBytes(Escaping::Unicode),
                              CopiedBytes(Escaping::Plain)};

/// The first byte of U+2028 and U+2029 in UTF-8.
constexpr char SeparatorByte = '\xe2';

constexpr auto DigitPairs = [] {
  std::array<std::array<char, 2>, 100> pairs{};
  for (size_t number = 0; number < pairs.size(); ++number) {
    pairs[number] = {static_cast<char>('0' + number / 10), static_cast<char>('0' + number % 10)};
  }
  return pairs;
}();

/// Times are long numbers, and half of what a query answers. The library's loop makes each division wait for the one
/// before; those of a group of eight digits run side by side.
char* WriteDigits(char* out, uint64_t value) {
  constexpr uint32_t Group = 100'000'000;
  // Only the leading group goes through to_chars, which leaves out its zeros.
  if (value < Group) {
    return std::to_chars(out, out + 8, static_cast<uint32_t>(value)).ptr;
  }
  // The higher digits come first, then this group with all its zeros: 1234500000067 splits into
  // 12345 and 67, written as "12345" and "00000067".
  out = WriteDigits(out, value / Group);
  const auto group = static_cast<uint32_t>(value % Group);
  const uint32_t high = group / 10'000;
  const uint32_t low = group % 10'000;
  std::memcpy(out, &DigitPairs[high / 100], 2);
  std::memcpy(out + 2, &DigitPairs[high % 100], 2);
  std::memcpy(out + 4, &DigitPairs[low / 100], 2);
  std::memcpy(out + 6, &DigitPairs[low % 100], 2);
  return out + 8;
}

/// The length of the string literal that valid JSON text starts with.
size_t LiteralLength(std::string_view json) {
  // Starts behind the opening quote. A backslash takes the next byte with it, so `\"` does not end
  // the literal. There is no check for the end of the text: Raw validates it before.
  size_t at = 1;
  while (json[at] != '"') {
    at += json[at] == '\\' ? 2 : 1;
  }
  return at + 1;
}

}  // namespace

Writer::Writer(WriteOptions options) : options(options) {}

// Only a pointer to the sink is kept, so the sink must outlive the writer's last call.
Writer::Writer(io::Writer& sink, WriteOptions options) : options(options), sink(&sink) {}

// The pointer holds until the next call of Room, since growing can move the buffer. Callers fill
// the bytes and then advance `used` themselves.
inline char* Writer::Room(size_t count) {
  if (buffer.size() - used < count) {
    Grow(count);
  }
  return buffer.data() + used;
}

void Writer::Grow(size_t count) {
  // Flush sets `used` back to 0, so the present buffer is often large enough without growing.
  if (sink != nullptr && used >= FlushSize) {
    Flush();
    if (buffer.size() >= count) {
      return;
    }
  }
  // At least doubling keeps the copying in proportion to the text; `used + count` covers a single
  // piece larger than that.
  const size_t size = std::max({size_t{256}, used + count, 2 * buffer.size()});
  // Cut to the text first, so that a move to larger storage has no unused tail to carry along.
  buffer.resize(used);
  os::ReserveToFill(buffer, size);
  buffer.resize_and_overwrite(size, [size](char*, size_t) { return size; });
}

void Writer::Reserve(size_t count) {
  if (sink == nullptr) {
    Room(count);
  }
}

void Writer::Flush() {
  // A failed writer sends nothing more, yet `used` is reset all the same, so the buffer does not
  // keep growing.
  if (!Failed()) {
    if (Result<> written = sink->Write({buffer.data(), used}); !written) {
      Fail(written.Err());
    }
  }
  used = 0;
}

inline void Writer::Put(char byte) {
  *Room(1) = byte;
  ++used;
}

// The bytes must not lie in this writer's own buffer, which Room may move before they are copied.
inline void Writer::Put(std::string_view bytes) {
  bytes.copy(Room(bytes.size()), bytes.size());
  used += bytes.size();
}

void Writer::BreakLine() {
  Put('\n');
  std::fill_n(Room(2 * depth), 2 * depth, ' ');
  used += 2 * depth;
}

// After a value comes a comma, after an opening bracket only the line break, and after a key or at
// the very start neither. Keys pass through here too. `place` is set as if a plain value followed;
// Open and EndKey correct it afterwards.
inline void Writer::Separate() {
  if (place == Place::AfterValue) {
    Put(',');
  }
  if (options.Indent && place != Place::BeforeValue) {
    BreakLine();
  }
  place = Place::AfterValue;
}

Writer& Writer::Token(std::string_view text) {
  Separate();
  Put(text);
  return *this;
}

Writer& Writer::Open(char bracket) {
  Separate();
  Put(bracket);
  place = Place::BeforeFirst;
  // The failure is only recorded: the bracket is written and the level counted, so the matching
  // Close still balances. Write sees it through Failed and descends no further.
  if (++depth > MaxWriteDepth) {
    Fail(errors::Format("json: nested deeper than %d levels", MaxWriteDepth));
  }
  return *this;
}

Writer& Writer::Close(char bracket) {
  // `depth` is unsigned and must not go below 0. Which kind of bracket was opened is not recorded,
  // so pairing them is up to the caller.
  if (depth == 0) {
    errors::Fail("json: nothing is open that could be closed");
  }
  // Lowered before the line break, so the bracket is indented like the line that opened it.
  --depth;
  // In an empty object or array `place` is still BeforeFirst, which keeps `{}` and `[]` on one
  // line.
  if (options.Indent && place == Place::AfterValue) {
    BreakLine();
  }
  Put(bracket);
  place = Place::AfterValue;
  return *this;
}

Writer& Writer::BeginObject() {
  return Open('{');
}

Writer& Writer::EndObject() {
  return Close('}');
}

Writer& Writer::BeginArray() {
  return Open('[');
}

Writer& Writer::EndArray() {
  return Close(']');
}

Writer& Writer::Key(std::string_view key) {
  return Key(key, options.Escape);
}

Writer& Writer::Key(std::string_view key, Escaping escaping) {
  String(key, escaping);
  EndKey();
  return *this;
}

inline void Writer::EndKey() {
  Put(':');
  if (options.Indent) {
    Put(' ');
  }
  place = Place::BeforeValue;
}

Writer& Writer::Null() {
  return Token("null");
}

Writer& Writer::Bool(bool value) {
  return Token(value ? "true" : "false");
}

/// `print` is given room for the longest text, and returns where its own ends.
template <class Printer>
inline Writer& Writer::PutNumber(size_t longest, Printer print) {
  // Must come before Room: it writes to the buffer itself and could move it.
  Separate();
  char* out = Room(longest);
  used += static_cast<size_t>(print(out) - out);
  return *this;
}

Writer& Writer::Int(int64_t value) {
  if (value >= 0) {
    return Uint(static_cast<uint64_t>(value));
  }
  return PutNumber(MaxIntegerLength, [=](char* out) {
    *out = '-';
    // Negated as unsigned, because the lowest int64_t has no positive counterpart: 0 - 2^63 gives
    // 9223372036854775808 here.
    return WriteDigits(out + 1, 0 - static_cast<uint64_t>(value));
  });
}

Writer& Writer::Uint(uint64_t value) {
  return PutNumber(MaxIntegerLength, [=](char* out) { return WriteDigits(out, value); });
}

Writer& Writer::Double(double value) {
  return Double(value, text::FloatLayout::Json);
}

Writer& Writer::Float(float value) {
  return Float(value, text::FloatLayout::Json);
}

Writer& Writer::Double(double value, text::FloatLayout layout) {
  if (!std::isfinite(value)) {
    Fail(errors::Format("json: unsupported value: %v", value));
    // A null takes the value's place, so a key before it is not left without one.
    return Null();
  }
  return PutNumber(text::MaxFloatLength, [=](char* out) { return text::WriteFloat(out, value, layout); });
}

Writer& Writer::Float(float value, text::FloatLayout layout) {
  if (!std::isfinite(value)) {
    return Double(value);
  }
  return PutNumber(text::MaxFloatLength, [=](char* out) { return text::WriteFloat(out, value, layout); });
}

Writer& Writer::Number(std::string_view literal) {
  return Token(literal);
}

Writer& Writer::String(std::string_view text) {
  return String(text, options.Escape);
}

Writer& Writer::String(std::string_view text, Escaping escaping) {
  Separate();
  PutQuoted(text, escaping);
  return *this;
}

void Writer::PutQuoted(std::string_view text, Escaping escaping) {
  const ByteSet& copied = Copied[std::to_underlying(escaping)];
  Put('"');
  while (true) {
    // Room for the whole rest is made at once, so the loop below stores without checks. It is
    // asked for again in each round, since PutSpecial may have moved the buffer. For `a"b` the
    // rounds write `a`, then `\"`, then `b`.
    char* out = Room(text.size());
    size_t run = 0;
    for (; run < text.size() && copied[static_cast<unsigned char>(text[run])]; ++run) {
      out[run] = text[run];
    }
    used += run;
    if (run == text.size()) {
      break;
    }
    text.remove_prefix(run);
    text.remove_prefix(PutSpecial(text));
  }
  Put('"');
}

/// Writes the character at the start of the text and returns its length.
size_t Writer::PutSpecial(std::string_view rest) {
  // The two strings match by index: the line feed at 2 is written as a backslash and `n`.
  constexpr std::string_view Meanings = "\"\\\n\r\t";
  constexpr std::string_view Letters = "\"\\nrt";
  if (size_t index = Meanings.find(rest[0]); index != std::string_view::npos) {
    Put('\\');
    Put(Letters[index]);
    return 1;
  }
  auto [rune, size] = text::DecodeRune(rest);
  // A size of 1 means a control character, markup or a byte that is not UTF-8, as plain ASCII
  // never gets here. Longer characters are copied, except for the two separators.
  if (size == 1 || rune == LineSeparator || rune == ParagraphSeparator) {
    PutUnicodeEscape(rune);
  } else {
    Put(rest.substr(0, size));
  }
  return size;
}

void Writer::PutUnicodeEscape(char32_t code) {
  Put("\\u");
  for (int shift = 12; shift >= 0; shift -= 4) {
    Put(text::LowerHexDigit(code >> shift));
  }
}

Writer& Writer::Write(const Value& value) {
  switch (value.tag) {
    case Value::Tag::Null:
      return Null();
    case Value::Tag::False:
    case Value::Tag::True:
      return Bool(value.tag == Value::Tag::True);
    case Value::Tag::Int:
      return Int(value.Load<int64_t>());
    case Value::Tag::Uint:
      return Uint(value.Load<uint64_t>());
    case Value::Tag::Double:
      return Double(value.Load<double>());
    case Value::Tag::ShortNumber:
    case Value::Tag::LongNumber:
      // Written as the text it was kept in, so no digits are lost by way of a double.
      return Token(value.Text());
    case Value::Tag::ShortString:
    case Value::Tag::LongString:
      return String(value.Text());
    case Value::Tag::Array:
      BeginArray();
      for (const Value& item : value.Items()) {
        // Once failed, the loop runs out without descending, and the closing bracket still
        // restores `depth`.
        if (!Failed()) {
          Write(item);
        }
      }
      return EndArray();
    case Value::Tag::Object:
      BeginObject();
      for (const Member& member : value.Members()) {
        if (!Failed()) {
          Key(member.Key()).Write(member.GetValue());
        }
      }
      return EndObject();
  }
  return *this;
}

Writer& Writer::Raw(std::string_view json) {
  // The loop below does no syntax checks of its own and relies on this one, which also comes
  // before anything is written.
  if (Result<> valid = Validate(json); !valid) {
    Fail(errors::Format("json: invalid raw value: %w", valid.Err()));
    return Null();
  }
  while (!json.empty()) {
    size_t length = 1;
    switch (json[0]) {
      case '{':
      case '[':
        Open(json[0]);
        break;
      case '}':
      case ']':
        Close(json[0]);
        break;
      case ':':
        EndKey();
        break;
      case '"':
        length = LiteralLength(json);
        Separate();
        PutRawString(json.substr(0, length));
        break;
      default:
        // A comma or white space gives a word of length 0 and is dropped, as Separate and EndKey
        // write their own. Other words, such as `12.5` or `true`, run to the next delimiter or the
        // end.
        if (size_t word = std::min(json.find_first_of(",]} \t\r\n"), json.size()); word > 0) {
          length = word;
          Token(json.substr(0, length));
        }
    }
    json.remove_prefix(length);
  }
  return *this;
}

bool Writer::Verbatim(std::string_view json) {
  if (!Validate(json)) {
    return false;
  }
  Token(json);
  return true;
}

Writer& Writer::Splice(std::string_view finished) {
  return Token(finished);
}

void Writer::PutRawString(std::string_view literal) {
  if (options.Escape != Escaping::Html) {
    Put(literal);
    return;
  }
  while (true) {
    // Backslashes are not searched for, so existing escapes pass unchanged. The separators' first
    // byte also starts other characters, such as the euro sign (e2 82 ac), so only decoding tells
    // them apart.
    const size_t run =
        std::ranges::find_if(literal, [](char byte) { return IsMarkup(byte) || byte == SeparatorByte; }) -
        literal.begin();
    Put(literal.substr(0, run));
    literal.remove_prefix(run);
    if (literal.empty()) {
      return;
    }
    const auto [rune, size] = text::DecodeRune(literal);
    if (IsMarkup(literal[0]) || rune == LineSeparator || rune == ParagraphSeparator) {
      PutUnicodeEscape(rune);
    } else {
      Put(literal.substr(0, size));
    }
    literal.remove_prefix(size);
  }
}

void Writer::Fail(Error error) {
  if (!Failed()) {
    failure = std::move(error);
  }
}

Result<std::string> Writer::Finish() {
  if (sink != nullptr) {
    // Comes before the status is read, as this last write can fail too.
    Flush();
  }
  TRY(Status());
  // Cuts off the room that was never filled. With a sink `used` is 0 by now and the string comes
  // out empty.
  buffer.resize(std::exchange(used, 0));
  return std::move(buffer);
}

std::string Quote(std::string_view text, Escaping escaping) {
  // Without a sink and with a single string, nothing here calls Fail.
  return MUST(Writer({.Escape = escaping}).String(text).Finish());
}

}  // namespace lumeris::json

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"
#include "base/json/value.h"

namespace lumeris::io {
class Reader;
}

namespace lumeris::json {

/// How deep arrays and objects from outside may nest.
inline constexpr size_t MaxDepth = 1000;

/// The input held nothing but white space.
inline constexpr errors::Named ErrEmpty{"unexpected end of JSON input"};

/// How the numbers of dynamic values are held: as their text, or as doubles.
enum class Numbers : uint8_t { Literal, Double };

/// Reads JSON token by token. The first failure sticks: it says what is wrong and at which line and column, every later
/// call returns an empty value, and loops end. For one thread at a time.
///
///   reader.BeginObject();
///   while (auto key = reader.NextKey()) {
///     if (*key == "id") { id = reader.ReadInt64(); } else { reader.Skip(); }
///   }
///   TRY(reader.Status());
///
/// A view that it returns lasts until the next call. In strings, bytes that are not UTF-8 and lone
/// surrogates become U+FFFD.
class Reader {
 public:
  /// The text must outlive the reader.
  explicit Reader(std::string_view text, Numbers numbers = Numbers::Literal);
  /// Reads the stream piece by piece, as far as the tokens asked for need.
  explicit Reader(io::Reader& source, Numbers numbers = Numbers::Literal);
  Reader(const Reader&) = delete;
  Reader& operator=(const Reader&) = delete;

  /// The kind of the next value. If none comes, that is a failure, and after a failure this is null.
  Kind Peek();

  /// Takes the next value if it is null.
  bool SkipNull();
  bool ReadBool();
  std::string_view ReadString();
  /// A number's text.
  std::string_view ReadNumber();
  /// Fractions, exponents and numbers out of range are failures.
  int64_t ReadInt64();
  double ReadDouble();

  void BeginObject();
  /// The next key, whose value must then be read or skipped; nothing at the object's end.
  std::optional<std::string_view> NextKey();
  void BeginArray();
  /// Whether another item comes, which must then be read or skipped.
  bool NextItem();

  /// These take one whole value of any kind. `ReadRaw` returns a part of the text that the reader was given, if any.
  Value ReadValue();
  std::string_view ReadRaw();
  void Skip();

  /// Whether only white space is left.
  bool AtEnd();
  void ExpectEnd();

  /// Fails with the message and the present position.
  void Fail(std::string_view message);
  /// Fails with the error as it is.
  void Fail(Error error);
  bool Failed() const { return failure.has_value(); }
  Result<> Status() const;

  Numbers NumberMode() const { return numbers; }

 private:
  static constexpr int End = -1;

  struct Position {
    size_t line = 1;
    size_t column = 1;

    void Advance(std::string_view text);
  };

  std::string_view Rest() const { return {cursor, end}; }
  int NextByte();
  int NextByteAfterSpace();
  bool Refill();
  void BufferBytes(size_t count);
  void BufferString();
  void BufferNumber();
  void FailExpecting(std::string_view expected);
  bool Expect(Kind kind);
  void TakeWord(std::string_view word);
  void Open(Kind kind);
  bool NextElement(char closing);
  std::string_view TakeString();
  std::string_view TakeUnusualString(const char* first);
  void TakeEscape();
  std::string_view TakeNumber();
  Value ReadArray();
  Value ReadObject();

  const char* start;
  const char* cursor;
  const char* end;
  Numbers numbers;
  size_t depth = 0;
  bool beforeFirst = false;
  std::optional<Error> failure;
  std::string unescaped;

  // The elements of all containers that `ReadValue` has open.
  std::vector<Value> items;
  std::vector<Member> members;

  // Only for streams: the window onto the input, and what it must keep when it moves on.
  io::Reader* source = nullptr;
  std::string window;
  Position windowPosition;
  const char* keepFrom = nullptr;
  std::string streamedKey;
};

/// Reads a text that is exactly one JSON value.
Result<Value> Parse(std::string_view text, Numbers numbers = Numbers::Literal);

/// Checks that a text is exactly one JSON value.
Result<> Validate(std::string_view text);

}  // namespace lumeris::json

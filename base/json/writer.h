#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/errors/result.h"
#include "base/json/value.h"

namespace lumeris::io {
class Writer;
}

namespace lumeris::text {
enum class FloatLayout;
}

namespace lumeris::json {

/// Which characters of a string are written as escapes. Quotes, backslashes and control characters
/// always are.
enum class Escaping : uint8_t {
  /// Also < > & U+2028 U+2029, and each byte that is not UTF-8 as \ufffd. Safe inside a script.
  Html,
  /// Like `Html`, but < > & stay: for log lines and other text that no browser sees.
  Unicode,
  /// Nothing more: all other bytes are copied.
  Plain,
};

struct WriteOptions {
  Escaping Escape = Escaping::Html;
  /// Every member and item on a line of its own, two spaces for each level.
  bool Indent = false;
};

/// Writes one JSON value token by token; commas, colons and indentation are its business. The first
/// failure sticks and is reported by `Finish`. For one thread at a time.
///
///   writer.BeginObject().Key("id").Int(7).EndObject();
class Writer {
 public:
  explicit Writer(WriteOptions options = {});
  /// Hands its text to the sink whenever some has gathered, and the rest in `Finish`.
  explicit Writer(io::Writer& sink, WriteOptions options = {});

  Writer& BeginObject();
  Writer& Key(std::string_view key);
  /// With another escaping than the writer's own.
  Writer& Key(std::string_view key, Escaping escaping);
  Writer& EndObject();
  Writer& BeginArray();
  Writer& EndArray();

  Writer& Null();
  Writer& Bool(bool value);
  Writer& Int(int64_t value);
  Writer& Uint(uint64_t value);
  /// NaN and the infinities are failures.
  Writer& Double(double value);
  Writer& Float(float value);
  /// In another layout than the browsers'.
  Writer& Double(double value, text::FloatLayout layout);
  Writer& Float(float value, text::FloatLayout layout);
  /// A number given as its text, which the caller vouches for.
  Writer& Number(std::string_view literal);
  Writer& String(std::string_view text);
  Writer& String(std::string_view text, Escaping escaping);
  Writer& Write(const Value& value);
  /// Finished JSON text, which is checked and given this writer's white space. Numbers, the order
  /// of keys and existing escapes stay.
  Writer& Raw(std::string_view json);
  /// Copies the text byte for byte if it is one JSON value. Otherwise writes nothing and returns false.
  [[nodiscard]] bool Verbatim(std::string_view json);
  /// Copies what another writer has finished, without a check: how a value gets options of its own.
  Writer& Splice(std::string_view finished);

  /// Makes room for this many further bytes at once. Does nothing with a sink.
  void Reserve(size_t count);

  void Fail(Error error);
  /// Also true once the nesting is deeper than any value without a cycle, so that walks can stop.
  bool Failed() const { return failure.has_value(); }
  Result<> Status() const { return failure ? Result<>(*failure) : Result<>(); }

  /// The text written (empty with a sink), or the first failure. Call it once, at the end.
  Result<std::string> Finish();

 private:
  char* Room(size_t count);
  void Grow(size_t count);
  void Put(char byte);
  void Put(std::string_view bytes);
  void Flush();
  void BreakLine();
  void Separate();
  Writer& Token(std::string_view text);
  Writer& Open(char bracket);
  Writer& Close(char bracket);
  void EndKey();
  template <class Printer>
  Writer& PutNumber(size_t longest, Printer print);
  void PutQuoted(std::string_view text, Escaping escaping);
  size_t PutSpecial(std::string_view rest);
  void PutUnicodeEscape(char32_t code);
  void PutRawString(std::string_view literal);

  enum class Place : uint8_t { BeforeValue, BeforeFirst, AfterValue };

  WriteOptions options;
  io::Writer* sink = nullptr;
  std::string buffer;
  size_t used = 0;
  size_t depth = 0;
  Place place = Place::BeforeValue;
  std::optional<Error> failure;
};

/// The text as a JSON string.
std::string Quote(std::string_view text, Escaping escaping = Escaping::Html);

}  // namespace lumeris::json

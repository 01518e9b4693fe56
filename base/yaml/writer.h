#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "base/errors/result.h"

namespace lumeris::json {
class Value;
}

namespace lumeris::yaml {

class Node;

/// Writes one document token by token. In a mapping, keys and values take turns, and a key may be anything. The first
/// failure sticks and is reported by `Finish`. For one thread at a time.
///
///   writer.BeginMapping().Text("id").Int(7).EndMapping();
class Writer {
 public:
  Writer();
  Writer(const Writer&) = delete;
  Writer& operator=(const Writer&) = delete;
  ~Writer();

  /// If a sequence or mapping comes next, it goes on one line with all that it holds: [a, {b: 1}].
  Writer& Flow();

  Writer& BeginMapping();
  Writer& EndMapping();
  Writer& BeginSequence();
  Writer& EndSequence();

  Writer& Null();
  Writer& Bool(bool value);
  Writer& Int(int64_t value);
  Writer& Uint(uint64_t value);
  Writer& Double(double value);
  /// In quotes if any reader could take it for something else than a text. Several lines become a block where that
  /// keeps every character. What is not UTF-8 is a failure.
  Writer& Text(std::string_view text);
  /// Plain, for values that have a notation of their own, such as times.
  Writer& Plain(std::string_view text);

  Writer& Write(const json::Value& value);
  /// Keeps the order of the entries. Numbers and words are written anew, so that they mean the same to any reader.
  Writer& Write(const Node& node);

  void Fail(Error error);
  /// Also true once the nesting is deeper than `Parse` allows, so that walks can stop.
  bool Failed() const;
  Result<> Status() const;

  /// The text written, or the first failure. Call it once, at the end.
  Result<std::string> Finish();

 private:
  struct Emitter;

  const std::unique_ptr<Emitter> emitter;
};

}  // namespace lumeris::yaml

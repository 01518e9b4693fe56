#pragma once

// JSON from and to described types (base/records). Tags are "key", "key,omitempty", ",inline" and "-".
//
// Writing. Fields come in their declared order, those of base classes inline; map keys in ascending byte order.
// "omitempty" leaves out false, 0, empty texts, lists and maps, absent optionals and opaque values that are zero, but
// never a record or a time. An absent optional is null, and so is an empty list or map with `emptyAsNull`. Bytes are
// padded base64, times RFC 3339, durations nanoseconds.
//
// Reading. What the input does not mention stays as it is. Keys match exactly, or else in any letter case; unknown ones
// are skipped. Null empties an optional, a list or a map and leaves anything else alone; of an optional in an optional
// it sets only the outer, which tells null from absent. Lists are replaced, maps added to. A value of the wrong kind
// is an error that names its path, but the rest is still read.
//
// Hooks. A type with `Result<> WriteJSON(Writer&) const` or `Result<> ReadJSON(Reader&)` writes or reads exactly one
// value itself, null included; an error of the hook ends the work and is handed on unchanged.

#include <string>
#include <string_view>

#include "base/errors/result.h"
#include "base/json/reader.h"
#include "base/json/value.h"
#include "base/json/writer.h"
#include "base/records/records.h"

namespace lumeris::json {

/// What to write: made implicitly from any described value, or from a reference to one.
struct Source : records::ConstRef {
  template <class T>
  Source(const T& value) : ConstRef(To(value)) {}
  Source(records::ConstRef ref) : ConstRef(ref) {}
  Source(records::Ref ref) : ConstRef(ref) {}
};

/// What to read into: made implicitly from any described variable, or from a reference to one.
struct Target : records::Ref {
  template <class T>
    requires(!std::is_base_of_v<records::Ref, T>)
  Target(T& value) : Ref(To(value)) {}
  Target(records::Ref ref) : Ref(ref) {}
};

/// The JSON text of a value, without a final line feed.
Result<std::string> Marshal(Source source, WriteOptions options = {});

/// Reads a text that is exactly one JSON value.
Result<> Unmarshal(std::string_view text, Target target, Numbers numbers = Numbers::Literal);

template <class T>
Result<T> Unmarshal(std::string_view text) {
  T value{};
  TRY(Unmarshal(text, value));
  return value;
}

/// Reads the first value of a stream and does not look at what follows. `ErrEmpty` when there is none.
Result<> UnmarshalFirst(io::Reader& stream, Target target, Numbers numbers = Numbers::Literal);

/// A described value as a dynamic document of its own, and back.
Result<Value> ToValue(Source source);
Result<> FromValue(const Value& value, Target target);

/// One value within a larger text.
Result<> Write(Writer& writer, Source source);
Result<> Read(Reader& reader, Target target);

/// For hooks: the keys and values of a record's fields, into an object that the caller has begun.
Result<> WriteMembers(Writer& writer, Source record);

/// For hooks: one value, read as if the target's own type had no hook.
Result<> ReadWithoutHook(Reader& reader, Target target);

}  // namespace lumeris::json

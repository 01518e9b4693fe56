#pragma once

#include <string>
#include <string_view>

#include "base/records/records.h"

/// The binary encoding for plain records, without generated code and libprotobuf. The `protobuf` tags of a record's
/// fields are their numbers, in ascending order:
///
///   DESCRIBE(Receiver, FIELD(GroupName, .protobuf = 1), FIELD(Idx, .protobuf = 3), FIELD(Unknown));
///
/// Texts, bytes, numbers, booleans and 32-bit enumerations are left out when they are zero, optional records when they
/// are absent. Times are always written, and read as UTC. Lists hold records, or numbers in packed form. Texts may hold
/// any bytes.
namespace lumeris::protobuf {

/// The fields that a record's reader did not know, as they came. They are written back after the others.
struct UnknownFields : std::string {
  using basic_string::basic_string;
};
RECORD(UnknownFields);

Result<std::string> MarshalRecord(records::ConstRef record);

/// Adds to what the record holds: lists grow, other fields are replaced, optional records are read on top. After a
/// failure the record is to be thrown away.
Result<> UnmarshalRecord(std::string_view bytes, records::Ref record);

/// Fails only on a time outside the years 1 to 9999.
template <records::HasDescription T>
Result<std::string> Marshal(const T& record) {
  return MarshalRecord(records::ConstRef::To(record));
}

template <records::HasDescription T>
Result<T> Unmarshal(std::string_view bytes) {
  T record;
  TRY(UnmarshalRecord(bytes, records::Ref::To(record)));
  return record;
}

void AppendFrame(std::string& stream, std::string_view frame);

/// Appends the record to a stream, in which each record follows its length.
template <records::HasDescription T>
Result<> AppendToStream(std::string& stream, const T& record) {
  AppendFrame(stream, TRY(Marshal(record)));
  return {};
}

/// Takes records off the front of such a stream.
class StreamReader {
 public:
  explicit StreamReader(std::string_view stream) : rest(stream) {}

  /// The next record, or nothing at the end. A stream may also end after a length or inside it.
  template <class T>
  Result<std::optional<T>> Next() {
    const std::optional<std::string_view> frame = TRY(NextFrame());
    if (!frame) {
      return std::nullopt;
    }
    return TRY(Unmarshal<T>(*frame));
  }

 private:
  Result<std::optional<std::string_view>> NextFrame();

  std::string_view rest;
};

}  // namespace lumeris::protobuf

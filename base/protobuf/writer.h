#pragma once

#include <cstdint>
#include <string>
#include <string_view>

/// The binary encoding of Protocol Buffers, without generated code.
namespace lumeris::protobuf {

enum class WireType : uint8_t { Varint = 0, Fixed64 = 1, Delimited = 2, StartGroup = 3, EndGroup = 4, Fixed32 = 5 };

/// Whether a field that holds zero, false or no bytes is written. Members of a "oneof", optional fields and the
/// elements of a repeated field must be.
enum class IfZero : uint8_t { Omit, Write };

/// Seven bits to a byte, the lowest first. Also the length prefix of messages in a stream.
void AppendVarint(std::string& out, uint64_t value);

/// Writes one message, field by field in the order of the calls.
///
///   protobuf::Writer writer;
///   writer.String(1, name);
///   writer.Message(2, [&] { writer.Int(1, seconds); });
///   return std::move(writer).Finish();
class Writer {
 public:
  /// int32, int64 and enumerations.
  void Int(uint32_t field, int64_t value, IfZero ifZero = IfZero::Omit);
  /// uint32 and uint64.
  void Uint(uint32_t field, uint64_t value, IfZero ifZero = IfZero::Omit);
  void Bool(uint32_t field, bool value, IfZero ifZero = IfZero::Omit);
  void Fixed64(uint32_t field, uint64_t value, IfZero ifZero = IfZero::Omit);
  void Double(uint32_t field, double value, IfZero ifZero = IfZero::Omit);

  /// The bytes as they are.
  void Bytes(uint32_t field, std::string_view value, IfZero ifZero = IfZero::Omit);
  /// With what is not UTF-8 replaced: most readers refuse a whole message over one such byte.
  void String(uint32_t field, std::string_view value, IfZero ifZero = IfZero::Omit);

  /// A nested message of the fields that `writeFields` writes to this writer. It is written even when empty.
  template <class WriteFields>
  void Message(uint32_t field, const WriteFields& writeFields) {
    Key(field, WireType::Delimited);
    const size_t start = out.size();
    writeFields();
    InsertLength(start);
  }

  std::string Finish() && { return std::move(out); }

 private:
  void Key(uint32_t field, WireType type);
  void InsertLength(size_t start);

  std::string out;
};

}  // namespace lumeris::protobuf

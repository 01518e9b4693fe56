#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

/// The encodings of Thrift, without generated code.
namespace lumeris::thrift {

enum class Protocol : uint8_t { Binary, Compact };

/// Writes one struct, field by field. Inner structs are written first, by writers of their own with the same protocol,
/// so that a caller knows their sizes before it packs them.
class StructWriter {
 public:
  explicit StructWriter(Protocol protocol) : protocol(protocol) {}

  void Bool(int16_t field, bool value);
  /// Also enumerations.
  void I32(int16_t field, int32_t value);
  void I64(int16_t field, int64_t value);
  void Double(int16_t field, double value);
  /// With what is not UTF-8 replaced.
  void String(int16_t field, std::string_view value);
  void Struct(int16_t field, std::string_view written);
  void StructList(int16_t field, std::span<const std::string> written);

  std::string Finish() &&;

 private:
  struct Type;

  void FieldHeader(int16_t field, const Type& type);

  const Protocol protocol;
  int16_t lastField = 0;
  std::string out;
};

/// The message of the compact protocol that calls a one-way method. `arguments` is a struct with a field for each.
std::string CompactOnewayCall(std::string_view method, uint32_t sequence, std::string_view arguments);

}  // namespace lumeris::thrift

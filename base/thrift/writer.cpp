/*
 * Writes Thrift structs in the binary or the compact protocol by appending to one string. Each
 * field method has FieldHeader write the type and number, then appends the value in the form of
 * the protocol. FieldHeader remembers the last number, from which the compact protocol derives
 * short headers. Finish ends the struct, and the result can be nested in another writer or passed
 * to CompactOnewayCall.
 */
#include "base/thrift/writer.h"

#include <bit>

#include "base/text/byte_order.h"
#include "base/text/utf8.h"

namespace lumeris::thrift {
namespace {

using text::AppendVarint;

/// What the compact protocol can put into the upper half of a byte.
constexpr int MaxFieldDelta = 15;
// A 15 in the upper half says that the size follows as a varint.
constexpr size_t MaxShortListSize = 14;

/// Folds the sign into the lowest bit, so that small negative numbers stay short.
void AppendZigZag(std::string& out, int64_t value) {
  // Maps 0, -1, 1, -2 to 0, 1, 2, 3. The left shift is done unsigned so that it is defined for
  // INT64_MIN too; the right shift spreads the sign over all bits.
  AppendVarint(out, static_cast<uint64_t>(value) << 1 ^ static_cast<uint64_t>(value >> 63));
}

}  // namespace

/// The numbers of a type in the two protocols.
struct StructWriter::Type {
  char Binary;
  char Compact;

  static const Type True, False, I32, I64, Double, String, Struct, List;
};

// The compact protocol keeps the value of a bool in its type, so True and False differ only there.
constexpr StructWriter::Type StructWriter::Type::True{2, 1};
constexpr StructWriter::Type StructWriter::Type::False{2, 2};
constexpr StructWriter::Type StructWriter::Type::I32{8, 5};
constexpr StructWriter::Type StructWriter::Type::I64{10, 6};
constexpr StructWriter::Type StructWriter::Type::Double{4, 7};
constexpr StructWriter::Type StructWriter::Type::String{11, 8};
constexpr StructWriter::Type StructWriter::Type::Struct{12, 12};
constexpr StructWriter::Type StructWriter::Type::List{15, 9};

void StructWriter::Bool(int16_t field, bool value) {
  FieldHeader(field, value ? Type::True : Type::False);
  // In the compact protocol the header has already told the value, and a byte here would be read
  // as the next field.
  if (protocol == Protocol::Binary) {
    out += static_cast<char>(value);
  }
}

void StructWriter::I32(int16_t field, int32_t value) {
  FieldHeader(field, Type::I32);
  if (protocol == Protocol::Binary) {
    text::AppendBigEndian(out, static_cast<uint32_t>(value));
  } else {
    AppendZigZag(out, value);
  }
}

void StructWriter::I64(int16_t field, int64_t value) {
  FieldHeader(field, Type::I64);
  if (protocol == Protocol::Binary) {
    text::AppendBigEndian(out, static_cast<uint64_t>(value));
  } else {
    AppendZigZag(out, value);
  }
}

void StructWriter::Double(int16_t field, double value) {
  FieldHeader(field, Type::Double);
  if (protocol == Protocol::Binary) {
    text::AppendBigEndian(out, std::bit_cast<uint64_t>(value));
  } else {
    text::AppendLittleEndian(out, std::bit_cast<uint64_t>(value));
  }
}

void StructWriter::String(int16_t field, std::string_view value) {
  // Must come before the length is written, as it can change the size: "a\xff" grows from 2 bytes
  // to 4.
  const std::string valid = text::ToValidUtf8(value);
  FieldHeader(field, Type::String);
  if (protocol == Protocol::Binary) {
    text::AppendBigEndian(out, static_cast<uint32_t>(valid.size()));
  } else {
    AppendVarint(out, valid.size());
  }
  out += valid;
}

void StructWriter::Struct(int16_t field, std::string_view written) {
  FieldHeader(field, Type::Struct);
  // Goes in without a length, so it must come from Finish of a writer with the same protocol: its
  // stop byte is all that marks its end.
  out += written;
}

void StructWriter::StructList(int16_t field, std::span<const std::string> written) {
  FieldHeader(field, Type::List);
  if (protocol == Protocol::Binary) {
    out += Type::Struct.Binary;
    text::AppendBigEndian(out, static_cast<uint32_t>(written.size()));
  } else if (written.size() <= MaxShortListSize) {
    // 14 structs give the single byte 0xEC; 15 give 0xFC, then 0x0F.
    out += static_cast<char>(written.size() << 4 | Type::Struct.Compact);
  } else {
    out += static_cast<char>(0xf0 | Type::Struct.Compact);
    AppendVarint(out, written.size());
  }
  for (const std::string& element : written) {
    out += element;
  }
}

std::string StructWriter::Finish() && {
  // The stop byte, a zero where the next field's type would be.
  out += '\0';
  return std::move(out);
}

void StructWriter::FieldHeader(int16_t field, const Type& type) {
  // Computed as int, so the difference of two int16_t cannot overflow.
  const int delta = field - lastField;
  lastField = field;
  if (protocol == Protocol::Binary) {
    out += type.Binary;
    text::AppendBigEndian(out, static_cast<uint16_t>(field));
  } else if (delta > 0 && delta <= MaxFieldDelta) {
    // From field 1 to 16 the delta is 15, and an I32 header is the one byte 0xF5. From 16 to 32 it
    // is 16, so the type and the number are written separately, as they are when numbers fall or
    // repeat.
    out += static_cast<char>(delta << 4 | type.Compact);
  } else {
    out += type.Compact;
    AppendZigZag(out, field);
  }
}

std::string CompactOnewayCall(std::string_view method, uint32_t sequence, std::string_view arguments) {
  constexpr uint8_t ProtocolID = 0x82;
  constexpr uint8_t Oneway = 4;
  constexpr uint8_t Version = 1;
  // The message type takes the upper three bits and the version the lower five: 4 << 5 | 1 is
  // 0x81.
  std::string message{static_cast<char>(ProtocolID), static_cast<char>(Oneway << 5 | Version)};
  AppendVarint(message, sequence);
  AppendVarint(message, method.size());
  message += method;
  message += arguments;
  return message;
}

}  // namespace lumeris::thrift

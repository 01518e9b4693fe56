/*
 * Encodes described records in the protobuf wire format and reads them back, without generated
 * classes. Encoder walks a record's fields and appends to one string, filling in the length of
 * each nested part once its content is there. Decoder moves a position through a view, hands
 * nested content to a new Decoder, and keeps fields it doesn't know as raw bytes if the record has
 * a place for them. Both sides share the range check for times. Apart from that, length-prefixed
 * frames are written to and cut from a stream.
 */
#include "base/protobuf/records.h"

#include <limits>

#include "base/io/io.h"
#include "base/time/time.h"

namespace lumeris::protobuf {

DESCRIBE_AS(UnknownFields, std::string);

namespace {

using records::ConstRef;
using records::Field;
using records::Kind;
using records::Ref;

constexpr errors::Named ErrIntegerOverflow{"proto: integer overflow"};
constexpr errors::Named ErrNegativeLength{"proto: negative length found during unmarshaling"};
constexpr errors::Named ErrInvalidVarint32{"invalid varint32 encountered"};

// The order gives the numbers of the wire format, 0 to 5, since keys are cast to and from this
// type. A key can also hold 6 or 7, which no name covers.
enum class WireType : uint8_t { Varint, Fixed64, Delimited, StartGroup, EndGroup, Fixed32 };

// The form that a time takes on the wire: a nested record, written and read like any other.
struct Timestamp {
  int64_t Seconds = 0;
  int32_t Nanos = 0;
};
DESCRIBE(Timestamp, FIELD(Seconds, .protobuf = 1), FIELD(Nanos, .protobuf = 2));

// Used before writing and after reading, so a time that can't be written is not accepted either.
// The nanoseconds count forward even before 1970: half a second before the epoch is -1 second and
// 500'000'000 nanoseconds.
Result<> CheckRange(const Timestamp& timestamp) {
  constexpr int64_t first = -62'135'596'800;
  constexpr int64_t afterLast = 253'402'300'800;
  if (timestamp.Seconds < first) {
    return errors::Format("timestamp: %v before 0001-01-01", timestamp);
  }
  if (timestamp.Seconds >= afterLast) {
    return errors::Format("timestamp: %v after 10000-01-01", timestamp);
  }
  if (timestamp.Nanos < 0 || timestamp.Nanos >= 1'000'000'000) {
    return errors::Format("timestamp: %v: nanos not in range [0, 1e9)", timestamp);
  }
  return {};
}

bool IsUnknownFields(const records::Type& type) {
  // Compared by identity, because in kind it is a text like any other string.
  return &type == &records::TypeOf<UnknownFields>();
}

/// The content of a text or of bytes.
std::string_view Content(ConstRef ref) {
  return ref.type->kind == Kind::Text ? std::string_view(*static_cast<const std::string*>(ref.value))
                                      : AsText(*static_cast<const Bytes*>(ref.value));
}

// Seven bits to a byte, lowest first, with the high bit set on all but the last. 300 becomes AC
// 02: its low seven bits are 2C, and 2 is left after the shift.
std::string Varint(uint64_t value) {
  std::string out;
  for (; value >= 0x80; value >>= 7) {
    out += static_cast<char>(value | 0x80);
  }
  out += static_cast<char>(value);
  return out;
}

class Encoder {
 public:
  Result<> Append(ConstRef record) {
    for (const Field& field : record.type->fields) {
      // Fields are written in the order of their description, not by number.
      TRY(Append(record[field], field.tags.protobuf));
    }
    return {};
  }

  std::string Out;

 private:
  Result<> Append(ConstRef value, int number) {
    const records::Type& type = *value.type;
    switch (type.kind) {
      case Kind::Text:
      case Kind::Bytes:
        if (IsUnknownFields(type)) {
          // These bytes still have their own keys and lengths, so they go out as they came in.
          Out += Content(value);
        } else if (!Content(value).empty()) {
          AppendKey(number, WireType::Delimited);
          Out += Varint(Content(value).size());
          Out += Content(value);
        }
        return {};
      case Kind::Time:
        return AppendTime(*static_cast<const Time*>(value.value), number);
      // A present but empty record is written as a key and length 0, so that the reader can tell
      // it from an absent one.
      case Kind::Optional:
        return type.length(value.value) == 0 ? Result<>()
                                             : AppendRecord({type.element(), type.at(value.value, 0)}, number);
      case Kind::List:
        return AppendList(value, number);
      default:
        // Zero is left out, as the reader takes a missing field for it. A negative number is
        // extended to 64 bits and takes ten bytes.
        if (const int64_t integer = records::GetInteger(value); integer != 0) {
          AppendKey(number, WireType::Varint);
          Out += Varint(static_cast<uint64_t>(integer));
        }
        return {};
    }
  }

  Result<> AppendTime(const Time& time, int number) {
    // Unlike numbers and texts, a time has no value that is left out.
    const Timestamp timestamp{time.Unix(), time.Nanosecond()};
    TRY(CheckRange(timestamp));
    return AppendRecord(ConstRef::To(timestamp), number);
  }

  Result<> AppendRecord(ConstRef record, int number) {
    const size_t start = BeginDelimited(number);
    TRY(Append(record));
    EndDelimited(start);
    return {};
  }

  Result<> AppendList(ConstRef list, int number) {
    const records::Type& element = list.type->element();
    const size_t length = list.type->length(list.value);
    // Each record has its own key, even when it is empty, so the number of elements survives.
    if (element.kind == Kind::Record) {
      for (size_t i = 0; i < length; ++i) {
        TRY(AppendRecord({element, list.type->at(list.value, i)}, number));
      }
    } else if (length > 0) {
      // Integers are packed under one key, zeros included. In field 4, the list 1, 300 becomes 22
      // 03 01 AC 02: key, length 3, then the two numbers.
      const size_t start = BeginDelimited(number);
      for (size_t i = 0; i < length; ++i) {
        Out += Varint(static_cast<uint64_t>(records::GetInteger({element, list.type->at(list.value, i)})));
      }
      EndDelimited(start);
    }
    return {};
  }

  // Field 2 with a length gives 2 << 3 | 2 = 0x12.
  void AppendKey(int number, WireType type) { Out += Varint(static_cast<uint64_t>(number) << 3 | uint64_t(type)); }

  size_t BeginDelimited(int number) {
    AppendKey(number, WireType::Delimited);
    return Out.size();
  }

  // The length is known once the content is written, and is then pushed in before it. Inner parts
  // start after the outer ones, so an outer `start` stays right when inner lengths are inserted.
  void EndDelimited(size_t start) { Out.insert(start, Varint(Out.size() - start)); }
};

class Decoder {
 public:
  explicit Decoder(std::string_view bytes) : bytes(bytes) {}

  // Reads until the bytes run out. Fields that don't occur keep their values, and after an error
  // those read so far stay in the record.
  Result<> Read(Ref record) {
    while (at < bytes.size()) {
      // The start of the key, so that an unknown field can be kept whole.
      const size_t start = at;
      const uint64_t key = TRY(ReadVarint());
      // The cast drops high bits, so an oversized key can end up negative or zero; the check below
      // refuses both.
      const auto number = static_cast<int32_t>(key >> 3);
      const auto wireType = static_cast<WireType>(key & 7);
      // Groups are passed over whole in Skip, so an end met here has no beginning. Skip relies on
      // this: its count would otherwise drop below zero.
      if (wireType == WireType::EndGroup) {
        return errors::Format("proto: %s: wiretype end group for non-group", record.type->name);
      }
      if (number <= 0) {
        return errors::Format("proto: %s: illegal tag %d (wire type %d)", record.type->name, number, key);
      }
      if (const Field* field = FindField(*record.type, number)) {
        TRY(ReadField(record[*field], *field, wireType));
      } else {
        TRY(Skip(wireType));
        KeepUnknown(record, bytes.substr(start, at - start));
      }
    }
    return {};
  }

 private:
  static const Field* FindField(const records::Type& record, int32_t number) {
    for (const Field& field : record.fields) {
      if (field.tags.protobuf == number) {
        return &field;
      }
    }
    return nullptr;
  }

  static void KeepUnknown(Ref record, std::string_view field) {
    // Just the last field can hold them. A record without such a field loses what it doesn't know.
    const Field& last = record.type->fields.back();
    if (IsUnknownFields(last.type())) {
      *static_cast<UnknownFields*>(record[last].value) += field;
    }
  }

  Result<> ReadField(Ref value, const Field& field, WireType wireType) {
    const records::Type& type = *value.type;
    const bool isInteger = type.kind == Kind::Bool || records::IsSigned(type.kind) || records::IsUnsigned(type.kind);
    const bool isIntegerList = type.kind == Kind::List && type.element().kind != Kind::Record;
    // A list of integers may come packed or one number at a time. Fixed-width values and groups
    // fit no known field.
    const bool fits = wireType == WireType::Varint      ? isInteger || isIntegerList
                      : wireType == WireType::Delimited ? !isInteger
                                                        : false;
    if (!fits) {
      return errors::Format("proto: wrong wireType = %d for field %s", static_cast<int>(wireType), field.name);
    }
    if (wireType == WireType::Varint) {
      const uint64_t number = TRY(ReadVarint());
      // An unpacked list comes here once for each number, and each adds an element.
      StoreInteger(isInteger ? value : Ref(type.element(), type.append(value.value)), number);
      return {};
    }

    const std::string_view content = TRY(ReadDelimited());
    switch (type.kind) {
      case Kind::Text:
        *static_cast<std::string*>(value.value) = content;
        return {};
      case Kind::Bytes:
        *static_cast<Bytes*>(value.value) = ToBytes(content);
        return {};
      case Kind::Time:
        return ReadTime(content, *static_cast<Time*>(value.value));
      case Kind::Optional:
        // If the field occurs again, the second record is read over the first, so the two are
        // merged.
        return Decoder(content).Read(
            {type.element(), type.length(value.value) > 0 ? type.at(value.value, 0) : type.append(value.value)});
      default:
        return isIntegerList ? Decoder(content).ReadPacked(value)
                             : Decoder(content).Read({type.element(), type.append(value.value)});
    }
  }

  // This decoder sees the list's content alone, so a number that is cut off there fails instead of
  // running into the next field.
  Result<> ReadPacked(Ref list) {
    while (at < bytes.size()) {
      const uint64_t number = TRY(ReadVarint());
      StoreInteger({list.type->element(), list.type->append(list.value)}, number);
    }
    return {};
  }

  static Result<> ReadTime(std::string_view content, Time& time) {
    // Starts from zero each time: a missing part counts as 0, and a repeated field replaces the
    // earlier time instead of merging with it.
    Timestamp timestamp;
    TRY(Decoder(content).Read(Ref::To(timestamp)));
    TRY(CheckRange(timestamp));
    time = Time::FromUnix(timestamp.Seconds, timestamp.Nanos).UTC();
    return {};
  }

  /// Cuts off the bits for which the value has no room.
  static void StoreInteger(Ref value, uint64_t number) {
    switch (value.type->kind) {
      case Kind::Bool:
        *static_cast<bool*>(value.value) = number != 0;
        break;
      // Both kinds are stored through the unsigned type, which may alias the signed one. The ten
      // bytes of -1 keep their low 32 bits and are -1 again.
      case Kind::Int32:
      case Kind::Uint32:
        *static_cast<uint32_t*>(value.value) = static_cast<uint32_t>(number);
        break;
      case Kind::Int64:
      case Kind::Uint64:
        *static_cast<uint64_t*>(value.value) = number;
        break;
      default:
        errors::Fail("protobuf: a field of type %s can't be read", value.type->name);
    }
  }

  Result<uint64_t> ReadVarint() {
    uint64_t value = 0;
    // Ten bytes at most, with shifts from 0 to 63. Of the tenth just the lowest bit has room; an
    // eleventh is not read, and the number fails as too long.
    for (int shift = 0; shift < 64; shift += 7) {
      if (at == bytes.size()) {
        return io::ErrUnexpectedEOF;
      }
      const auto byte = static_cast<uint8_t>(bytes[at++]);
      value |= static_cast<uint64_t>(byte & 0x7f) << shift;
      if (byte < 0x80) {
        return value;
      }
    }
    return ErrIntegerOverflow;
  }

  Result<std::string_view> ReadDelimited() {
    const uint64_t length = TRY(ReadVarint());
    // Subtracting `at` keeps the end of the field within a signed 64-bit number.
    if (length > static_cast<uint64_t>(std::numeric_limits<int64_t>::max()) - at) {
      return ErrNegativeLength;
    }
    return Take(length);
  }

  Result<std::string_view> Take(uint64_t length) {
    // Compared with what is left, because `at + length` could wrap around. `at` is never past the
    // end, so the subtraction can't.
    if (length > bytes.size() - at) {
      return io::ErrUnexpectedEOF;
    }
    const std::string_view taken = bytes.substr(at, length);
    at += length;
    return taken;
  }

  /// Passes over the value after a key. Groups may nest as deep as they like.
  Result<> Skip(WireType wireType) {
    // Open groups are counted instead of recursed into, so deep nesting uses no stack.
    for (size_t openGroups = 0;;) {
      switch (wireType) {
        case WireType::Varint:
          TRY(ReadVarint());
          break;
        case WireType::Fixed64:
          TRY(Take(8));
          break;
        case WireType::Delimited:
          TRY(ReadDelimited());
          break;
        // A group has no length; the loop goes on through its fields until the count is back at
        // zero.
        case WireType::StartGroup:
          ++openGroups;
          break;
        case WireType::EndGroup:
          --openGroups;
          break;
        case WireType::Fixed32:
          TRY(Take(4));
          break;
        default:
          return errors::Format("proto: illegal wireType %d", static_cast<int>(wireType));
      }
      if (openGroups == 0) {
        return {};
      }
      // The next key inside the group. Its field number is dropped, so the number at a group's end
      // isn't compared with that at its start.
      wireType = static_cast<WireType>(TRY(ReadVarint()) & 7);
    }
  }

  // A view, as are the pieces cut from it; the caller's bytes must outlive the decoder.
  const std::string_view bytes;
  size_t at = 0;
};

}  // namespace

Result<std::string> MarshalRecord(ConstRef record) {
  Encoder encoder;
  TRY(encoder.Append(record));
  // Moved, since returning a member would otherwise copy the whole encoding.
  return std::move(encoder.Out);
}

Result<> UnmarshalRecord(std::string_view bytes, Ref record) {
  // The record isn't cleared first: lists grow, and other fields are overwritten where the bytes
  // have them.
  return Decoder(bytes).Read(record);
}

void AppendFrame(std::string& stream, std::string_view frame) {
  stream += Varint(frame.size());
  stream += frame;
}

// Nothing is returned when the stream ends before a frame's content begins, whether at a boundary,
// within the length or right after it. 05 alone thus ends the stream, 05 61 is an unexpected end,
// and 00 is an empty frame.
Result<std::optional<std::string_view>> StreamReader::NextFrame() {
  uint64_t length = 0;
  for (size_t i = 0;; ++i) {
    if (i == rest.size()) {
      return std::nullopt;
    }
    // Five bytes hold 35 bits, enough for a 32-bit length, so a sixth is refused.
    if (i == 5) {
      return ErrInvalidVarint32;
    }
    const auto byte = static_cast<uint8_t>(rest[i]);
    length |= static_cast<uint64_t>(byte & 0x7f) << (7 * i);
    if (byte < 0x80) {
      // From here on the length is consumed, even if the content then proves to be cut short.
      rest.remove_prefix(i + 1);
      break;
    }
  }
  if (rest.empty() && length > 0) {
    return std::nullopt;
  }
  if (length > rest.size()) {
    return io::ErrUnexpectedEOF;
  }
  // The frame points into the stream's memory and is valid as long as that is.
  const std::string_view frame = rest.substr(0, length);
  rest.remove_prefix(length);
  return frame;
}

}  // namespace lumeris::protobuf

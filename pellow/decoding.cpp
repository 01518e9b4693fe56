/*
 * Turns the raw bytes of one value into an `sql::Value`, with the type id choosing how they are
 * read. `Decode` is the way in; integers, UTF-16 text and decimals go on to the helpers above it,
 * dates and times to decoders that also need the scale. Where a branch checks the byte count and
 * finds it wrong, it answers with `BrokenStream` and leaves `out` as it was. `SizeOfTime` supplies
 * the count for the types whose length depends on their scale.
 */
#include "pellow/decoding.h"

#include <bit>

#include "base/text/byte_order.h"
#include "base/text/numbers.h"
#include "base/text/utf16.h"
#include "pellow/code_pages.h"
#include "pellow/date_times.h"
#include "pellow/decimal.h"
#include "pellow/errors.h"
#include "pellow/unique_identifier.h"

namespace lumeris::pellow {
namespace {

// The byte count alone decides the width, so the fixed types and `IntN` share this path. One byte
// is unsigned and the longer forms are signed: FF becomes 255, while FF FF becomes -1. Without the
// cast to `uint8_t`, a signed `char` would turn the first of these into -1 as well.
Result<> DecodeInteger(std::string_view bytes, sql::Value& out) {
  switch (bytes.size()) {
    case 1:
      out.SetInt(static_cast<uint8_t>(bytes[0]));
      return {};
    case 2:
      out.SetInt(text::ReadLittleEndian<int16_t>(bytes));
      return {};
    case 4:
      out.SetInt(text::ReadLittleEndian<int32_t>(bytes));
      return {};
    case 8:
      out.SetInt(text::ReadLittleEndian<int64_t>(bytes));
      return {};
    default:
      return BrokenStream("Invalid size for INTNTYPE: %d", bytes.size());
  }
}

Result<> DecodeUTF16(std::string_view bytes, sql::Value& out) {
  // UTF-16 units take two bytes each, so an odd count means a unit was cut. An empty value passes
  // and gives empty text.
  if (bytes.size() % 2 != 0) {
    return BrokenStream("Invalid UCS2 encoding: Illegal UCS2 string length: %d", bytes.size());
  }
  text::AppendFromUTF16LE(bytes, out.StartText());
  return {};
}

void SetDecimal(const Decimal& value, sql::Value& out) {
  value.AppendTo(out.StartBytes());
}

}  // namespace

// Adds up the parts in the type: the time, then the date, then two bytes for the offset. `DateN`
// gets 0 here as well, because `Decode` compares it with `DateSize` directly.
size_t SizeOfTime(TypeID id, int scale) {
  switch (id) {
    case TypeID::TimeN:
      return TimeSize(scale);
    case TypeID::DateTime2N:
      return TimeSize(scale) + DateSize;
    case TypeID::DateTimeOffsetN:
      return TimeSize(scale) + DateSize + sizeof(int16_t);
    default:
      return 0;
  }
}

// Has no notion of null: zero bytes are an error for `IntN`, `BitN` and `FltN`, but an empty value
// for text and binary types. A caller has to tell null from empty beforehand.
Result<> Decode(const Meaning& type, std::string_view bytes, sql::Value& out) {
  switch (type.Id) {
    case TypeID::Int1:
    case TypeID::Int2:
    case TypeID::Int4:
    case TypeID::Int8:
    case TypeID::IntN:
      return DecodeInteger(bytes, out);

    case TypeID::Bit:
    case TypeID::BitN:
      if (bytes.size() != 1) {
        return BrokenStream("Invalid size for BITNTYPE");
      }
      out.SetBool(bytes[0] != 0);
      return {};

    case TypeID::Flt4:
      out.SetFloat(text::WidenFloat(std::bit_cast<float>(text::ReadLittleEndian<uint32_t>(bytes))));
      return {};
    case TypeID::Flt8:
    case TypeID::FltN:
      // `FltN` covers both widths, and only the byte count tells them apart.
      if (bytes.size() == sizeof(float)) {
        out.SetFloat(std::bit_cast<float>(text::ReadLittleEndian<uint32_t>(bytes)));
      } else if (bytes.size() == sizeof(double)) {
        out.SetFloat(std::bit_cast<double>(text::ReadLittleEndian<uint64_t>(bytes)));
      } else {
        return BrokenStream("Invalid size for FLTNTYPE");
      }
      return {};

    case TypeID::Money:
    case TypeID::Money4:
    case TypeID::MoneyN:
      // The size picks the decoder rather than the type id, since `MoneyN` may be either width.
      if (bytes.size() != 4 && bytes.size() != 8) {
        return BrokenStream("Invalid size for MONEYNTYPE");
      }
      SetDecimal(bytes.size() == 4 ? DecodeMoney4(bytes) : DecodeMoney(bytes), out);
      return {};
    // The sizes that pass are 5, 9, 13 and 17. A lone sign byte also gives 1 % 4 = 1, which is why
    // size 1 is ruled out separately.
    case TypeID::Decimal:
    case TypeID::Numeric:
    case TypeID::DecimalN:
    case TypeID::NumericN:
      // A sign, and one to four words.
      if (bytes.size() % 4 != 1 || bytes.size() == 1 || bytes.size() > 17) {
        return BrokenStream("Invalid size for DECIMAL type: %d", bytes.size());
      }
      SetDecimal(DecodeDecimal(bytes, type.Scale), out);
      return {};

    case TypeID::DateTime:
    case TypeID::DateTim4:
    case TypeID::DateTimN:
      if (bytes.size() != 4 && bytes.size() != 8) {
        return BrokenStream("Invalid size for DATETIMENTYPE");
      }
      // `TRY` returns before the setter is called, so a date that can't be decoded leaves `out`
      // untouched.
      out.SetZoneless(TRY(bytes.size() == 4 ? DecodeDateTim4(bytes) : DecodeDateTime(bytes)));
      return {};
    case TypeID::DateN:
      if (bytes.size() != DateSize) {
        return BrokenStream("Invalid size for DATENTYPE");
      }
      out.SetZoneless(TRY(DecodeDate(bytes)));
      return {};
    case TypeID::TimeN:
    case TypeID::DateTime2N:
    case TypeID::DateTimeOffsetN:
      // The count must match the scale exactly, because the decoders below are given both and the
      // parts are found by their sizes.
      if (bytes.size() != SizeOfTime(type.Id, type.Scale)) {
        return BrokenStream("Invalid size for TIME/DATETIME2/DATETIMEOFFSET type: %d", bytes.size());
      }
      // Of these three only `DateTimeOffsetN` carries an offset, so it alone names a moment; the
      // others are stored as zoneless.
      if (type.Id == TypeID::DateTimeOffsetN) {
        out.SetTime(TRY(DecodeDateTimeOffset(bytes, type.Scale)));
      } else {
        out.SetZoneless(
            TRY(type.Id == TypeID::TimeN ? DecodeTime(bytes, type.Scale) : DecodeDateTime2(bytes, type.Scale)));
      }
      return {};

    case TypeID::VarChar:
    case TypeID::Char:
    case TypeID::BigVarChar:
    case TypeID::BigChar:
    case TypeID::Text:
      // These bytes are in the code page of the column's collation, so `type.Collation` must be
      // filled in for them. The UTF-16 types below do without it.
      CharsetToUTF8(type.Collation, bytes, out.StartText());
      return {};
    case TypeID::NVarChar:
    case TypeID::NChar:
    case TypeID::NText:
    case TypeID::Xml:
      return DecodeUTF16(bytes, out);

    case TypeID::Guid:
      if (bytes.size() > GuidSize) {
        return BrokenStream("Invalid size for GUIDTYPE: %d", bytes.size());
      }
      // Fewer bytes than `GuidSize` are filled up with zeros at the end, so the result has a fixed
      // length. The order of the bytes stays as received.
      out.StartBytes().append(bytes).resize(GuidSize);
      return {};
    case TypeID::VarBinary:
    case TypeID::Binary:
    case TypeID::BigVarBin:
    case TypeID::BigBinary:
    case TypeID::Udt:
    case TypeID::Image:
      out.SetBytes(bytes);
      return {};

    default:
      return BrokenStream("Invalid typeid");
  }
}

}  // namespace lumeris::pellow

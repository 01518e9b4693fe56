#include "pellow/arguments.h"

#include <algorithm>
#include <bit>
#include <concepts>

#include "base/records/print.h"
#include "base/sql/assign.h"
#include "base/text/byte_order.h"
#include "base/text/utf16.h"
#include "pellow/date_times.h"

namespace lumeris::pellow {
namespace {

using records::Kind;

/// The longest text or binary value of a type with a limit.
constexpr int64_t LongestLimited = 8000;

template <std::unsigned_integral Number>
std::string LittleEndian(Number value) {
  std::string bytes;
  text::AppendLittleEndian(bytes, value);
  return bytes;
}

/// The type's size is that of the value.
Param Sized(TypeID type, std::string value, uint8_t scale = 0) {
  const auto size = static_cast<int64_t>(value.size());
  return {.Type = {.Id = type, .Size = size, .Scale = scale}, .Value = std::move(value)};
}

/// A parameter of a type without a limit.
Param WithoutLimit(TypeID type, std::string value) {
  return {.Type = {.Id = type}, .Value = std::move(value)};
}

Param Null(TypeID type, int64_t size) {
  return {.Type = {.Id = type, .Size = size}};
}

Param AsDateTime(const Time& time) {
  std::string value;
  EncodeDateTime(value, time);
  return Sized(TypeID::DateTimN, std::move(value));
}

Param AsDateTimeOffset(const Time& time) {
  std::string value;
  EncodeDateTimeOffset(value, time, MaxTimeScale);
  return Sized(TypeID::DateTimeOffsetN, std::move(value), MaxTimeScale);
}

Error UnknownType(std::string_view type) {
  return errors::Format("mssql: unknown type for %s", type);
}

/// NULL, of the type that an empty holder, such as an `optional`, would hold.
Result<Param> NullParam(const records::Type& type) {
  switch (type.element().kind) {
    case Kind::Int64:
      return Null(TypeID::IntN, sizeof(int64_t));
    case Kind::Float64:
      return Null(TypeID::FltN, sizeof(double));
    case Kind::Bool:
      return Null(TypeID::BitN, 1);
    case Kind::Text:
      return Null(TypeID::NVarChar, LongestLimited);
    default:
      return UnknownType(records::TypeName(type));
  }
}

std::string Print(const std::string& text) {
  return text;
}

std::string Print(const Time& time) {
  return time.String();
}

std::string Print(const Civil& reading) {
  return Time::FromCivil(reading, Zone::UTC()).Format("%Y-%m-%d %H:%M:%S%f");
}

}  // namespace

DESCRIBE_OPAQUE(VarChar);
DESCRIBE_OPAQUE(VarCharMax);
DESCRIBE_OPAQUE(NVarCharMax);
DESCRIBE_OPAQUE(DateTime1);
DESCRIBE_OPAQUE(DateTimeOffset);
DESCRIBE_OPAQUE(CivilDate);
DESCRIBE_OPAQUE(CivilDateTime);
DESCRIBE_OPAQUE(CivilTime);

Result<Param> MakeParam(const sql::Value& argument, uint32_t tdsVersion) {
  switch (argument.Kind()) {
    case sql::Kind::Null:
      return Null(TypeID::Null, 0);
    case sql::Kind::Int:
      return Sized(TypeID::IntN, LittleEndian(static_cast<uint64_t>(argument.Int())));
    case sql::Kind::Float:
      return Sized(TypeID::FltN, LittleEndian(std::bit_cast<uint64_t>(argument.Float())));
    case sql::Kind::Bool:
      return Sized(TypeID::BitN, std::string(1, argument.Bool() ? '\1' : '\0'));
    case sql::Kind::Bytes:
      return Sized(TypeID::BigVarBin, argument.Text());
    case sql::Kind::Text:
      return Sized(TypeID::NVarChar, text::ToUTF16LE(argument.Text()));
    case sql::Kind::Time:
      return tdsVersion >= TDS73 ? AsDateTimeOffset(argument.Instant()) : AsDateTime(argument.Instant());
    case sql::Kind::Special:
      break;
  }
  const auto* own = dynamic_cast<const Argument*>(&argument.Special());
  return own != nullptr ? own->MakeParam(tdsVersion) : UnknownType(argument.String());
}

Result<sql::Value> ArgumentOf(records::ConstRef variable) {
  const records::Type& type = *variable.type;
  if (type.hooks.ToValue != nullptr) {
    sql::Value value;
    TRY(type.hooks.ToValue(variable.value, value));
    return value;
  }
  switch (type.kind) {
    case Kind::Bool:
      return *static_cast<const bool*>(variable.value);
    case Kind::Float32:
    case Kind::Float64:
      return records::GetFloat(variable);
    case Kind::Text:
      return *static_cast<const std::string*>(variable.value);
    case Kind::Bytes:
      return *static_cast<const Bytes*>(variable.value);
    case Kind::Time:
      return *static_cast<const Time*>(variable.value);
    case Kind::Optional:
      return type.length(variable.value) == 0 ? sql::Value() : ArgumentOf({type.element(), type.at(variable.value, 0)});
    default:
      if (!records::IsSigned(type.kind) && !records::IsUnsigned(type.kind)) {
        return UnknownType(records::TypeName(type));
      }
      return records::GetInteger(variable);
  }
}

template <class T>
std::string TypedArgument<T>::String() const {
  return Print(Value);
}

template <class T>
Result<> TypedArgument<T>::Scan(const sql::Value& returned) {
  if constexpr (std::same_as<T, Civil>) {
    Time time;
    TRY(sql::ConvertAssign(records::Ref::To(time), returned));
    Value = time.ToCivil();
    return {};
  } else {
    return sql::ConvertAssign(records::Ref::To(Value), returned);
  }
}

template class TypedArgument<std::string>;
template class TypedArgument<Time>;
template class TypedArgument<Civil>;

Result<Param> VarChar::MakeParam(uint32_t /*tdsVersion*/) const {
  return Sized(TypeID::BigVarChar, Value);
}

Result<Param> VarCharMax::MakeParam(uint32_t /*tdsVersion*/) const {
  return WithoutLimit(TypeID::BigVarChar, Value);
}

Result<Param> NVarCharMax::MakeParam(uint32_t /*tdsVersion*/) const {
  return WithoutLimit(TypeID::NVarChar, text::ToUTF16LE(Value));
}

Result<Param> DateTime1::MakeParam(uint32_t /*tdsVersion*/) const {
  return AsDateTime(Value);
}

Result<Param> DateTimeOffset::MakeParam(uint32_t /*tdsVersion*/) const {
  return AsDateTimeOffset(Value);
}

Result<Param> CivilDate::MakeParam(uint32_t /*tdsVersion*/) const {
  std::string value;
  EncodeDate(value, Time::FromCivil(Value, Zone::UTC()));
  return Sized(TypeID::DateN, std::move(value));
}

Result<Param> CivilDateTime::MakeParam(uint32_t /*tdsVersion*/) const {
  std::string value;
  EncodeDateTime2(value, Time::FromCivil(Value, Zone::UTC()), MaxTimeScale);
  return Sized(TypeID::DateTime2N, std::move(value), MaxTimeScale);
}

Result<Param> CivilTime::MakeParam(uint32_t /*tdsVersion*/) const {
  std::string value;
  EncodeTime(value, Value, MaxTimeScale);
  return Sized(TypeID::TimeN, std::move(value), MaxTimeScale);
}

std::string Output::String() const {
  return records::Print(Variable);
}

Result<Param> Output::MakeParam(uint32_t tdsVersion) const {
  const sql::Value value = TRY(ArgumentOf(Variable));
  const bool isEmptyHolder = value.IsNull() && Variable.type->kind == Kind::Optional;
  if (value.IsNull() && !isEmptyHolder) {
    return errors::New("MSSQL does not allow NULL value without type for OUTPUT parameters");
  }
  Param param = TRY(isEmptyHolder ? NullParam(*Variable.type) : pellow::MakeParam(value, tdsVersion));
  param.Flags = Param::ByReference;
  // The server cuts the returned value to the declared length, and that value may be longer than the one sent.
  const TypeID id = param.Type.Id;
  if ((id == TypeID::NVarChar || id == TypeID::BigVarChar || id == TypeID::BigVarBin) && param.Type.Size > 0) {
    param.Type.Size = std::max(param.Type.Size, LongestLimited);
  }
  return param;
}

}  // namespace lumeris::pellow

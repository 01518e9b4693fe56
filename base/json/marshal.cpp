#include "base/crypto/encoding.h"
#include "base/json/json.h"
#include "base/records/keyed_fields.h"
#include "base/records/map_keys.h"
#include "base/time/time.h"

namespace lumeris::json {
namespace {

using records::ConstRef;
using TypeKind = records::Kind;

void Encode(Writer& writer, ConstRef ref);

bool IsEmpty(ConstRef ref) {
  const TypeKind kind = ref.type->kind;
  return kind != TypeKind::Record && kind != TypeKind::Time && kind != TypeKind::Array && records::IsZeroValue(ref);
}

void FailUnsupported(Writer& writer, const records::Type& type) {
  writer.Fail(errors::Format("json: unsupported type: %s", records::TypeName(type)));
}

void EncodeMembers(Writer& writer, ConstRef record) {
  for (const records::KeyedField& field : records::KeyedFields(*record.type, records::Naming::Json)) {
    const ConstRef member = field.Find(record);
    if (member.value == nullptr || (field.OmitEmpty && IsEmpty(member))) {
      continue;
    }
    writer.Key(field.Key);
    if (field.Path.back()->tags.emptyAsNull && IsEmpty(member)) {
      writer.Null();
    } else {
      Encode(writer, member);
    }
  }
}

void EncodeList(Writer& writer, ConstRef list) {
  const records::Type& element = list.type->element();
  writer.BeginArray();
  for (size_t i = 0, length = list.type->length(list.value); i < length; ++i) {
    Encode(writer, {element, list.type->at(list.value, i)});
  }
  writer.EndArray();
}

void EncodeMap(Writer& writer, ConstRef map) {
  if (!records::HasTextualKeys(*map.type)) {
    FailUnsupported(writer, *map.type);
    return;
  }
  writer.BeginObject();
  for (const records::MapEntry& entry : records::SortedEntries(map)) {
    Encode(writer.Key(entry.KeyText), entry.Element);
  }
  writer.EndObject();
}

void EncodeTime(Writer& writer, const Time& time) {
  if (const int year = time.Year(); year < 0 || year > 9999) {
    writer.Fail(errors::Format("json: the year %d is outside of 0 to 9999", year));
  }
  writer.String(time.Format(layouts::RFC3339Nano));
}

void EncodeScalar(Writer& writer, ConstRef ref) {
  const TypeKind kind = ref.type->kind;
  if (kind == TypeKind::Bool) {
    writer.Bool(records::GetInteger(ref) != 0);
  } else if (records::IsSigned(kind)) {
    writer.Int(records::GetInteger(ref));
  } else if (records::IsUnsigned(kind)) {
    writer.Uint(static_cast<uint64_t>(records::GetInteger(ref)));
  } else if (kind == TypeKind::Float32) {
    writer.Float(static_cast<float>(records::GetFloat(ref)));
  } else if (kind == TypeKind::Float64) {
    writer.Double(records::GetFloat(ref));
  } else {
    FailUnsupported(writer, *ref.type);
  }
}

void Encode(Writer& writer, ConstRef ref) {
  const records::Type& type = *ref.type;
  if (writer.Failed()) {
    return;
  }
  if (type.hooks.WriteJSON != nullptr) {
    if (const Result<> written = type.hooks.WriteJSON(ref.value, writer); !written) {
      writer.Fail(written.Err());
    }
    return;
  }
  switch (type.kind) {
    case TypeKind::Text:
      writer.String(*static_cast<const std::string*>(ref.value));
      break;
    case TypeKind::Bytes:
      writer.String(crypto::Base64Encode(AsText(*static_cast<const Bytes*>(ref.value))));
      break;
    case TypeKind::Time:
      EncodeTime(writer, *static_cast<const Time*>(ref.value));
      break;
    case TypeKind::Array:
    case TypeKind::List:
      EncodeList(writer, ref);
      break;
    case TypeKind::Map:
      EncodeMap(writer, ref);
      break;
    case TypeKind::Optional:
      if (type.length(ref.value) == 0) {
        writer.Null();
      } else {
        Encode(writer, {type.element(), type.at(ref.value, 0)});
      }
      break;
    case TypeKind::Record:
      EncodeMembers(writer.BeginObject(), ref);
      writer.EndObject();
      break;
    default:
      EncodeScalar(writer, ref);
  }
}

}  // namespace

DESCRIBE_OPAQUE(Value);
DESCRIBE_OPAQUE(Raw);

Result<> Value::WriteJSON(Writer& writer) const {
  return writer.Write(*this).Status();
}

Result<> Raw::WriteJSON(Writer& writer) const {
  return (Text.empty() ? writer.Null() : writer.Raw(Text)).Status();
}

Result<> Write(Writer& writer, Source source) {
  Encode(writer, source);
  return writer.Status();
}

Result<> WriteMembers(Writer& writer, Source record) {
  EncodeMembers(writer, record);
  return writer.Status();
}

Result<std::string> Marshal(Source source, WriteOptions options) {
  Writer writer(options);
  Encode(writer, source);
  return writer.Finish();
}

Result<Value> ToValue(Source source) {
  return Parse(TRY(Marshal(source, {.Escape = Escaping::Plain})));
}

}  // namespace lumeris::json

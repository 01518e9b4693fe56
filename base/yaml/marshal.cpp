/*
 * Writes described values as YAML by walking their type descriptions. Encode is the hub: it
 * prefers a type's own hook, otherwise picks an encoder by type and kind, and the encoders for
 * collections call it again for their parts. Errors are kept in the writer rather than returned,
 * and come out through its status or when it finishes.
 */
#include "base/records/keyed_fields.h"
#include "base/records/map_keys.h"
#include "base/text/numbers.h"
#include "base/time/time.h"
#include "base/yaml/yaml.h"

namespace lumeris::yaml {
namespace {

using records::ConstRef;
using TypeKind = records::Kind;

void Encode(Writer& writer, ConstRef ref);

// Records the error in the writer and returns normally; the caller has to stop by itself.
void FailUnsupported(Writer& writer, const records::Type& type) {
  writer.Fail(errors::Format("yaml: unsupported type: %s", records::TypeName(type)));
}

void EncodeRecord(Writer& writer, ConstRef record) {
  writer.BeginMapping();
  for (const records::KeyedField& field : records::KeyedFields(*record.type, records::Naming::Yaml)) {
    // A member that cannot be found from this record has no value and is left out, with or without
    // OmitEmpty. That test comes first, because IsZeroValue needs a value to look at.
    const ConstRef member = field.Find(record);
    if (member.value == nullptr || (field.OmitEmpty && records::IsZeroValue(member))) {
      continue;
    }
    writer.Text(field.Key);
    Encode(field.Flow ? writer.Flow() : writer, member);
  }
  writer.EndMapping();
}

void EncodeList(Writer& writer, ConstRef list) {
  writer.BeginSequence();
  // Length and items are reached through functions of the type, so one loop serves lists and
  // arrays of any item.
  for (size_t i = 0, length = list.type->length(list.value); i < length; ++i) {
    Encode(writer, {list.type->element(), list.type->at(list.value, i)});
  }
  writer.EndSequence();
}

void EncodeMap(Writer& writer, ConstRef map) {
  // Refused before the mapping is begun. Entries are written in sorted order, so equal maps give
  // equal text.
  if (!records::HasTextualKeys(*map.type)) {
    FailUnsupported(writer, *map.type);
    return;
  }
  writer.BeginMapping();
  for (const records::MapEntry& entry : records::SortedEntries(map)) {
    Encode(writer, entry.Key);
    Encode(writer, entry.Element);
  }
  writer.EndMapping();
}

void EncodeScalar(Writer& writer, ConstRef ref) {
  const TypeKind kind = ref.type->kind;
  if (kind == TypeKind::Bool) {
    writer.Bool(records::GetInteger(ref) != 0);
  } else if (records::IsSigned(kind)) {
    writer.Int(records::GetInteger(ref));
  } else if (records::IsUnsigned(kind)) {
    // The cast takes the bits as unsigned, so that values from 2^63 up do not come out negative.
    writer.Uint(static_cast<uint64_t>(records::GetInteger(ref)));
  } else if (kind == TypeKind::Float32) {
    // A mere cast to double would make 0.1f read 0.10000000149011612.
    writer.Double(text::WidenFloat(static_cast<float>(records::GetFloat(ref))));
  } else if (kind == TypeKind::Float64) {
    writer.Double(records::GetFloat(ref));
  } else {
    FailUnsupported(writer, *ref.type);
  }
}

void EncodeWithoutHook(Writer& writer, ConstRef ref) {
  const records::Type& type = *ref.type;
  // These two types are recognised by the address of their description, ahead of the switch, as
  // their kind alone would not single them out.
  if (ref.type == &records::TypeOf<json::Value>()) {
    writer.Write(*static_cast<const json::Value*>(ref.value));
    return;
  }
  if (ref.type == &records::TypeOf<Duration>()) {
    writer.Text(FormatDuration(*static_cast<const Duration*>(ref.value)));
    return;
  }
  switch (type.kind) {
    case TypeKind::Text:
      writer.Text(*static_cast<const std::string*>(ref.value));
      break;
    case TypeKind::Bytes:
      writer.Text(AsText(*static_cast<const Bytes*>(ref.value)));
      break;
    case TypeKind::Time:
      writer.Plain(static_cast<const Time*>(ref.value)->Format(layouts::RFC3339Nano));
      break;
    case TypeKind::Array:
    case TypeKind::List:
      EncodeList(writer, ref);
      break;
    case TypeKind::Map:
      EncodeMap(writer, ref);
      break;
    case TypeKind::Optional:
      // An optional presents itself as a list of at most one item, found at index 0.
      if (type.length(ref.value) == 0) {
        writer.Null();
      } else {
        Encode(writer, {type.element(), type.at(ref.value, 0)});
      }
      break;
    case TypeKind::Record:
      EncodeRecord(writer, ref);
      break;
    default:
      EncodeScalar(writer, ref);
  }
}

void Encode(Writer& writer, ConstRef ref) {
  // After the first failure nothing more is encoded, so the encoders above need not check after
  // each part.
  if (writer.Failed()) {
    return;
  }
  if (ref.type->hooks.WriteYAML == nullptr) {
    EncodeWithoutHook(writer, ref);
  } else if (const Result<> written = ref.type->hooks.WriteYAML(ref.value, writer); !written) {
    writer.Fail(written.Err());
  }
}

}  // namespace

// Adds to a writer that the caller owns and leaves it unfinished, whereas Marshal finishes one of
// its own.
Result<> Write(Writer& writer, Source source) {
  Encode(writer, source);
  return writer.Status();
}

Result<std::string> Marshal(Source source) {
  Writer writer;
  Encode(writer, source);
  return writer.Finish();
}

}  // namespace lumeris::yaml

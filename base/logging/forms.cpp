/*
 * Turns log values into text or JSON. FormatJSON gathers a record's pairs in a sorted map and
 * writes them as an object; WriteValue picks the form by kind and calls itself through lists and
 * maps. TextOf supplies the keys, and the strings for values without a JSON form of their own.
 */
#include "base/logging/forms.h"

#include <map>

#include "base/json/json.h"
#include "base/time/time.h"

namespace lumeris::logging {
namespace {

using Kind = text::Arg::Kind;
using Members = std::map<std::string, text::Arg>;

void WriteValue(json::Writer& writer, const text::Arg& value);

void WriteObject(json::Writer& writer, const Members& members) {
  writer.BeginObject();
  for (const auto& [key, value] : members) {
    WriteValue(writer.Key(key), value);
  }
  writer.EndObject();
}

void WriteList(json::Writer& writer, const text::Arg& list) {
  list.ForEach(&writer.BeginArray(), [](void* state, const text::Arg&, const text::Arg& element) {
    WriteValue(*static_cast<json::Writer*>(state), element);
  });
  writer.EndArray();
}

// Keys become text first, so they sort as text, 10 before 9, and the number 1 and the text "1"
// fall together, where the later element wins.
void WriteMap(json::Writer& writer, const text::Arg& map) {
  Members members;
  map.ForEach(&members, [](void* state, const text::Arg& key, const text::Arg& element) {
    (*static_cast<Members*>(state))[TextOf(key)] = element;
  });
  WriteObject(writer, members);
}

/// A value that has no JSON form is written as its printed form.
void WriteDescribed(json::Writer& writer, const text::Arg& value) {
  // A failed conversion is not passed on: the value's printed form takes its place, and the rest
  // of the record survives.
  const Result<json::Value> document = json::ToValue(records::ConstRef(value.DescribedType(), value.DescribedValue()));
  writer.Write(document ? *document : json::Value(TextOf(value)));
}

void WriteValue(json::Writer& writer, const text::Arg& value) {
  switch (value.GetKind()) {
    case Kind::Nothing:
      writer.Null();
      break;
    case Kind::Bool:
      writer.Bool(value.AsBool());
      break;
    case Kind::Int:
      writer.Int(value.AsInt());
      break;
    case Kind::Uint:
      writer.Uint(value.AsUint());
      break;
    case Kind::Float32:
      // Narrowing restores the original float: 0.1f widened to a double would be
      // 0.10000000149011612.
      writer.Float(static_cast<float>(value.AsFloat()));
      break;
    case Kind::Float64:
      writer.Double(value.AsFloat());
      break;
    case Kind::List:
      WriteList(writer, value);
      break;
    case Kind::Map:
      WriteMap(writer, value);
      break;
    case Kind::Described:
      WriteDescribed(writer, value);
      break;
    default:
      if (const auto* document = value.As<json::Value>()) {
        writer.Write(*document);
      } else {
        std::string storage;
        writer.String(TextOf(value, storage));
      }
  }
}

}  // namespace

// The view points into `value` or into `storage`, so it lasts no longer than either. For a text,
// `storage` keeps its old content.
std::string_view TextOf(const text::Arg& value, std::string& storage) {
  if (value.GetKind() == Kind::Text) {
    return value.AsText();
  }
  if (const Time* time = value.As<Time>()) {
    storage.clear();
    time->AppendFormat(storage, layouts::RFC3339Nano);
  } else {
    storage = text::ToString(value);
  }
  return storage;
}

std::string TextOf(const text::Arg& value) {
  std::string storage;
  return std::string(TextOf(value, storage));
}

Result<std::string> FormatJSON(std::span<const text::Arg> record) {
  Members members;
  // A last key without a value is dropped: "a", 1, "b" gives {"a":1}.
  for (size_t i = 0; i + 1 < record.size(); i += 2) {
    members[TextOf(record[i])] = record[i + 1];
  }
  json::Writer writer({.Escape = json::Escaping::Unicode});
  WriteObject(writer, members);
  // No write before this is checked, so a value that JSON cannot hold is reported here.
  std::string line = TRY(writer.Finish());
  line += '\n';
  return line;
}

}  // namespace lumeris::logging

#include "pkg/components/simplejson/simplejson.h"

#include "base/json/json.h"
#include "base/sql/value.h"
#include "base/text/numbers.h"
#include "base/yaml/node.h"
#include "base/yaml/writer.h"
#include "pkg/components/simplejson/column.h"

namespace lumeris::simplejson {
namespace {

constexpr errors::Named ErrNotNumber{"invalid value type"};

Error NotA(std::string_view kind) {
  return errors::Format("type assertion to %s failed", kind);
}

std::string_view TypeNameOf(const sql::Value& value) {
  switch (value.Kind()) {
    case sql::Kind::Int:
      return "int64";
    case sql::Kind::Float:
      return "float64";
    case sql::Kind::Bool:
      return "bool";
    case sql::Kind::Time:
      return "Time";
    default:
      return "<nil>";
  }
}

template <class Number>
Result<Number> Converted(std::optional<Number> number, const json::Value& value) {
  if (number) {
    return *number;
  }
  return value.IsNumber() ? text::ErrRange : ErrNotNumber;
}

}  // namespace

DESCRIBE_OPAQUE(Json);

Json New() {
  return Json(json::Value::Object());
}

Json NewFromAny(json::Value value) {
  return Json(std::move(value));
}

Result<Json> NewJson(std::string_view text) {
  Json document;
  TRY(document.UnmarshalJSON(text));
  return document;
}

Result<Json> NewFromReader(io::Reader& stream) {
  Json document;
  TRY(json::UnmarshalFirst(stream, document));
  return document;
}

Json Json::GetPath(const Path& path) const {
  const json::Value* value = &data;
  for (const std::string_view key : path.Keys) {
    value = &(*value)[key];
  }
  return Json(*value);
}

std::optional<Json> Json::CheckGet(std::string_view key) const {
  const json::Value* member = data.Find(key);
  return member != nullptr ? std::optional(Json(*member)) : std::nullopt;
}

std::optional<Json> Json::CheckGetIndex(int64_t index) const {
  if (index < 0 || index >= std::ssize(data.Items())) {
    return std::nullopt;
  }
  return Json(data.At(static_cast<size_t>(index)));
}

Result<json::Value> Json::Map() const {
  if (!data.IsObject()) {
    return NotA("map[string]interface{}");
  }
  return data;
}

Result<std::vector<Json>> Json::Array() const {
  if (!data.IsArray()) {
    return NotA("[]interface{}");
  }
  return MustArray();
}

Result<bool> Json::Bool() const {
  if (!data.IsBool()) {
    return NotA("bool");
  }
  return MustBool();
}

Result<std::string> Json::String() const {
  if (!data.IsString()) {
    return NotA("string");
  }
  return MustString();
}

Result<Bytes> Json::Bytes() const {
  if (!data.IsString()) {
    return NotA("[]byte");
  }
  return ToBytes(*data.AsString());
}

Result<std::vector<std::string>> Json::StringArray() const {
  std::vector<std::string> texts;
  for (const Json& item : TRY(Array())) {
    if (!item.data.IsString() && !item.data.IsNull()) {
      return std::vector<std::string>();
    }
    texts.push_back(item.MustString());
  }
  return texts;
}

Result<double> Json::Float64() const {
  return data.IsLiteralNumber() ? text::ParseFloat(data.NumberText()) : Converted(data.AsDouble(), data);
}

Result<int64_t> Json::Int64() const {
  return data.IsLiteralNumber() ? text::ParseInt(data.NumberText()) : Converted(data.AsInt64(), data);
}

Result<uint64_t> Json::Uint64() const {
  return data.IsLiteralNumber() ? text::ParseUint(data.NumberText()) : Converted(data.AsUint64(), data);
}

json::Value Json::MustMap(json::Value fallback) const {
  return data.IsObject() ? data : fallback;
}

std::vector<Json> Json::MustArray(std::vector<Json> fallback) const {
  if (!data.IsArray()) {
    return fallback;
  }
  return {data.Items().begin(), data.Items().end()};
}

std::string Json::MustString(std::string_view fallback) const {
  return std::string(data.AsString().value_or(fallback));
}

std::vector<std::string> Json::MustStringArray(std::vector<std::string> fallback) const {
  return data.IsArray() ? StringArray().Or(std::move(fallback)) : fallback;
}

void Json::SetIndex(int64_t index, json::Value value) {
  if (index >= 0) {
    data.SetAt(static_cast<size_t>(index), std::move(value));
  }
}

void Json::SetPath(const Path& path, json::Value value) {
  if (path.Keys.empty()) {
    data = std::move(value);
    return;
  }
  if (!data.IsObject()) {
    data = json::Value::Object();
  }
  json::Value object = data;
  for (const std::string_view key : std::span(path.Keys).first(path.Keys.size() - 1)) {
    if (!object[key].IsObject()) {
      object.Set(key, json::Value::Object());
    }
    object = object.Get(key);
  }
  object.Set(path.Keys.back(), std::move(value));
}

Result<std::string> Json::Encode() const {
  return json::Marshal(data);
}

Result<std::string> Json::EncodePretty() const {
  return json::Marshal(data, {.Indent = true});
}

Result<> Json::UnmarshalJSON(std::string_view text) {
  json::Reader reader(text);
  if (reader.AtEnd()) {
    return json::ErrEmpty;
  }
  return ReadJSON(reader);
}

Result<> Json::WriteYAML(yaml::Writer& writer) const {
  return writer.Write(data).Status();
}

Result<> Json::ReadYAML(const yaml::Node& node) {
  data = node.ToJson();
  return {};
}

Result<std::optional<std::string>> Json::ToDB() const {
  if (data.IsNull()) {
    return std::nullopt;
  }
  return TRY(Encode());
}

Result<> Json::FromDB(std::string_view stored) {
  data = json::Value::Object();
  return UnmarshalJSON(stored);
}

Result<> Json::ToValue(sql::Value& value) const {
  value = TRY(ToDB());
  return {};
}

Result<> Json::Scan(const sql::Value& source) {
  const std::string_view document = TRY(DocumentIn(source));
  if (document.empty()) {
    return {};
  }
  return UnmarshalJSON(document);
}

Result<std::string_view> DocumentIn(const sql::Value& column) {
  if (column.Kind() != sql::Kind::Text && column.Kind() != sql::Kind::Bytes) {
    return errors::Format("unsupported type: %s", TypeNameOf(column));
  }
  return std::string_view(column.Text());
}

}  // namespace lumeris::simplejson

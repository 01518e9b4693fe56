#pragma once

#include <initializer_list>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"
#include "base/json/value.h"
#include "base/records/records.h"

namespace lumeris::io {
class Reader;
}

namespace lumeris::simplejson {

/// Keys that lead into a document: `{"time", "from"}`, or a list of texts made at run time.
class Path {
 public:
  Path(std::initializer_list<std::string_view> keys) : Keys(keys) {}
  Path(const std::vector<std::string>& keys) : Keys(keys.begin(), keys.end()) {}

  std::vector<std::string_view> Keys;
};

/// A dynamic JSON value with forgiving look-ups: a dashboard's model, a data source's settings. Numbers read from JSON
/// keep their text.
///
/// A `Json` is a handle. Its copies, and what its getters return, share objects and lists with it, so that edits
/// through any of them are seen by all; `DeepCopy` ends the sharing. A default one is the empty document, which holds
/// nothing: records hold a `Json` by value and use that state for "absent". Many tasks may read at once; an edit must
/// be the only access.
class Json {
 public:
  Json() = default;
  explicit Json(json::Value value) : data(std::move(value)) {}

  /// The raw value. A document converts to it, so that one document can be stored in another.
  const json::Value& Interface() const { return data; }
  operator const json::Value&() const { return data; }

  Json DeepCopy() const { return Json(data.DeepCopy()); }

  /// What is not there is an empty document.
  Json Get(std::string_view key) const { return Json(data[key]); }
  Json GetPath(const Path& path) const;
  Json GetIndex(int64_t index) const { return CheckGetIndex(index).value_or(Json()); }
  std::optional<Json> CheckGet(std::string_view key) const;
  std::optional<Json> CheckGetIndex(int64_t index) const;

  /// The object itself, shared.
  Result<json::Value> Map() const;
  /// The list's elements, which share their objects and lists with it.
  Result<std::vector<Json>> Array() const;
  Result<bool> Bool() const;
  Result<std::string> String() const;
  Result<lumeris::Bytes> Bytes() const;
  /// Null elements give empty texts; any other element that is no text makes the whole list empty, without an error.
  Result<std::vector<std::string>> StringArray() const;
  /// The integer readers refuse number texts like 2.5 and 1e3, and truncate stored doubles.
  Result<double> Float64() const;
  Result<int64_t> Int() const { return Int64(); }
  Result<int64_t> Int64() const;
  Result<uint64_t> Uint64() const;

  /// What the reader of the same name gives, or the fallback where it fails.
  json::Value MustMap(json::Value fallback = {}) const;
  std::vector<Json> MustArray(std::vector<Json> fallback = {}) const;
  bool MustBool(bool fallback = false) const { return data.AsBool().value_or(fallback); }
  std::string MustString(std::string_view fallback = {}) const;
  std::vector<std::string> MustStringArray(std::vector<std::string> fallback = {}) const;
  double MustFloat64(double fallback = 0) const { return data.AsDouble().value_or(fallback); }
  int64_t MustInt(int64_t fallback = 0) const { return MustInt64(fallback); }
  int64_t MustInt64(int64_t fallback = 0) const { return data.AsInt64().value_or(fallback); }
  uint64_t MustUint64(uint64_t fallback = 0) const { return data.AsUint64().value_or(fallback); }

  /// `Set`, `Del` and `SetIndex` do nothing to a value of the wrong kind, or for an index outside the list.
  void Set(std::string_view key, json::Value value) { data.Set(key, std::move(value)); }
  void Del(std::string_view key) { data.Erase(key); }
  void SetIndex(int64_t index, json::Value value);

  /// Replaces whatever is not an object on the way by one. An empty path replaces this handle's whole value.
  void SetPath(const Path& path, json::Value value);

  /// Compact, or indented by two spaces; keys ascending, < > & escaped.
  Result<std::string> Encode() const;
  Result<std::string> EncodePretty() const;

  /// Replaces the value by the first one of the text; a failure changes nothing.
  Result<> UnmarshalJSON(std::string_view text);

  bool IsZero() const { return data.IsNull(); }
  Result<> WriteJSON(json::Writer& writer) const { return data.WriteJSON(writer); }
  Result<> ReadJSON(json::Reader& reader) { return data.ReadJSON(reader); }
  Result<> WriteYAML(yaml::Writer& writer) const;
  Result<> ReadYAML(const yaml::Node& node);

  /// Stored as JSON text. The empty document gives nothing: NULL as an argument, the empty text in an inserted bean,
  /// no change in an updated one. A failing `FromDB` leaves an empty object; `Scan` of an empty text changes nothing.
  Result<std::optional<std::string>> ToDB() const;
  Result<> FromDB(std::string_view stored);
  Result<> ToValue(sql::Value& value) const;
  Result<> Scan(const sql::Value& source);

  friend bool operator==(const Json&, const Json&) = default;

 private:
  json::Value data;
};
RECORD(Json);

/// An empty object.
Json New();
Json NewFromAny(json::Value value);

/// The first value of a text or a stream.
Result<Json> NewJson(std::string_view text);
Result<Json> NewFromReader(io::Reader& stream);

}  // namespace lumeris::simplejson

#pragma once

#include <string>

#include "base/json/reader.h"
#include "plugin-sdk/data/labels.h"

/// Steps of reading the answer of an API that speaks like Prometheus.
namespace lumeris::converter {

// Where an object, an array or a text is due, null reads as an empty one.

/// Calls `visit` with each key. It must read or skip the value.
template <class Visitor>
void ForEachMember(json::Reader& reader, Visitor visit) {
  if (reader.SkipNull()) {
    return;
  }
  reader.BeginObject();
  while (const std::optional<std::string_view> key = reader.NextKey()) {
    visit(*key);
  }
}

/// Calls `visit` before each item. It must read or skip the item.
template <class Visitor>
void ForEachItem(json::Reader& reader, Visitor visit) {
  if (reader.SkipNull()) {
    return;
  }
  reader.BeginArray();
  while (reader.NextItem()) {
    visit();
  }
}

inline std::string_view ReadText(json::Reader& reader) {
  return reader.SkipNull() ? "" : reader.ReadString();
}

/// Adds to the labels.
inline void ReadLabels(json::Reader& reader, data::Labels& labels) {
  ForEachMember(reader, [&](std::string_view name) {
    std::string& value = labels[std::string(name)];
    value = ReadText(reader);
  });
}

// For arrays of a fixed length.

inline void ExpectItem(json::Reader& reader) {
  if (!reader.NextItem()) {
    reader.Fail("array is too short");
  }
}

inline void ExpectArrayEnd(json::Reader& reader) {
  if (reader.NextItem()) {
    reader.Fail("array is too long");
  }
}

}  // namespace lumeris::converter

#pragma once

// The form in which frames reach browsers. It has two parts, so that a stream can send the first only once:
//
//   {"schema":{"name":"cpu","fields":[{"name":"load","type":"number","typeInfo":{"frame":"float64"}}]},
//    "data":{"values":[[0.5,null]],"entities":[{"NaN":[1]}]}}
//
// Times are milliseconds. NaN and the infinities are null among the values, and their rows are listed as entities.

#include <string>

#include "base/errors/result.h"
#include "base/records/records.h"
#include "plugin-sdk/data/frame.h"

namespace lumeris::data {

/// Any other value selects neither part.
enum FrameInclude : int { IncludeBothParts = 1, IncludeDataPart = 2, IncludeSchemaPart = 3 };

/// Fails for fields of different lengths and for metadata or a configuration that JSON cannot hold.
Result<std::string> FrameToJSON(const Frame& frame, FrameInclude include);

/// Writes what `FrameToJSON` gives as one value within a larger text, whatever the writer's own escaping. When the
/// frame is at fault, nothing has been written and the writer has not failed.
Result<> WriteDataFrame(const Frame& frame, json::Writer& writer, FrameInclude include);

/// A generous guess at the length of the frame's JSON, made without a look at its cells: for `json::Writer::Reserve`.
/// A large text that grows by doubling spends a third of its time on copies and fresh pages.
size_t EstimateJSONSize(const Frame& frame);

/// Reads one value into the frame; the schema's fields are added to those that it has. After an error the frame is not
/// to be used.
///
/// The first column gives the number of rows and converts what it can: numbers from texts, texts from anything,
/// fractions cut. The others must have that length and values of their own kind.
Result<> ReadDataFrameJSON(Frame& frame, json::Reader& reader);

/// Both parts of a frame, encoded once for any number of readers and tasks.
class FrameJSONCache {
 public:
  /// What `FrameToJSON` gives. A cache that was made from no frame gives "{}".
  std::string Bytes(FrameInclude include) const;

  /// Whether a reader who has the other's schema needs no new one. False when there is no other.
  bool SameSchema(const FrameJSONCache* other) const { return other != nullptr && schema == other->schema; }

  std::string MarshalJSON() const { return Bytes(IncludeBothParts); }
  Result<> WriteJSON(json::Writer& writer) const;

 private:
  friend Result<FrameJSONCache> FrameToJSONCache(const Frame& frame);

  void Write(json::Writer& writer, FrameInclude include) const;

  std::string schema;
  std::string data;
};
RECORD(FrameJSONCache);

Result<FrameJSONCache> FrameToJSONCache(const Frame& frame);

}  // namespace lumeris::data

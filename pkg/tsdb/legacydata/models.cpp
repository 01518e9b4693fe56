/*
 * Defines the JSON form of the legacy query types. Most are described field by field, while data
 * frames and query results have code of their own: frames travel as an array of base64 texts, each
 * holding an Arrow file. Reading a result checks the shape of each part first, so that an error
 * names the field at fault.
 */
#include "pkg/tsdb/legacydata/models.h"

#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/json/json.h"
#include "pkg/services/datasources/models.h"
#include "plugin-sdk/data/arrow.h"

namespace lumeris::legacydata {
namespace {

// An empty array passes, and null doesn't, so callers test for null beforehand where a field is
// optional.
bool IsArrayOf(const json::Value& value, bool (*accepts)(const json::Value& item)) {
  return value.IsArray() && std::ranges::all_of(value.Items(), accepts);
}

bool IsTable(const json::Value& value) {
  return IsArrayOf(value["columns"], [](const json::Value& column) { return column["text"].IsString(); }) &&
         IsArrayOf(value["rows"], [](const json::Value& row) { return row.IsArray(); });
}

// Makes sure that all items are strings before decoding any, which is why AsString can be
// dereferenced below. The errors tell a wrong shape from text that isn't base64.
Result<DataFrames> ReadFrames(const json::Value& texts) {
  if (!IsArrayOf(texts, [](const json::Value& text) { return text.IsString(); })) {
    return errors::New("can't decode field dataframes - not an array of byte arrays");
  }
  std::vector<std::string> files;
  for (const json::Value& text : texts.Items()) {
    files.push_back(TRY_OR(crypto::Base64Decode(*text.AsString()),
                           errors::New("can't decode field dataframes - not an array of arrow frames")));
  }
  data::Frames frames = TRY(data::UnmarshalArrowFrames(files));
  // The files go along with the frames they were decoded into. They are moved only now because
  // UnmarshalArrowFrames still needed them.
  return DataFrames(std::move(frames), std::move(files));
}

}  // namespace

DESCRIBE(DataSubQuery, FIELD(RefID, .json = "refId"), FIELD(Model, .json = "model,omitempty"),
         FIELD(DataSource, .json = "datasource"), FIELD(MaxDataPoints, .json = "maxDataPoints"),
         FIELD(IntervalMS, .json = "intervalMs"), FIELD(QueryType, .json = "queryType"));

DESCRIBE(DataTimeSeries, FIELD(Name, .json = "name"), FIELD(Points, .json = "points"),
         FIELD(Tags, .json = "tags,omitempty"));

DESCRIBE(DataTableColumn, FIELD(Text, .json = "text"));

DESCRIBE(DataTable, FIELD(Columns, .json = "columns"), FIELD(Rows, .json = "rows"));

DESCRIBE_OPAQUE(DataFrames);
DESCRIBE_OPAQUE(DataQueryResult);

DESCRIBE(DataResponse, FIELD(Results, .json = "results"), FIELD(Message, .json = "message,omitempty"));

// Encodes the frames on the first call and keeps the files for later ones. After a failure nothing
// is kept, so the next call tries again.
Result<std::vector<std::string>> DataFrames::Encoded() const {
  if (!encoded) {
    encoded = TRY(data::MarshalArrow(decoded));
  }
  return *encoded;
}

Result<> DataFrames::WriteJSON(json::Writer& writer) const {
  // Encoding comes before the array is begun, so a failure here writes nothing.
  const std::vector<std::string> files = TRY(Encoded());
  writer.BeginArray();
  for (const std::string& file : files) {
    writer.String(crypto::Base64Encode(file));
  }
  writer.EndArray();
  return {};
}

// The error and the meta are left out when they are empty, but "refId", "series", "tables" and
// "dataframes" are written each time. If one of the parts fails, the object remains unfinished in
// the writer.
Result<> DataQueryResult::WriteJSON(json::Writer& writer) const {
  writer.BeginObject();
  if (!ErrorString.empty()) {
    writer.Key("error").String(ErrorString);
  }
  writer.Key("refId").String(RefID);
  if (!Meta.IsZero()) {
    writer.Key("meta").Write(Meta);
  }
  writer.Key("series");
  TRY(json::Write(writer, Series));
  writer.Key("tables");
  TRY(json::Write(writer, Tables));
  writer.Key("dataframes");
  TRY(json::Write(writer, Dataframes));
  writer.EndObject();
  return {};
}

Result<> DataQueryResult::ReadJSON(json::Reader& reader) {
  const json::Value document = reader.ReadValue();
  TRY(reader.Status());
  // Everything is collected in a local result and moved over at the end, so a failed read leaves
  // this object as it was.
  DataQueryResult result;
  // The only field that must be present; the others may be null.
  const std::optional<std::string_view> refID = document["refId"].AsString();
  if (!refID) {
    return errors::New("can't decode field refId - not a string");
  }
  result.RefID = *refID;
  result.Meta = simplejson::Json(document["meta"]);
  // Null is accepted as no meta, but a number, text or array is not.
  if (!document["meta"].IsNull() && !document["meta"].IsObject()) {
    return errors::New("can't decode field meta - not a JSON object");
  }
  if (const json::Value& tables = document["tables"]; !tables.IsNull()) {
    // The check covers the outline only: columns with a text, and rows that are arrays. The
    // conversion after it can still fail.
    if (!IsArrayOf(tables, IsTable)) {
      return errors::New("can't decode field tables - not an array of Tables");
    }
    TRY(json::FromValue(tables, result.Tables));
  }
  if (const json::Value& frames = document["dataframes"]; !frames.IsNull()) {
    result.Dataframes = TRY(ReadFrames(frames));
  }
  *this = std::move(result);
  return {};
}

}  // namespace lumeris::legacydata

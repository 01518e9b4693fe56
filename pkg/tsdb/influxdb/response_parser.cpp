/*
 * Turns the JSON that an InfluxDB server answers to InfluxQL statements into data frames. Parse
 * decodes the whole body first, then pairs results with queries by position and files each outcome
 * under the query's RefID. A row with a time column gives one frame of times and values for each
 * column of plain values; a row without one gives a single list of names. The answer carries no
 * column types, so a column's type is taken from its values, and values that don't suit it are
 * left out or become null.
 */
#include "pkg/tsdb/influxdb/response_parser.h"

#include <algorithm>
#include <map>

#include "base/json/json.h"
#include "base/regex/regex.h"
#include "base/text/format.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "plugin-sdk/data/frame_meta.h"

namespace lumeris::influxdb {
namespace {

using ValueList = std::vector<json::Value>;

struct Row {
  std::string Name;
  std::map<std::string, std::string> Tags;
  std::vector<std::string> Columns;
  std::vector<ValueList> Values;
};
DESCRIBE(Row, FIELD(Name, .json = "name"), FIELD(Tags, .json = "tags"), FIELD(Columns, .json = "columns"),
         FIELD(Values, .json = "values"));

/// What the server answers to one statement.
struct StatementResult {
  std::vector<Row> Series;
  std::string Error;
};
DESCRIBE(StatementResult, FIELD(Series, .json = "series"), FIELD(Error, .json = "error"));

// Error here concerns the whole answer and outranks Results; the error of a single statement is in
// its StatementResult.
struct Response {
  std::vector<StatementResult> Results;
  std::string Error;
};
DESCRIBE(Response, FIELD(Results, .json = "results"), FIELD(Error, .json = "error"));

Result<Response> ParseJSON(io::Reader& body) {
  json::Reader reader(body);
  Response response;
  TRY(json::Read(reader, response));
  // Anything after the answer makes it invalid. ExpectEnd hands back no result that is used here,
  // so Status has to be asked afterwards.
  reader.ExpectEnd();
  TRY(reader.Status());
  return response;
}

/// Null when the list is too short.
const json::Value& ValueAt(const ValueList& values, size_t index) {
  // The function returns a reference, so the null for short lists has to outlive the call.
  static const json::Value missing;
  return index < values.size() ? values[index] : missing;
}

/// The kind of the column's first value that is not null.
json::Kind TypeOf(const std::vector<ValueList>& lists, size_t column) {
  for (const ValueList& values : lists) {
    if (const json::Value& value = ValueAt(values, column); !value.IsNull()) {
      return value.GetKind();
    }
  }
  // A column without any value ends up here, and NewValueField then makes it a field of nullable
  // numbers.
  return json::Kind::Null;
}

// Tags come in the order of their keys, since they are in a map: "cpu" with host=a and zone=z
// gives "cpu.mean { host: a zone: z }" for the column "mean". Without tags the braces are left out
// too.
std::string BuildFrameNameFromQuery(const Row& row, std::string_view column) {
  const std::string tags =
      text::Join(row.Tags, " ", [](const auto& tag) { return text::Format("%s: %s", tag.first, tag.second); });
  return text::Format("%s.%s%s", row.Name, column, tags.empty() ? "" : text::Format(" { %s }", tags));
}

/// What a placeholder stands for; nothing when it is none.
std::optional<std::string> ValueOfPlaceholder(std::string_view placeholder, const Row& row, std::string_view column,
                                              const Query& query) {
  if (placeholder == "m" || placeholder == "measurement") {
    return query.Measurement;
  }
  if (placeholder == "col") {
    return std::string(column);
  }
  // A number picks a part of the row's name between dots, counted from 0: for "a.b.c", 1 gives "b"
  // and 3 gives nothing.
  if (const Result<int64_t> index = text::ParseInt(placeholder); index && *index >= 0) {
    const std::vector<std::string> segments = text::Split(row.Name, ".");
    const auto position = static_cast<size_t>(*index);
    return position < segments.size() ? std::optional(segments[position]) : std::nullopt;
  }
  // ConsumePrefix shortens the placeholder itself, so what is looked up below is the bare key of
  // the tag.
  if (text::ConsumePrefix(placeholder, "tag_")) {
    const auto tag = row.Tags.find(std::string(placeholder));
    // A tag with an empty value still counts as found, so its placeholder disappears from the
    // name.
    return tag != row.Tags.end() ? std::optional(tag->second) : std::nullopt;
  }
  return std::nullopt;
}

std::string FormatFrameName(const Row& row, std::string_view column, const Query& query) {
  if (query.Alias.empty()) {
    return BuildFrameNameFromQuery(row, column);
  }
  // Matches [[name]], where the name may have dots, and $name, which ends at a dot. One closing
  // bracket is enough for a match and further ones are swallowed, but then the marks below don't
  // come off completely.
  static const regex::Regex placeholder = regex::Regex::MustCompile(R"(\[\[([@/\w-]+)(\.[@/\w-]+)*\]\]*|\$[@\w-]*)");
  return placeholder.ReplaceAllWith(query.Alias, [&](const regex::Match& match) {
    std::string name(match[0]);
    // Each mark is removed once at most. "[[col]]]" becomes "col]", which is no placeholder, and
    // so the text stays as it was written.
    for (const std::string_view mark : {"[[", "]]", "$"}) {
      name = text::Replace(name, mark, "", 1);
    }
    // Unknown placeholders keep their original text, marks included.
    return ValueOfPlaceholder(name, row, column, query).value_or(std::string(match[0]));
  });
}

/// The names that a SHOW statement lists.
data::FramePtr ListOf(const Row& row, const Query& query) {
  // Each value of a tag comes after the tag's key.
  const bool isOfTagValues = text::AsciiFindFold(query.RawQuery, "show tag values") != std::string_view::npos;
  const data::FieldPtr names = data::NewField<std::string>("value");
  for (const ValueList& values : row.Values) {
    // Values that are missing or aren't strings are skipped, while duplicates stay.
    if (const json::Value& value = ValueAt(values, isOfTagValues ? 1 : 0); value.IsString()) {
      names->Push(std::string(*value.AsString()));
    }
  }
  return data::NewFrame(row.Name, {names});
}

// Only the field of numbers is nullable, and PushValue relies on that to tell it from the other
// two. Any kind but strings and booleans gets it, also Null.
data::FieldPtr NewValueField(json::Kind kind, const Row& row) {
  std::optional<data::Labels> labels;
  if (!row.Tags.empty()) {
    labels.emplace(row.Tags.begin(), row.Tags.end());
  }
  switch (kind) {
    case json::Kind::String:
      return data::NewField<std::string>("value", labels);
    case json::Kind::Bool:
      return data::NewField<bool>("value", labels);
    default:
      return data::NewField<data::Optional<double>>("value", labels);
  }
}

/// Whether the value fits into the field, which then has it. Fields of numbers take anything else as null.
bool PushValue(data::Field& field, const json::Value& value) {
  // Numbers never refuse a value, so a row with a valid time keeps its place in the series with a
  // null. Booleans and strings refuse nulls and other types, and the caller drops the row.
  if (field.Nullable()) {
    const std::optional<double> number = value.AsDouble();
    number ? field.Push(*number) : field.PushNull();
    return true;
  }
  if (field.Type() == data::types::Bool) {
    const std::optional<bool> boolean = value.AsBool();
    if (boolean) {
      field.Push(*boolean);
    }
    return boolean.has_value();
  }
  const std::optional<std::string_view> text = value.AsString();
  if (text) {
    field.Push(std::string(*text));
  }
  return text.has_value();
}

// The timestamp is the first value of each list, in Unix milliseconds; the column says where the
// value is.
data::FramePtr SeriesOf(const Row& row, size_t column, json::Kind kind, const Query& query) {
  const data::FieldPtr times = data::NewField<Time>("time");
  const data::FieldPtr values = NewValueField(kind, row);
  times->Reserve(static_cast<int64_t>(row.Values.size()));
  values->Reserve(static_cast<int64_t>(row.Values.size()));
  for (const ValueList& list : row.Values) {
    const std::optional<int64_t> timestamp = ValueAt(list, 0).AsInt64();
    // The order matters: the value is pushed only after the timestamp proved to be an integer, and
    // the time only after the value was accepted. Otherwise the two fields would differ in length.
    if (timestamp && PushValue(*values, ValueAt(list, column))) {
      times->Push(Time::FromUnixMilli(*timestamp).UTC());
    }
  }

  data::FramePtr frame = data::NewFrame(FormatFrameName(row, row.Columns[column], query), {times, values});
  values->EnsureConfig().DisplayNameFromDS = frame->Name;
  frame->EnsureMeta().ExecutedQueryString = query.RawQuery;
  return frame;
}

data::Frames TransformRows(const std::vector<Row>& rows, const Query& query) {
  data::Frames frames;
  for (const Row& row : rows) {
    // This check ignores case, but the one that skips the column below doesn't, so a column "Time"
    // beside "time" becomes a series of its own.
    const bool hasTimes =
        std::ranges::any_of(row.Columns, [](std::string_view name) { return text::AsciiEqualFold(name, "time"); });
    if (!hasTimes) {
      frames.push_back(ListOf(row, query));
      continue;
    }
    for (size_t column = 0; column < row.Columns.size(); ++column) {
      const json::Kind kind = TypeOf(row.Values, column);
      // A column whose first value is an array or an object gives no frame at all.
      const bool isPlain = kind != json::Kind::Array && kind != json::Kind::Object;
      if (row.Columns[column] != "time" && isPlain) {
        frames.push_back(SeriesOf(row, column, kind, query));
      }
    }
  }
  return frames;
}

}  // namespace

backend::QueryDataResponse ResponseParser::Parse(io::Reader& body, std::span<const Query> queries) {
  backend::QueryDataResponse response;
  const Result<Response> answer = ParseJSON(body);
  if (!answer) {
    // The failure can't be assigned to one query, so it goes under the fixed name "A", whatever
    // the queries are called.
    response.Responses["A"].Error = answer.Err();
    return response;
  }
  if (!answer->Error.empty()) {
    response.Responses["A"].Error = errors::New(answer->Error);
    return response;
  }
  // Results beyond the queries are ignored, and a query beyond the results gets no entry.
  for (size_t i = 0; i < std::min(answer->Results.size(), queries.size()); ++i) {
    const StatementResult& result = answer->Results[i];
    // Assigning an empty response means that of two queries with the same RefID the later one
    // replaces the earlier.
    backend::DataResponse& entry = response.Responses[queries[i].RefID] = {};
    // A failed statement affects its own query only; the others still get their frames.
    if (result.Error.empty()) {
      entry.Frames = TransformRows(result.Series, queries[i]);
    } else {
      entry.Error = errors::New(result.Error);
    }
  }
  return response;
}

}  // namespace lumeris::influxdb

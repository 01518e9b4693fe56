/*
 * Runs the SQL queries of a request side by side and turns each result into a data frame.
 * QueryData reads the models first and then starts a task per query, which goes through
 * ExecuteQuery: ExpandMacros completes the SQL, ReadTable runs it and notes which columns hold
 * times and metrics, and MakeFrame converts the columns and, for time series, widens and fills the
 * frame. The tasks share the handler's const members, but each writes only to its own Task. Errors
 * of macros and of the database pass through TransformQueryError before they reach the response.
 */
#include "pkg/tsdb/sqleng/sql_engine.h"

#include <algorithm>
#include <utility>

#include "base/errors/guard.h"
#include "base/json/json.h"
#include "base/net/errors.h"
#include "base/sql/db.h"
#include "base/tasks/group.h"
#include "base/text/strings.h"
#include "base/time/duration_text.h"
#include "pkg/tsdb/from_alert.h"
#include "pkg/tsdb/intervalv2/intervalv2.h"
#include "pkg/tsdb/sqleng/time_series.h"
#include "plugin-sdk/data/field_config.h"
#include "plugin-sdk/data/frame_meta.h"
#include "plugin-sdk/data/numbers.h"
#include "plugin-sdk/data/sqlutil/sqlutil.h"

namespace lumeris::sqleng {
namespace {

constexpr std::string_view FormatTable = "table";
constexpr std::string_view FormatTimeSeries = "time_series";

/// The columns that mean something by their name or type; -1 for none.
struct ColumnRoles {
  // These are indexes into the columns of the result, and so into the fields of the frame as it
  // was read. They no longer fit once the frame has been widened.
  int64_t Time = -1;
  int64_t TimeEnd = -1;
  int64_t Metric = -1;
};

/// The macros that every data source has, whatever its dialect.
Result<std::string> InterpolateSharedMacros(const backend::DataQuery& query, std::string_view timeInterval,
                                            std::string_view sql) {
  // The data source's interval text is parsed only for a query without an interval of its own, so
  // a malformed text there fails just those queries.
  const Duration lowest =
      query.Interval != 0s ? query.Interval : TRY(intervalv2::GetIntervalFrom(timeInterval, "", 0, 60s));
  const intervalv2::Interval interval = intervalv2::Calculate(query.TimeRange, lowest, query.MaxDataPoints);
  // "$__interval_ms" comes first, since it begins with "$__interval".
  std::string text = text::ReplaceAll(sql, "$__interval_ms", text::Format("%d", interval.Milliseconds()));
  text = text::ReplaceAll(text, "$__interval", interval.Text);
  // The empty parentheses belong to the text that is searched for. A call with a space between
  // them is not replaced here and reaches the dialect's engine as it is.
  text = text::ReplaceAll(text, "$__unixEpochFrom()", text::Format("%d", query.TimeRange.From.Unix()));
  return text::ReplaceAll(text, "$__unixEpochTo()", text::Format("%d", query.TimeRange.To.Unix()));
}

std::optional<FillSettings> FillSettingsOf(const QueryJson& model) {
  if (!model.Fill) {
    return std::nullopt;
  }
  // Seconds become nanoseconds: 1.5 gives 1500000000. A plain cast of a double that does not fit
  // into int64_t would be undefined, hence the clamped conversion.
  FillSettings fill{.Interval = Duration(data::TruncateClamped<int64_t>(model.FillInterval * 1e9))};
  // The comparison ignores case because a stored model may say "VALUE". Any other text, "previous"
  // included, leaves Missing at its default.
  if (text::AsciiEqualFold(model.FillMode, "null")) {
    fill.Missing.Mode = data::FillMode::Null;
  } else if (text::AsciiEqualFold(model.FillMode, "value")) {
    fill.Missing = {data::FillMode::Value, model.FillValue};
  }
  return fill;
}

bool Contains(const std::vector<std::string>& names, std::string_view name) {
  return std::ranges::find(names, name) != names.end();
}

bool IsText(const data::Field& field) {
  return field.Type().NonNullableType() == data::types::String;
}

/// With a single text column, its values are names enough for the series in a panel. Alerts need the label, too.
void NameSeriesByMetric(const data::Frame& frame, bool fromAlert) {
  for (const data::FieldPtr& field : frame.Fields) {
    const data::Labels& labels = field->LabelsOrEmpty();
    // The time field has no labels and so is passed over, and a series that carries further labels
    // keeps its name.
    if (labels.size() == 1 && labels.begin()->first == "metric") {
      field->Name = std::string(labels.begin()->second);
      if (fromAlert) {
        field->SetConfig({.DisplayNameFromDS = field->Name});
      } else {
        // This must come after the name has been copied, since `labels` may refer to what is
        // dropped here.
        field->Labels.reset();
      }
    }
  }
}

/// The dialects go by the names of types, which don't tell that a number has no sign.
std::vector<sqlutil::Converter> ForUnsignedColumns(const std::vector<sql::Column>& columns) {
  std::vector<sqlutil::Converter> converters;
  for (const sql::Column& column : columns) {
    // The converter finds its column by name, and it is nullable so that a NULL in an unsigned
    // column can be kept.
    if (column.Scan == sql::ScanType::Uint64) {
      converters.push_back(
          {.InputColumnName = column.Name, .FrameConverter = sqlutil::ConverterTo(data::types::NullableUint64)});
    }
  }
  return converters;
}

}  // namespace

struct DataSourceHandler::Table {
  data::FramePtr Frame;
  ColumnRoles Roles;
};

DataSourceHandler::DataSourceHandler(HandlerConfig config, std::unique_ptr<sql::DB> db,
                                     std::unique_ptr<const SqlQueryResultTransformer> transformer,
                                     std::unique_ptr<const SQLMacroEngine> macroEngine, log::Logger logger)
    : transformer(std::move(transformer)),
      macroEngine(std::move(macroEngine)),
      logger(std::move(logger)),
      timeInterval(std::move(config.SourceInfo.JsonData.TimeInterval)),
      timeColumnNames(std::move(config.TimeColumnNames)),
      metricColumnTypes(std::move(config.MetricColumnTypes)),
      rowLimit(config.RowLimit),
      db(std::move(db)) {
  // `this->` matters here: the parameter of the same name hides the member and has already been
  // moved from. Of the settings, only TimeInterval has been moved out, so the numbers are still
  // there to read.
  this->db->SetMaxOpenConns(config.SourceInfo.JsonData.MaxOpenConns);
  this->db->SetMaxIdleConns(config.SourceInfo.JsonData.MaxIdleConns);
  this->db->SetConnMaxLifetime(SpanOf(config.SourceInfo.JsonData.ConnMaxLifetime, 1s));
  // The connections are shared by whoever queries this data source. Without this, a temporary
  // table that one query leaves in its session could answer the next query in place of the real
  // table.
  this->db->SetClearsSessions(true);
}

DataSourceHandler::~DataSourceHandler() {
  logger.Debug("Disposing engine...");
  db->Close();
  logger.Debug("Engine disposed");
}

Result<std::shared_ptr<DataSourceHandler>> NewQueryDataHandler(
    HandlerConfig config, std::unique_ptr<const SqlQueryResultTransformer> transformer,
    std::unique_ptr<const SQLMacroEngine> macroEngine, log::Logger logger) {
  logger.Debug("Creating engine...");
  Result<std::unique_ptr<sql::DB>> db = sql::Open(config.Driver, config.ConnectionString);
  logger.Debug("Engine created");
  // The configuration is handed on only here, after Open has read the driver and the connection
  // string from it.
  return std::make_shared<DataSourceHandler>(std::move(config), TRY(std::move(db)), std::move(transformer),
                                             std::move(macroEngine), std::move(logger));
}

Result<backend::QueryDataResponse> DataSourceHandler::QueryData(const Context& ctx,
                                                                const backend::QueryDataRequest& request) const {
  struct Task {
    // Refers into the request, which outlives the tasks because QueryData waits for them before it
    // returns.
    const backend::DataQuery& Query;
    QueryJson Model;
    backend::DataResponse Response;
  };
  std::vector<Task> tasks;
  for (const backend::DataQuery& query : request.Queries) {
    QueryJson model;
    // A failure in this loop returns while no statement is running yet, which is why the tasks are
    // started in a loop of their own.
    TRY_OR(json::Unmarshal(query.JSON, model), errors::Format("error unmarshal query json: %w", error));
    // A query without SQL gets no entry in the response, not even an empty one.
    if (!model.RawSql.empty()) {
      tasks.push_back({query, std::move(model), {}});
    }
  }

  const bool fromAlert = tsdb::IsFromAlert(request);
  tasks::Group group(ctx, tasks::Group::OnFailure::KeepGoing);
  // The tasks hold references to the elements of the vector, so it must not grow from here on.
  for (Task& task : tasks) {
    group.Start([this, &task, fromAlert](const Context& running) -> Result<> {
      // A crash, for instance in a dialect's macro engine, is caught here and becomes the error of
      // this query alone. The task still returns success, so the other queries keep their answers.
      const Result<> ended =
          errors::Guard([&] { task.Response = ExecuteQuery(running, task.Query, std::move(task.Model), fromAlert); });
      if (!ended) {
        const auto& fault = *ended.Err().As<errors::Caught>();
        logger.FromContext(running).Error("executeQuery panic", "error", fault.Reason, "stack", fault.Stack);
        task.Response = {.Frames = {}, .Error = fault.Reason};
      }
      return {};
    });
  }
  // The responses are complete only after this, so nothing may read them earlier.
  TRY(group.Wait());

  backend::QueryDataResponse response;
  for (Task& task : tasks) {
    // If two queries have the same RefID, the later one in the request wins, whichever finished
    // first.
    response.Responses.insert_or_assign(task.Query.RefID, std::move(task.Response));
  }
  return response;
}

backend::DataResponse DataSourceHandler::ExecuteQuery(const Context& ctx, const backend::DataQuery& query,
                                                      QueryJson model, bool fromAlert) const {
  // A model that leaves the format out has passed already, since its default is "time_series". The
  // check comes before any SQL runs, and its error carries no frame.
  if (model.Format != FormatTable && model.Format != FormatTimeSeries) {
    return {.Frames = {}, .Error = errors::Format("Unrecognized query model format: %q", model.Format)};
  }
  // Lives outside the lambda so that it survives an early return from there. It stays empty when
  // the macros fail, and holds the expanded text when a later step does.
  std::string executed;
  const auto execute = [&]() -> Result<data::FramePtr> {
    executed =
        TRY_OR(ExpandMacros(query, model), errors::Format("interpolation failed: %w", TransformQueryError(ctx, error)));
    return MakeFrame(ctx, TRY(ReadTable(ctx, executed, model.Format)), model, query.TimeRange, fromAlert);
  };
  const Result<data::FramePtr> frame = execute();

  // A user who gets an error also wants to see what was executed.
  const data::FramePtr shown = frame ? *frame : data::NewFrame("");
  shown->EnsureMeta().ExecutedQueryString = std::move(executed);
  return {.Frames = data::Frames{shown}, .Error = frame ? std::nullopt : std::optional(frame.Err())};
}

Result<std::string> DataSourceHandler::ExpandMacros(const backend::DataQuery& query, QueryJson& model) const {
  // The order matters twice. The dialect gets a text whose shared macros are replaced, and it may
  // change the fill settings of the model, which MakeFrame reads afterwards from the same object.
  const std::string sql = TRY(InterpolateSharedMacros(query, timeInterval, model.RawSql));
  return macroEngine->Interpolate(model, query.TimeRange, sql);
}

Result<DataSourceHandler::Table> DataSourceHandler::ReadTable(const Context& ctx, std::string_view sql,
                                                              std::string_view format) const {
  // Query needs the scope before there are rows, yet it has to end before them. Locals are
  // destroyed in reverse order, so it is moved below into a variable declared after the rows.
  CancelScope statement = ctx.WithCancel();
  sql::Rows rows =
      TRY_OR(db->Query(statement, sql), errors::Format("db query error: %w", TransformQueryError(ctx, error)));
  // Ends before the rows are closed, which would read all that the row limit has left.
  const CancelScope endsFirst = std::move(statement);

  Table table;
  const std::vector<sql::Column>& columns = rows.Columns();
  for (int64_t i = 0; i < std::ssize(columns); ++i) {
    const sql::Column& column = columns[i];
    // Names are compared exactly, and the last match wins if several columns have one.
    if (Contains(timeColumnNames, column.Name)) {
      table.Roles.Time = i;
    }
    // Only a table gives "timeend" a meaning. A column named "metric" takes the role even from one
    // that was chosen by its type, while a type counts only as long as no column has the role.
    // With time, host and metric, where both texts are VARCHAR, host gets the role at index 1 and
    // loses it to metric at index 2.
    if (format == FormatTable && column.Name == "timeend") {
      table.Roles.TimeEnd = i;
    } else if (column.Name == "metric" ||
               (table.Roles.Metric < 0 && Contains(metricColumnTypes, column.DatabaseType))) {
      table.Roles.Metric = i;
    }
  }
  std::vector<sqlutil::Converter> converters = ForUnsignedColumns(columns);
  std::ranges::copy(transformer->GetConverterList(), std::back_inserter(converters));
  table.Frame = TRY_OR(sqlutil::FrameFromRows(rows, rowLimit, converters),
                       errors::Format("convert frame from rows error: %w", error));
  return table;
}

Result<data::FramePtr> DataSourceHandler::MakeFrame(const Context& ctx, Table table, const QueryJson& model,
                                                    const backend::TimeRange& range, bool fromAlert) const {
  data::FramePtr frame = std::move(table.Frame);
  const ColumnRoles& roles = table.Roles;
  // Comes before the look for a time column, so a query that finds nothing answers with its empty
  // columns and not with an error.
  if (frame->Rows() == 0) {
    return frame;
  }
  // Tables get this conversion too, so a number such as 1600000000 in a time column shows as a
  // time in either format. Columns at -1 are skipped.
  for (const auto& [column, name] : {std::pair(roles.Time, "time"), std::pair(roles.TimeEnd, "timeend")}) {
    if (column >= 0) {
      TRY_OR(ConvertSQLTimeColumnToEpochMS(*frame, column),
             errors::Format("converting time columns failed: failed to convert %s column: %w", name, error));
    }
  }
  if (model.Format == FormatTable) {
    return frame;
  }

  if (roles.Time < 0) {
    return errors::New("db has no time column: no time column found");
  }
  frame->Fields[roles.Time]->Name = "Time";
  for (int64_t i = 0; i < std::ssize(frame->Fields); ++i) {
    // Text columns stay text because they become the labels of the series when the frame is
    // widened. The metric column is spared whatever its type.
    if (i != roles.Time && i != roles.Metric && !IsText(*frame->Fields[i])) {
      TRY_OR(ConvertSQLValueColumnToFloat(*frame, i), errors::Format("convert value to float failed: %w", error));
    }
  }
  const std::optional<FillSettings> fill = FillSettingsOf(model);
  if (frame->TimeSeriesSchema().Type == data::TimeSeriesType::Long) {
    // Widening leaves gaps where a series has no value at a time that another one has. The fill
    // mode already applies to those, before Resample adds the times that are missing altogether.
    const std::optional<data::FillMissing> missing = fill ? std::optional(fill->Missing) : std::nullopt;
    // Counted before the frame is replaced. A long frame of three columns has a time, a text and a
    // value, so the text alone can name the series: "a" and "b" instead of value{metric=a} and
    // value{metric=b}. With a second text column, the labels have to stay.
    const size_t columns = frame->Fields.size();
    frame = TRY_OR(data::LongToWide(*frame, missing, MaxCells),
                   errors::Format("failed to convert long to wide series when converting from dataframe: %w", error));
    if (columns == 3) {
      NameSeriesByMetric(*frame, fromAlert);
    }
  }
  if (fill) {
    const Result<data::FramePtr> resampled = Resample(frame, *fill, range);
    // Failing to fill does not fail the query: the user gets the points that were read, along with
    // a warning.
    if (resampled) {
      return *resampled;
    }
    logger.FromContext(ctx).Error("Failed to resample dataframe", "err", resampled.Err());
    frame->AppendNotices({{.Severity = data::NoticeSeverity::Warning, .Text = "Failed to resample dataframe"}});
  }
  return frame;
}

Error DataSourceHandler::TransformQueryError(const Context& ctx, const Error& error) const {
  // This comes before the dialect's transformer is asked, so that the details of a network failure
  // go to the log and not into the response.
  if (error.As<net::OpError>() != nullptr) {
    logger.FromContext(ctx).Error("query error", "err", error);
    return ErrConnectionFailed;
  }
  return transformer->TransformQueryError(error);
}

}  // namespace lumeris::sqleng

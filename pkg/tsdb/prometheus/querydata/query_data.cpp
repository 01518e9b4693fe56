/*
 * Runs the queries of a request against Prometheus and turns the answers into named frames.
 * Execute parses each query and hands it to Fetch, which sends up to three requests, instant,
 * range and exemplar, and joins their results in that order. ParseResponse reads each body as a
 * stream, adds metadata and names, and thins out exemplars. Errors take two routes: a failed
 * instant or range request ends the whole Execute, while an error found in a readable answer
 * travels in that query's response beside its frames.
 */
#include "pkg/tsdb/prometheus/querydata/query_data.h"

#include "base/json/reader.h"
#include "pkg/tsdb/from_alert.h"
#include "pkg/tsdb/prometheus/querydata/exemplars.h"
#include "pkg/tsdb/prometheus/utils/utils.h"
#include "pkg/util/converter/prometheus.h"
#include "plugin-sdk/data/field_config.h"
#include "plugin-sdk/data/frame_meta.h"

namespace lumeris::querydata {
namespace {

using backend::DataResponse;
using prometheus::models::Query;

http::Header ToHttpHeader(const std::map<std::string, std::string>& headers) {
  http::Header header;
  for (const auto& [name, value] : headers) {
    header.AddVerbatim(name, value);
  }
  return header;
}

// The answer must already have a list of frames, even an empty one. Of two errors both texts are
// kept, but only the newer one is wrapped and can still be recognized by its kind.
void Append(DataResponse& answer, DataResponse more) {
  if (more.Frames) {
    answer.Frames->insert(answer.Frames->end(), more.Frames->begin(), more.Frames->end());
  }
  if (more.Error) {
    answer.Error = answer.Error ? errors::Format("%v %w", *answer.Error, *more.Error) : *more.Error;
  }
}

/// The value has the frame's name, by which panels show it.
void NameFrame(const Query& query, data::Frame& frame) {
  // Needs at least two fields, which AddMetadata checks before the call.
  data::Field& value = *frame.Fields[1];
  frame.Name = query.SeriesName(value.LabelsOrEmpty());
  if (!frame.Name.empty()) {
    value.SetConfig({.DisplayNameFromDS = frame.Name});
  }
}

// A wide frame holds one series per column, so each column of numbers is named by its own labels.
// The type check leaves out the time.
void NameFields(const Query& query, data::Frame& frame) {
  for (const data::FieldPtr& field : frame.Fields) {
    if (field->Type() == data::types::Float64 || field->Type() == data::types::NullableFloat64) {
      field->Name = query.SeriesName(field->LabelsOrEmpty());
    }
  }
}

void AddMetadata(const Query& query, bool isWide, const data::Frames& frames) {
  const std::string executed = query.ExecutedQueryString();
  for (const data::FramePtr& frame : frames) {
    frame->EnsureMeta().ExecutedQueryString = executed;
    if (frame->Fields.size() >= 2) {
      // In milliseconds: a step of 15s gives 15000.
      frame->Fields[0]->SetConfig({.Interval = static_cast<double>(query.Step / 1ms)});
      isWide ? NameFields(query, *frame) : NameFrame(query, *frame);
    }
  }
}

}  // namespace

Result<backend::QueryDataResponse> QueryData::Execute(const Context& ctx,
                                                      const backend::QueryDataRequest& request) const {
  const bool fromAlert = tsdb::IsFromAlert(request);
  backend::QueryDataResponse response;
  for (const backend::DataQuery& dataQuery : request.Queries) {
    // A query that can't be parsed ends the request, and the answers fetched before it are
    // dropped.
    const Query query = TRY(prometheus::models::Parse(dataQuery, timeInterval, fromAlert));
    // If two queries share a RefID, the later one replaces the answer of the earlier.
    response.Responses.insert_or_assign(dataQuery.RefID, TRY(Fetch(ctx, query, request.Headers)));
  }
  return response;
}

Result<DataResponse> QueryData::Fetch(const Context& ctx, const Query& query,
                                      const std::map<std::string, std::string>& headers) const {
  const log::Logger log = logger.FromContext(ctx);
  log.Debug("Sending query", "start", query.Start, "end", query.End, "step", query.Step, "query", query.Expr);
  const tracing::ScopedSpan span = prometheus::utils::StartTrace(ctx, tracer, query);
  const http::Header header = ToHttpHeader(headers);

  // Starts with an empty list, not with none, because Append inserts into it.
  DataResponse answer{.Frames = data::Frames()};
  if (query.InstantQuery) {
    Append(answer, TRY(ParseResponse(client.QueryInstant(span.Context(), query, header), query)));
  }
  if (query.RangeQuery) {
    Append(answer, TRY(ParseResponse(client.QueryRange(span.Context(), query, header), query)));
  }
  if (query.ExemplarQuery) {
    // Exemplars are an extra: without them the panel still shows its series.
    Result<DataResponse> exemplars = ParseResponse(client.QueryExemplars(span.Context(), query, header), query);
    // The failure may be that of the request or one that came inside a readable answer.
    const std::optional<Error> failure = exemplars ? exemplars->Error : exemplars.Err();
    // A cancelled query only means that the caller has left, so it is not worth an error in the
    // log.
    if (failure && !failure->Is(ErrCanceled)) {
      log.Error("Exemplar query failed", "query", query.Expr, "err", *failure);
    }
    if (exemplars) {
      // Without this, Append would make the failed extra an error of the whole answer. Frames that
      // did arrive are still added.
      exemplars->Error.reset();
      Append(answer, *std::move(exemplars));
    }
  }
  return answer;
}

Result<DataResponse> QueryData::ParseResponse(const Result<http::Response>& response, const Query& query) const {
  TRY(response.Status());
  json::Reader tokenizer(*response->Body, json::Numbers::Double);
  std::optional<DataResponse> parsed =
      converter::ReadPrometheusStyleResult(tokenizer, {.WideMatrix = enableWideSeries, .WideVector = enableWideSeries});
  if (!parsed) {
    return errors::New("received empty response from prometheus");
  }
  // Text behind the result counts as an error as well, so the check below also covers a body that
  // goes on after its end.
  tokenizer.ExpectEnd();
  // An error that Prometheus itself reported goes before the one from reading, as it says more
  // about the cause.
  if (const Result<> read = tokenizer.Status(); !read) {
    // What came until then must not pass for the whole.
    return DataResponse{.Frames = data::Frames(), .Error = parsed->Error ? *parsed->Error : read.Err()};
  }
  if (parsed->Frames) {
    // Must run before the exemplars are merged: the new frame takes its metadata, with the
    // executed query, from one of these frames.
    AddMetadata(query, enableWideSeries, *parsed->Frames);
  }
  return ProcessExemplars(query, *std::move(parsed));
}

}  // namespace lumeris::querydata

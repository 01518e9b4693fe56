/*
 * Sends all queries of a request to OpenTSDB as one POST and turns the JSON answer into frames.
 * QueryData builds a metric for each query, gets the client and URL kept for the data source,
 * sends what CreateRequest made and gives the answer to ParseResponse. The time range and the ID
 * of the response come from the first query alone.
 */
#include "pkg/tsdb/opentsdb/opentsdb.h"

#include "base/json/json.h"
#include "base/text/path.h"
#include "pkg/infra/httpclient/instances.h"
#include "pkg/setting/process.h"
#include "pkg/tsdb/opentsdb/query.h"
#include "pkg/tsdb/opentsdb/response.h"
#include "plugin-sdk/data/numbers.h"

namespace lumeris::opentsdb {
namespace {

Result<http::Request> CreateRequest(const Context& ctx, const DatasourceInfo& info, const OpenTsdbQuery& query) {
  std::string body = TRY_OR(json::Marshal(query), errors::Format("failed to create request: %w", error));
  http::Request request = TRY(http::NewRequest(ctx, "POST", info.URL, std::move(body)));
  // Joins the escaped form of the path, so that escapes in the stored URL survive. "/tsdb/"
  // becomes "/tsdb/api/query".
  TRY(request.URL.SetEscapedPath(path::Join("/", request.URL.EscapedPath(), "api/query")));
  request.Header.Set("Content-Type", "application/json");
  // The request only reads, so the transport may repeat it when the server was just closing the connection. An empty
  // key isn't sent.
  request.Header.Set("Idempotency-Key", "");
  return request;
}

}  // namespace

Service::Service(const httpclient::Provider& clients)
    : logger(log::New("tsdb.opentsdb")), im(httpclient::NewInstanceManager<DatasourceInfo>(clients)) {}

Result<backend::QueryDataResponse> Service::QueryData(const Context& ctx, const backend::QueryDataRequest& request) {
  // The code below takes the first query without a check, so an empty request must end here.
  if (request.Queries.empty()) {
    return errors::New("query contains no queries");
  }
  const backend::DataQuery& first = request.Queries.front();
  OpenTsdbQuery query{.Start = data::EpochMilliseconds(first.TimeRange.From),
                      .End = data::EpochMilliseconds(first.TimeRange.To)};
  for (const backend::DataQuery& model : request.Queries) {
    // A model that is no JSON adds a null, which keeps the places of the others and doesn't fail
    // the request here.
    query.Queries.push_back(BuildMetric(model));
  }
  if (setting::Process().Env == setting::Dev) {
    logger.Debug("OpenTsdb request", "params", query);
  }

  const std::shared_ptr<const DatasourceInfo> info = TRY(im.Get(ctx, request.PluginContext));
  const http::Response answer = TRY(info->HTTPClient.Do(TRY(CreateRequest(ctx, *info, query))));
  data::Frames frames = TRY(ParseResponse(answer));
  backend::QueryDataResponse response;
  response.Responses[first.RefID].Frames = std::move(frames);
  return response;
}

Result<data::Frames> Service::ParseResponse(const http::Response& response) const {
  // Read before the status is checked, because the log shows the body of a failed request too.
  const std::string body = TRY(io::ReadAll(*response.Body));
  // The integer division leaves the first digit: 204 gives 2 and passes, 404 gives 4 and fails.
  if (response.StatusCode / 100 != 2) {
    logger.Info("Request failed", "status", response.Status, "body", body);
    return errors::Format("request failed, status: %s", response.Status);
  }
  const auto series = json::Unmarshal<std::vector<OpenTsdbResponse>>(body);
  if (!series) {
    logger.Info("Failed to unmarshal opentsdb response", "error", series.Err(), "status", response.Status, "body",
                body);
    return series.Err();
  }
  return ToDataFrames(*series, logger);
}

}  // namespace lumeris::opentsdb

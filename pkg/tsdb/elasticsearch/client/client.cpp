#include "pkg/tsdb/elasticsearch/client/client.h"

#include "base/json/json.h"
#include "base/tasks/clock.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/tsdb/elasticsearch/client/index_pattern.h"

namespace lumeris::es {
namespace {

constexpr int64_t DefaultConcurrentShardRequests = 5;
constexpr size_t LongestErrorBody = 1 << 20;

Error StatusError(http::Response& response) {
  std::string reason;
  if (const Result<std::string> body = io::ReadAll(*response.Body, LongestErrorBody)) {
    if (const Result<json::Value> document = json::Parse(*body)) {
      reason = ErrorReason((*document)["error"]);
    }
  }
  return errors::Format("elasticsearch returned error status: %s%s%s", response.Status, reason.empty() ? "" : ": ",
                        reason);
}

Result<> ExpectObject(const json::Value& value, std::string_view key) {
  if (!value.IsObject() && !value.IsNull()) {
    return errors::Format("json: cannot read %s into object at responses.%s", json::KindName(value.GetKind()), key);
  }
  return {};
}

Result<MultiSearchResponse> Decode(io::Reader& body) {
  MultiSearchResponse answer;
  TRY(json::UnmarshalFirst(body, answer, json::Numbers::Double));
  for (const SearchResponse& response : answer.Responses) {
    TRY(ExpectObject(response.Error, "error"));
    TRY(ExpectObject(response.Aggregations, "aggregations"));
  }
  return answer;
}

}  // namespace

Client::Client(const httpclient::Provider& clients, const DatasourceInfo& ds, std::vector<std::string> indices)
    : clients(clients), ds(ds), indices(std::move(indices)), logger(log::New("tsdb.elasticsearch.client")) {
  logger.Debug("Creating new client", "version", ds.ESVersion, "timeField", ds.TimeField, "indices",
               text::Join(this->indices, ", "));
}

Result<Client> OpenClient(const httpclient::Provider& clients, const DatasourceInfo& ds,
                          const backend::TimeRange& range) {
  return Client(clients, ds, TRY(GetIndices(ds.Interval, ds.Database, range)));
}

Result<Duration> Client::GetMinInterval(std::string_view queryInterval) const {
  // The other way round than usual: here the data source's own interval comes first.
  return intervalv2::GetIntervalFrom(queryInterval, ds.TimeInterval, 0, 5s);
}

Result<std::string> Client::EncodeBatchRequests(const std::vector<SearchRequest>& searches) const {
  const json::Value header = json::Value::Object(
      {{"search_type", "query_then_fetch"}, {"ignore_unavailable", true}, {"index", text::Join(indices, ",")}});
  const std::string headerLine = TRY(json::Marshal(header)) + "\n";
  std::string payload;
  for (const SearchRequest& search : searches) {
    const std::string milliseconds = text::FormatInt(search.Interval.Milliseconds());
    const std::string body = text::ReplaceAll(search.Body, "$__interval_ms", milliseconds);
    payload += headerLine + text::ReplaceAll(body, "$__interval", search.Interval.Text) + "\n";
  }
  return payload;
}

Result<http::Request> Client::NewRequest(const Context& ctx, std::string body) const {
  http::Request request = TRY(http::NewRequest(ctx, "POST", ds.URL, std::move(body)));
  request.URL = TRY(request.URL.JoinPath("_msearch"));
  request.URL.RawQuery =
      text::Format("max_concurrent_shard_requests=%d",
                   ds.MaxConcurrentShardRequests != 0 ? ds.MaxConcurrentShardRequests : DefaultConcurrentShardRequests);
  if (ds.IncludeFrozen && ds.XPack) {
    request.URL.RawQuery += "&ignore_throttled=false";
  }
  request.Header.Set("Content-Type", "application/x-ndjson");
  return request;
}

Result<MultiSearchResponse> Client::ExecuteMultisearch(const Context& ctx,
                                                       const std::vector<SearchRequest>& searches) const {
  const tasks::Clock& clock = tasks::Clock::System();
  const log::Logger log = logger.FromContext(ctx);
  log.Debug("Executing multisearch", "search requests", searches.size());

  log.Debug("Encoding batch requests to json", "batch requests", searches.size());
  Instant start = clock.Monotonic();
  std::string payload = TRY(EncodeBatchRequests(searches));
  log.Debug("Encoded batch requests to json", "took", clock.Since(start));

  // Browsers are shown this record, and so it must not have the password that the URL may hold.
  SearchDebugInfo exchange;
  if (debugEnabled) {
    exchange.Request.Data = payload;
  }
  http::Request request = TRY(NewRequest(ctx, std::move(payload)));
  exchange.Request.Method = request.Method;
  exchange.Request.Url = request.URL.Redacted();
  log.Debug("Executing request", "url", exchange.Request.Url, "method", request.Method);

  const http::Client client = TRY(clients.New(ds.HTTPClientOpts));
  start = clock.Monotonic();
  Result<http::Response> sent = client.Do(std::move(request));
  log.Debug("Executed request", "took", clock.Since(start));
  http::Response response = TRY(std::move(sent));
  log.Debug("Received multisearch response", "code", response.StatusCode, "status", response.Status, "content-length",
            response.ContentLength);
  if (response.StatusCode / 100 != 2) {
    return StatusError(response);
  }

  start = clock.Monotonic();
  log.Debug("Decoding multisearch json response");
  if (debugEnabled) {
    std::string body = TRY(io::ReadAll(*response.Body));
    exchange.Response.Status = response.StatusCode;
    if (Result<json::Value> document = json::Parse(body)) {
      exchange.Response.Data = *std::move(document);
    } else {
      log.Error("failed to decode http response into json", "error", document.Err());
    }
    response.Body = std::make_unique<io::StringReader>(std::move(body));
  }
  MultiSearchResponse answer = TRY(Decode(*response.Body));
  log.Debug("Decoded multisearch json response", "took", clock.Since(start));
  answer.Status = response.StatusCode;
  if (debugEnabled) {
    answer.DebugInfo = std::move(exchange);
  }
  return answer;
}

}  // namespace lumeris::es

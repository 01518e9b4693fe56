/*
 * Answers queries and resource calls for Prometheus data sources. For each call the instance
 * manager hands out the `Instance` of the data source, which `NewInstance` builds from its
 * settings, and the instance's members do the work. Feature toggles are looked up at each query
 * and choose the way to answer it. When both ways run, the caller gets the buffered answer, and a
 * task in `comparisons` reports on the difference later.
 */
#include "pkg/tsdb/prometheus/prometheus.h"

#include "base/localcache/cache.h"
#include "base/text/strings.h"
#include "pkg/infra/httpclient/provider.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/tsdb/prometheus/buffered/api_error.h"
#include "pkg/tsdb/prometheus/buffered/buffered.h"
#include "pkg/tsdb/prometheus/buffered/transport_options.h"
#include "pkg/tsdb/prometheus/comparison.h"
#include "pkg/tsdb/prometheus/querydata/query_data.h"
#include "pkg/tsdb/prometheus/resource/resource.h"
#include "pkg/tsdb/prometheus/utils/utils.h"
#include "pkg/util/maputil/maputil.h"

namespace lumeris::prometheus {
namespace {

// Each data source has its own cache with this one entry, so the key needn't name the source.
constexpr std::string_view VersionKey = "version";

}  // namespace

/// What is kept for one data source.
struct Service::Instance {
  const buffered::Buffered Buffered;
  const querydata::QueryData QueryData;
  const resource::Resource Resource;
  /// Holds the answer to "version-detect".
  const std::unique_ptr<localcache::CacheService> VersionCache;
};

Service::Service(const httpclient::Provider& httpClients, const setting::Cfg& cfg,
                 const featuremgmt::FeatureToggles& features, tracing::Tracer* tracer, tasks::Clock& clock)
    : httpClients(httpClients),
      cfg(cfg),
      features(features),
      tracer(tracer),
      clock(clock),
      logger(log::New("tsdb.prometheus")),
      instances(backend::datasource::NewInstanceManager<Instance>(std::bind_front(&Service::NewInstance, this))) {
  logger.Debug("initializing");
}

// Stands here because `Instance` is complete only in this source. `comparisons` is the last
// member, so it is destroyed first, while the logger and the instances still exist.
Service::~Service() = default;

Result<std::shared_ptr<Service::Instance>> Service::NewInstance(
    const Context& /*ctx*/, const backend::DataSourceInstanceSettings& settings) const {
  // The first step that fails ends the building, and the prefix tells which one it was.
  backend::httpclient::Options options = TRY_OR(buffered::CreateTransportOptions(cfg, logger, settings),
                                                errors::Format("error creating transport options: %v", error));
  const http::Client httpClient =
      TRY_OR(httpClients.New(std::move(options)), errors::Format("error creating http client: %v", error));
  buffered::APIClient apiClient = TRY_OR(buffered::CreateClient(httpClient.Transport, settings.URL),
                                         errors::Format("error creating prom client: %v", error));
  const json::Value data = TRY(utils::GetJsonData(settings));
  // Both ways get the same scrape interval, as their answers are meant to be comparable.
  const std::string timeInterval = TRY(maputil::GetStringOptional(data, "timeInterval"));
  const client::Client promClient(httpClient, std::string(data["httpMethod"].AsString().value_or("")), settings.URL);
  return std::make_shared<Instance>(
      buffered::Buffered(std::move(apiClient), timeInterval, tracer, logger),
      querydata::QueryData(promClient, timeInterval, features.IsEnabled(featuremgmt::FlagPrometheusWideSeries), tracer,
                           logger),
      resource::Resource(promClient, logger), localcache::New(clock, 1min, 5min));
}

Result<backend::QueryDataResponse> Service::QueryData(const Context& ctx, const backend::QueryDataRequest& request) {
  if (request.Queries.empty()) {
    return errors::New("query contains no queries");
  }
  // Shared ownership keeps the instance alive until this call ends, even if the manager drops it
  // meanwhile.
  const std::shared_ptr<Instance> instance = TRY(instances.Get(ctx, request.PluginContext));
  // Comes first, so the toggle for the comparison has no effect when one of these is on. Wide
  // series need the streaming way, as only that one is told of them.
  if (features.IsEnabled(featuremgmt::FlagPrometheusStreamingJSONParser) ||
      features.IsEnabled(featuremgmt::FlagPrometheusWideSeries)) {
    return instance->QueryData.Execute(ctx, request);
  }
  if (features.IsEnabled(featuremgmt::FlagPrometheusStreamingJSONParserTest)) {
    return QueryBothWays(ctx, *instance, request);
  }
  return instance->Buffered.ExecuteTimeSeriesQuery(ctx, request);
}

Result<backend::QueryDataResponse> Service::QueryBothWays(const Context& ctx, const Instance& instance,
                                                          const backend::QueryDataRequest& request) {
  const log::Logger log = logger.FromContext(ctx);
  log.Debug("PrometheusStreamingJSONParserTest", "req", MaskedRequest(request));
  backend::QueryDataResponse streamed;
  tasks::Group other(ctx);
  // Writes to a local through a reference, so `Wait` must come before `streamed` is read and
  // before the function returns.
  other.Start([&](const Context& ctx) -> Result<> {
    streamed = TRY(instance.QueryData.Execute(ctx, request));
    return {};
  });
  // Runs here while the task does its part, so the caller waits for the slower of the two.
  Result<backend::QueryDataResponse> response = instance.Buffered.ExecuteTimeSeriesQuery(ctx, request);
  const Result<> streaming = other.Wait();
  // Logs only when one way fails and the other doesn't. If both fail, the caller still gets the
  // buffered error.
  if (response && !streaming) {
    log.Debug("PrometheusStreamingJSONParserTest error in streaming client", "err", streaming.Err());
  } else if (!response && streaming) {
    log.Debug("PrometheusStreamingJSONParserTest error in buffer but not streaming", "err", response.Err());
  }

  // The comparison outlives the request, whose caller may change the frames.
  const Result<std::string> written = response.Or({}).MarshalJSON();
  if (!written) {
    log.Debug("PrometheusStreamingJSONParserTest error marshaling data", "jsonErr", written.Err());
    return response;
  }
  // The task owns what it captures and refers to neither the request nor its context, so it can
  // run on after the return. A way that failed is compared as an empty answer.
  comparisons.Start([log, written = *written, streamed = std::move(streamed)](const Context& /*ctx*/) -> Result<> {
    ReportDiff(log, written, streamed);
    return {};
  });
  return response;
}

Result<> Service::CallResource(const Context& ctx, const backend::CallResourceRequest& request,
                               backend::CallResourceResponseSender& sender) {
  const std::shared_ptr<Instance> instance = TRY(instances.Get(ctx, request.PluginContext));
  if (!text::AsciiEqualFold(request.Path, "version-detect")) {
    return sender.Send(TRY(instance->Resource.Execute(ctx, request)));
  }
  if (const auto known = instance->VersionCache->Get<backend::CallResourceResponse>(VersionKey)) {
    return sender.Send(*known);
  }
  // A failure returns here, before anything is stored, so the next call detects again.
  const backend::CallResourceResponse detected = TRY(instance->Resource.DetectVersion(ctx, request));
  instance->VersionCache->Set(std::string(VersionKey), detected, localcache::DefaultExpiration);
  return sender.Send(detected);
}

bool IsAPIError(const Error& error) {
  // Goes by the error's type and not its text, so it must be asked before `ConvertAPIError`
  // rewords the error.
  return error.As<buffered::APIError>() != nullptr;
}

Error ConvertAPIError(const Error& error) {
  const auto* answer = error.As<buffered::APIError>();
  return answer != nullptr ? errors::Format("%s: %s", answer->Message, answer->Detail) : error;
}

}  // namespace lumeris::prometheus

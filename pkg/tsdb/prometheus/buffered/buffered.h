#pragma once

#include <string>

#include "pkg/infra/log/log.h"
#include "pkg/infra/tracing/tracing.h"
#include "pkg/tsdb/prometheus/buffered/api_client.h"

/// Answers queries by decoding each answer whole before frames are made of it.
namespace lumeris::buffered {

/// Answers the queries to one data source. Safe to use from any thread.
class Buffered {
 public:
  /// `timeInterval` is the scrape interval, or empty. The tracer may be null.
  Buffered(APIClient client, std::string timeInterval, tracing::Tracer* tracer, log::Logger logger)
      : client(std::move(client)), timeInterval(std::move(timeInterval)), tracer(tracer), logger(std::move(logger)) {}

  /// Runs the queries one after the other, once all of them have been read. A request to the server that goes wrong
  /// fails its query alone; what can't be read, and a result that is no series, fails them all.
  Result<backend::QueryDataResponse> ExecuteTimeSeriesQuery(const Context& ctx,
                                                            const backend::QueryDataRequest& request) const;

 private:
  Result<prometheus::models::Query> ParseQuery(const backend::DataQuery& query, bool fromAlert) const;
  Result<backend::DataResponse> RunQuery(const Context& ctx, const prometheus::models::Query& query) const;

  const APIClient client;
  const std::string timeInterval;
  tracing::Tracer* const tracer;
  const log::Logger logger;
};

}  // namespace lumeris::buffered

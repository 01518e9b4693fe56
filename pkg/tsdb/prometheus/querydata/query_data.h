#pragma once

#include <string>

#include "pkg/infra/log/log.h"
#include "pkg/infra/tracing/tracing.h"
#include "pkg/tsdb/prometheus/client/client.h"

/// Answers queries by reading each answer straight from the connection into frames, so that it is never held whole.
namespace lumeris::querydata {

/// Answers the queries to one data source. Safe to use from any thread.
class QueryData {
 public:
  /// `timeInterval` is the scrape interval, or empty. With wide series, all series of an answer share one frame. The
  /// tracer may be null.
  QueryData(prometheus::client::Client client, std::string timeInterval, bool enableWideSeries, tracing::Tracer* tracer,
            log::Logger logger)
      : client(std::move(client)),
        timeInterval(std::move(timeInterval)),
        enableWideSeries(enableWideSeries),
        tracer(tracer),
        logger(std::move(logger)) {}

  /// Runs the queries one after the other. What the server says against a query fails that query alone; anything else
  /// that goes wrong fails the request.
  Result<backend::QueryDataResponse> Execute(const Context& ctx, const backend::QueryDataRequest& request) const;

 private:
  Result<backend::DataResponse> Fetch(const Context& ctx, const prometheus::models::Query& query,
                                      const std::map<std::string, std::string>& headers) const;
  Result<backend::DataResponse> ParseResponse(const Result<http::Response>& response,
                                              const prometheus::models::Query& query) const;

  const prometheus::client::Client client;
  const std::string timeInterval;
  const bool enableWideSeries;
  tracing::Tracer* const tracer;
  const log::Logger logger;
};

}  // namespace lumeris::querydata

#pragma once

#include "base/prom/registry.h"
#include "pkg/expr/graph.h"

namespace lumeris::setting {
struct Cfg;
}
namespace lumeris::tasks {
class Clock;
}

namespace lumeris::expr {

/// Runs requests in which expressions compute on the answers of data sources. Safe to use from any thread.
class Service {
 public:
  struct Dependencies {
    const setting::Cfg& Cfg;
    backend::QueryDataHandler& BackEnds;
    datasources::DataSourceService& DataSources;
    prom::Registry& Metrics;
    const tasks::Clock& Clock;
  };

  explicit Service(const Dependencies& dependencies);
  Service(const Service&) = delete;
  Service& operator=(const Service&) = delete;

  /// The values of each query that is not hidden, as frames. A query that fails, even one that nobody reads, fails the
  /// request.
  Result<backend::QueryDataResponse> TransformData(const Context& ctx, const Request& request) const;

  /// The values of each query, even a hidden one, as frames.
  Result<backend::QueryDataResponse> ExecutePipeline(const Context& ctx, const DataPipeline& pipeline) const;

 private:
  Result<backend::QueryDataResponse> Transform(const Context& ctx, const Request& request) const;
  Result<mathexp::Vars> Run(const Context& ctx, const DataPipeline& pipeline) const;

  const setting::Cfg& cfg;
  const tasks::Clock& clock;
  const log::Logger logger = log::New("expr");
  const DataServices services;
  prom::SummaryVec& durations;
};

}  // namespace lumeris::expr

#pragma once

#include <deque>
#include <mutex>

#include "base/tasks/sleeper.h"
#include "pkg/tsdb/sqleng/sql_engine.h"
#include "plugin-sdk/backend/datasource/instance_provider.h"

namespace lumeris::bus {
class Bus;
}
namespace lumeris::events {
struct DataSourceDeleted;
}

namespace lumeris::sqleng {

/// The handlers of a back end's data sources, each made for its first query. When a data source is deleted on this
/// server, its connections close; queries that are still running end first.
class DataSourceHandlers {
 public:
  DataSourceHandlers(backend::datasource::InstanceFactoryFunc<DataSourceHandler> factory, bus::Bus& bus,
                     tasks::Clock& clock);

  Result<backend::QueryDataResponse> QueryData(const Context& ctx, const backend::QueryDataRequest& request);

 private:
  struct Deletion {
    int64_t ID = 0;
    Instant Forgotten;  ///< From then on no query has the old record.
  };

  Result<> HandleDeletion(const events::DataSourceDeleted& event);
  void CloseLatecomers(const Context& ctx);

  backend::instancemgmt::InstanceManager<DataSourceHandler> instances;
  tasks::Clock& clock;
  std::mutex mutex;
  std::deque<Deletion> deletions;
  tasks::Sleeper latecomers;
};

}  // namespace lumeris::sqleng

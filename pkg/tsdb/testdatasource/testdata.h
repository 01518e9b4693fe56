#pragma once

#include <string>
#include <vector>

#include "pkg/infra/log/log.h"
#include "plugin-sdk/backend/datasource/query_type_mux.h"

namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::testdatasource {

/// One kind of made-up data. Its id is also the type of the queries that ask for it.
struct Scenario {
  std::string ID;
  std::string Name;
  backend::QueryDataHandlerFunc::Function Handler;
  std::string StringInput;  ///< A suggestion for the member "stringInput" of the query.
  std::string Description;
};

/// The back end "testdata", for trying out panels and alert rules without any server. A query names its scenario by its
/// type or, in its model, by "scenarioId"; without either it gets a random walk.
class Service final : public backend::QueryDataHandler {
 public:
  explicit Service(const setting::Cfg& cfg);

  Result<backend::QueryDataResponse> QueryData(const Context& ctx, const backend::QueryDataRequest& request) override {
    return queryMux.QueryData(ctx, request);
  }

 private:
  std::vector<Scenario> Scenarios();
  Result<backend::QueryDataResponse> HandleFallbackScenario(const Context& ctx,
                                                            const backend::QueryDataRequest& request) const;
  Result<backend::QueryDataResponse> HandleCsvFileScenario(const backend::QueryDataRequest& request) const;
  Result<data::FramePtr> LoadCsvFile(const std::string& name) const;

  const setting::Cfg& cfg;
  const log::Logger logger;
  const std::vector<Scenario> scenarios;
  backend::datasource::QueryTypeMux queryMux;
};

}  // namespace lumeris::testdatasource

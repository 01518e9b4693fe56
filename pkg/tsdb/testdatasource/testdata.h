#pragma once

#include <string>
#include <vector>

#include "pkg/infra/log/log.h"
#include "pkg/tsdb/allowance.h"
#include "pkg/tsdb/testdatasource/sims/engine.h"
#include "plugin-sdk/backend/datasource/query_type_mux.h"
#include "plugin-sdk/backend/resource.h"

namespace lumeris::setting {
struct Cfg;
}
namespace lumeris::featuremgmt {
class FeatureToggles;
}

namespace lumeris::testdatasource {

class Budget;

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
///
/// Its resources list the scenarios, show and change the simulations, and help to try out resource calls. Its streams
/// are random walks, and under "sim/" the simulations.
class Service final : public backend::QueryDataHandler,
                      public backend::CallResourceHandler,
                      public backend::StreamHandler {
 public:
  Service(const setting::Cfg& cfg, const featuremgmt::FeatureToggles& features, tasks::Clock& clock);

  Result<backend::QueryDataResponse> QueryData(const Context& ctx, const backend::QueryDataRequest& request) override {
    return queryMux.QueryData(tsdb::WithAllowance(ctx), request);
  }

  Result<> CallResource(const Context& ctx, const backend::CallResourceRequest& request,
                        backend::CallResourceResponseSender& sender) override {
    return resourceHandler->CallResource(ctx, request, sender);
  }

  /// Lets everybody in, also to streams that don't exist.
  Result<backend::SubscribeStreamResponse> SubscribeStream(const Context& ctx,
                                                           const backend::SubscribeStreamRequest& request) override;
  /// Refuses everything.
  Result<backend::PublishStreamResponse> PublishStream(const Context& ctx,
                                                       const backend::PublishStreamRequest& request) override;
  Result<> RunStream(const Context& ctx, const backend::RunStreamRequest& request,
                     backend::StreamSender& sender) override;

 private:
  struct TestStream;

  std::vector<Scenario> Scenarios();
  Result<backend::QueryDataResponse> HandleFallbackScenario(const Context& ctx,
                                                            const backend::QueryDataRequest& request) const;
  Result<backend::QueryDataResponse> HandleCsvFileScenario(const Context& ctx,
                                                           const backend::QueryDataRequest& request) const;
  Result<data::FramePtr> LoadCsvFile(const std::string& name, Budget& budget) const;

  // resources.cpp

  void ServeResource(http::ResponseWriter& writer, http::Request& request);
  void TestGetHandler(http::ResponseWriter& writer, http::Request& request);
  void GetScenariosHandler(http::ResponseWriter& writer, http::Request& request);
  void TestStreamHandler(http::ResponseWriter& writer, http::Request& request);
  void TestJSONHandler(http::ResponseWriter& writer, http::Request& request);

  Result<> RunTestStream(const Context& ctx, std::string_view path, const TestStream& stream,
                         backend::StreamSender& sender) const;

  const setting::Cfg& cfg;
  const featuremgmt::FeatureToggles& features;
  tasks::Clock& clock;
  const log::Logger logger;
  sims::SimulationEngine sims;
  const std::vector<Scenario> scenarios;
  backend::datasource::QueryTypeMux queryMux;
  const std::unique_ptr<backend::CallResourceHandler> resourceHandler;
};

}  // namespace lumeris::testdatasource

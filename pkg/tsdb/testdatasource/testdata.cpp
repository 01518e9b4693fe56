/*
 * Answers data queries with made-up data by leading each to the handler of a scenario. The
 * constructor builds the scenario table once and registers its handlers with the query mux by id,
 * next to a fallback for queries whose type has no handler. The fallback reads the id from the
 * query's model, groups the queries and calls the same handlers from the table. Reading a CSV file
 * is a method of the service because it needs the configured root path.
 */
#include "pkg/tsdb/testdatasource/testdata.h"

#include <algorithm>
#include <map>

#include "base/os/file.h"
#include "base/regex/regex.h"
#include "base/text/path.h"
#include "pkg/setting/cfg.h"
#include "pkg/tsdb/testdatasource/csv_data.h"
#include "pkg/tsdb/testdatasource/fixed_data.h"
#include "pkg/tsdb/testdatasource/logs.h"
#include "pkg/tsdb/testdatasource/predictable.h"
#include "pkg/tsdb/testdatasource/random_walk.h"
#include "pkg/tsdb/testdatasource/usa.h"
#include "plugin-sdk/backend/resource/httpadapter/handler.h"

namespace lumeris::testdatasource {
namespace {

/// For the scenarios whose data the browser makes.
Result<backend::QueryDataResponse> HandleClientSideScenario(const Context& /*ctx*/,
                                                            const backend::QueryDataRequest& /*request*/) {
  // Without an entry for any RefID this counts as a success with nothing in it, not as an error.
  return backend::QueryDataResponse();
}

}  // namespace

std::vector<Scenario> Service::Scenarios() {
  // A row gives id, name and handler, then the suggested string input and the description if it
  // has them; predictable_pulse passes an empty suggestion just to reach the description. Handlers
  // that capture this must not outlive the service.
  return {
      {"exponential_heatmap_bucket_data", "Exponential heatmap bucket data",
       HandleExponentialHeatmapBucketDataScenario},
      {"linear_heatmap_bucket_data", "Linear heatmap bucket data", HandleLinearHeatmapBucketDataScenario},
      {"random_walk", "Random Walk", HandleRandomWalkScenario},
      {"predictable_pulse", "Predictable Pulse", HandlePredictablePulseScenario, "",
       "Predictable Pulse returns a pulse wave where there is a datapoint every timeStepSeconds.\n"
       "The wave cycles at timeStepSeconds*(onCount+offCount).\n"
       "The cycle of the wave is based off of absolute time (from the epoch) which makes it predictable.\n"
       "Timestamps will line up evenly on timeStepSeconds (For example, 60 seconds means times will all end in :00 "
       "seconds)."},
      {"predictable_csv_wave", "Predictable CSV Wave", HandlePredictableCSVWaveScenario},
      {"random_walk_table", "Random Walk Table", HandleRandomWalkTableScenario},
      {"slow_query", "Slow Query", HandleRandomWalkSlowScenario, "5s"},
      {"no_data_points", "No Data Points", HandleClientSideScenario},
      {"datapoints_outside_range", "Datapoints Outside Range", HandleDatapointsOutsideRangeScenario},
      {"csv_metric_values", "CSV Metric Values", HandleCSVMetricValuesScenario, "1,20,90,30,5,0"},
      {"streaming_client", "Streaming Client", HandleClientSideScenario},
      {"live", "Ardentix lumeris Live", HandleClientSideScenario},
      {"simulation", "Simulation",
       [this](const Context& ctx, const backend::QueryDataRequest& request) { return sims.QueryData(ctx, request); }},
      {"usa", "USA generated data", HandleUSAScenario},
      {"lumeris_api", "Ardentix lumeris API", HandleClientSideScenario},
      {"arrow", "Load Apache Arrow Data", HandleArrowScenario},
      {"annotations", "Annotations", HandleClientSideScenario},
      {"table_static", "Table Static", HandleTableStaticScenario},
      {"random_walk_with_error", "Random Walk (with error)", HandleRandomWalkWithErrorScenario},
      {"server_error_500", "Conditional Error", HandleServerError500Scenario, "1,20,90,30,5,0",
       "Returns an error when the String Input field is empty"},
      {"logs", "Logs", HandleLogsScenario},
      {"node_graph", "Node Graph", HandleClientSideScenario},
      {"raw_frame", "Raw Frames", HandleClientSideScenario},
      {"csv_file", "CSV File",
       [this](const Context& ctx, const backend::QueryDataRequest& request) {
         return HandleCsvFileScenario(ctx, request);
       }},
      {"csv_content", "CSV Content", HandleCsvContentScenario},
  };
}

Service::Service(const setting::Cfg& cfg, const featuremgmt::FeatureToggles& features, tasks::Clock& clock)
    : cfg(cfg),
      features(features),
      clock(clock),
      logger(log::New("tsdb.testdata")),
      sims(clock),
      scenarios(Scenarios()),
      resourceHandler(backend::httpadapter::New(
          [this](http::ResponseWriter& writer, http::Request& request) { ServeResource(writer, request); })) {
  for (const Scenario& scenario : scenarios) {
    queryMux.HandleFunc(scenario.ID, scenario.Handler);
  }
  // Takes queries whose type is empty or belongs to no scenario. A query with a registered type
  // doesn't get here, even if its model names another scenario.
  queryMux.HandleFunc("", [this](const Context& ctx, const backend::QueryDataRequest& request) {
    return HandleFallbackScenario(ctx, request);
  });
}

Result<backend::QueryDataResponse> Service::HandleFallbackScenario(const Context& ctx,
                                                                   const backend::QueryDataRequest& request) const {
  // The keys point into the const vector scenarios, so they stay valid, and the groups run in
  // table order. Two queries for csv_metric_values end up in one call of its handler.
  std::map<const Scenario*, std::vector<backend::DataQuery>> groups;
  for (const backend::DataQuery& query : request.Queries) {
    const Result<simplejson::Json> model = simplejson::NewJson(query.JSON);
    // A query that can't be read, or that names an unknown scenario, is logged and gets no entry;
    // the others are still answered.
    if (!model.Ok()) {
      logger.FromContext(ctx).Error("Failed to unmarshal query model to JSON", "error", model.Err());
      continue;
    }
    const std::string id = model->Get("scenarioId").MustString("random_walk");
    const auto scenario = std::ranges::find(scenarios, id, &Scenario::ID);
    if (scenario == scenarios.end()) {
      logger.FromContext(ctx).Error("Scenario not found", "scenarioId", id);
      continue;
    }
    groups[&*scenario].push_back(query);
  }

  backend::QueryDataResponse all;
  for (auto& [scenario, queries] : groups) {
    Result<backend::QueryDataResponse> response = scenario->Handler(
        ctx, {.PluginContext = request.PluginContext, .Headers = request.Headers, .Queries = std::move(queries)});
    if (!response.Ok()) {
      // If the context has ended, the whole request fails with its error. Otherwise a failing
      // handler costs just its own group, whose queries get no entry.
      TRY(ctx.Check());
      logger.FromContext(ctx).Error("Failed to handle scenario", "scenarioId", scenario->ID, "error", response.Err());
      continue;
    }
    for (auto& [refID, entry] : response->Responses) {
      // A later group replaces an entry with the same RefID: if A asks for random_walk and again
      // for table_static, the static table stays, as its row comes later.
      all.Responses.insert_or_assign(refID, std::move(entry));
    }
  }
  return all;
}

Result<backend::QueryDataResponse> Service::HandleCsvFileScenario(const Context& ctx,
                                                                  const backend::QueryDataRequest& request) const {
  return AnswerEach(ctx, request, [this](const backend::DataQuery& query, Budget& budget) -> Result<data::Frames> {
    const simplejson::Json model =
        TRY_OR(simplejson::NewJson(query.JSON), errors::Format("failed to parse query json %v", error));
    const std::string name = model.Get("csvFileName").MustString();
    // Without a file name the query gets no frames instead of an error.
    if (name.empty()) {
      return data::Frames();
    }
    const data::FramePtr frame = TRY(LoadCsvFile(name, budget));
    return data::Frames{frame};
  });
}

Result<data::FramePtr> Service::LoadCsvFile(const std::string& name, Budget& budget) const {
  // Before the extension just letters, digits and underscores may stand, so the name can't lead
  // out of the testdata folder: a_1.csv passes, ../a.csv doesn't.
  static const auto validName = regex::Regex::MustCompile(R"(\w+\.csv)");
  if (!validName.MatchesWhole(name)) {
    return errors::Format("invalid csv file name: %q", name);
  }
  os::File file = TRY_OR(os::File::Open(path::Join(cfg.StaticRootPath, "testdata", name)),
                         errors::Format("failed open file: %v", error));
  // The result is kept without TRY, so that the file is closed also when its content can't be
  // read. A failure to close is logged and doesn't cost the frame.
  Result<data::FramePtr> frame = LoadCsvContent(file, name, budget);
  if (const Result<> closed = file.Close(); !closed) {
    logger.Warn("Failed to close file", "err", closed.Err(), "path", name);
  }
  return frame;
}

}  // namespace lumeris::testdatasource

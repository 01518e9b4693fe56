#include <cstdint>

#include "base/json/json.h"
#include "pkg/expr/graph.h"

// The input is a list of queries as browsers send them. Whatever becomes a pipeline has each query after those that it
// reads.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const Result<json::Value> models = json::Unmarshal<json::Value>({reinterpret_cast<const char*>(data), size});
  if (!models.Ok()) {
    return 0;
  }
  expr::Request request;
  for (const json::Value& model : models->Items()) {
    datasources::DataSource source;
    source.Uid = model["datasource"].String();
    request.Queries.push_back({.RefID = model["refId"].String(),
                               .DataSource = std::make_shared<const datasources::DataSource>(std::move(source)),
                               .JSON = MUST(json::Marshal(model))});
  }
  const Result<expr::DataPipeline> pipeline = expr::BuildPipeline(request);
  if (!pipeline.Ok()) {
    return 0;
  }
  std::map<std::string, bool> ran;
  for (const expr::Node& node : *pipeline) {
    if (const auto* command = std::get_if<expr::CMDNode>(&node.Kind)) {
      for (const std::string& needed : command->Command->NeedsVars()) {
        if (!ran[needed]) {
          errors::Fail("%q runs before %q", node.RefID, needed);
        }
      }
    }
    ran[node.RefID] = true;
  }
  return 0;
}

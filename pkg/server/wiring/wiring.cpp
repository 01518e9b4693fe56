#include "pkg/server/wiring/wiring.h"

#include "pkg/server/wiring/blocks.h"

namespace lumeris::wiring {

Result<std::unique_ptr<Graph>> Initialize(const setting::CommandLineArgs& arguments, const server::Options& options,
                                          std::unique_ptr<net::Listener> listener) {
  auto graph = std::make_unique<Graph>();
  TRY(WireFoundation(*graph, arguments));
  TRY(WirePlugins(*graph));
  WireInfrastructure(*graph);
  WireAPI(*graph, std::move(listener));
  TRY(WireServer(*graph, options));
  return graph;
}

}  // namespace lumeris::wiring

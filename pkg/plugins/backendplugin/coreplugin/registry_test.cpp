/*
 * Registers a service that has two of the four handlers, and checks through the plug-in made for
 * it that these two answer while metrics and streams fail.
 */
#include "pkg/plugins/backendplugin/coreplugin/registry.h"

#include "base/testkit/expect.h"
#include "pkg/plugins/backendplugin/errors.h"

namespace lumeris::coreplugin {
namespace {

using backendplugin::MethodNotImplementedError;

// Implements neither resources nor streams, so `Handlers::Of` leaves those two pointers null.
class Checker final : public backend::QueryDataHandler, public backend::CheckHealthHandler {
 public:
  Result<backend::QueryDataResponse> QueryData(const Context&, const backend::QueryDataRequest& request) override {
    return backend::QueryDataResponse{.Responses = {{request.Queries.at(0).RefID, {}}}};
  }
  Result<backend::CheckHealthResult> CheckHealth(const Context&, const backend::CheckHealthRequest&) override {
    return backend::CheckHealthResult{.Message = "fine"};
  }
};

TEST(CoreRegistry, OffersWhatTheServiceImplements) {
  const Context ctx;
  Checker service;
  Registry registry;
  registry.Add("checker", service);
  // Ids are case-sensitive, and an empty factory converts to false.
  EXPECT_FALSE(registry.Get("Checker"));

  const auto plugin = MUST(registry.Get("checker")("checker", log::New("plugin.checker"), {}));
  EXPECT_TRUE(MUST(plugin->QueryData(ctx, {.Queries = {{.RefID = "A"}}})).Responses.contains("A"));
  EXPECT_EQ(MUST(plugin->CheckHealth(ctx, {})).Message, "fine");
  EXPECT_FAILS(plugin->CollectMetrics(ctx, {}), MethodNotImplementedError);
  // Fails for another reason than `CollectMetrics`: here the handler is null, whereas metrics are
  // refused whatever the service implements.
  EXPECT_FAILS(plugin->SubscribeStream(ctx, {}), MethodNotImplementedError);

  // A built-in back end can't be taken out of service.
  MUST(plugin->Decommission());
  EXPECT_FALSE(plugin->IsDecommissioned() || plugin->Exited());
}

}  // namespace
}  // namespace lumeris::coreplugin

/*
 * Puts a store over an in-memory registry, registers five plug-ins, and compares what the store
 * shows before and after the back end of "b" is decommissioned. The store is built while the
 * registry is still empty, so it has to see what is added later.
 */
#include "pkg/plugins/manager/store/store.h"

#include "base/testkit/expect.h"
#include "pkg/plugins/testkit/back_end.h"

namespace lumeris::plugins::store {
namespace {

using plugins::testkit::BackEnd;
using plugins::testkit::NewPlugin;

TEST(PluginStore, HidesWhatIsAboutToGo) {
  const Context ctx;
  registry::InMemory registry;
  const Service store(registry);
  const auto backEnd = std::make_shared<BackEnd>();
  for (const auto& plugin :
       {NewPlugin("c", TypePanel), NewPlugin("b", TypeRenderer, backEnd), NewPlugin("a", TypePanel),
        NewPlugin("d", TypeRenderer), NewPlugin("e", TypeSecretsManager)}) {
    plugin->Class = plugin->IsPanel() ? ClassCore : ClassBundled;
    plugin->PluginDir = "/" + plugin->ID;
    ASSERT_OK(registry.Add(plugin));
  }
  EXPECT_FAILS(registry.Add(NewPlugin("a", TypeApp)), std::string("plugin a is already registered"));
  EXPECT_FAILS(registry.Remove("x"), std::string("plugin x is not registered"));

  const auto listed = [&](const std::vector<Type>& types) {
    std::string ids;
    for (const PluginPtr& plugin : store.Plugins(ctx, types)) {
      ids += plugin->ID;
    }
    return ids;
  };
  // The ids come out sorted, although they were added as c, b, a, d, e.
  EXPECT_EQ(listed({}), "abcde");
  EXPECT_EQ(listed({TypeSecretsManager, TypePanel}), "ace");
  EXPECT_EQ(store.Renderer(ctx)->ID, "b");
  EXPECT_EQ(store.SecretsManager(ctx), registry.Plugin("e"));
  EXPECT_EQ(store.Plugin(ctx, "b")->Streams, backEnd);

  MUST(backEnd->Decommission());
  EXPECT_EQ(store.Plugin(ctx, "b"), nullptr);
  EXPECT_EQ(listed({}), "acde");
  // With "b" hidden, the other renderer takes its place.
  EXPECT_EQ(store.Renderer(ctx)->ID, "d");
  std::string routes;
  for (const StaticRoute& route : store.Routes()) {
    routes += route.PluginID + route.Directory;
  }
  // Only bundled plug-ins appear: the panels "a" and "c" are core, and "b" is hidden, which leaves
  // "d" + "/d" + "e" + "/e".
  EXPECT_EQ(routes, "d/de/e");
  // The registry still holds "b"; it is the store that leaves it out.
  EXPECT_NE(registry.Plugin("b"), nullptr);
}

}  // namespace
}  // namespace lumeris::plugins::store

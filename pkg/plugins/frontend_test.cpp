/*
 * Marshals a nearly empty data source to show which keys are left out and how the plug-in's
 * metadata is nested.
 */
#include "pkg/plugins/frontend.h"

#include "base/json/json.h"
#include "base/testkit/expect.h"

namespace lumeris::plugins {
namespace {

TEST(PluginFrontendRecords, TellNoMoreThanThereIs) {
  PluginMetaDTO meta;
  meta.ID = "graphite";
  meta.Module = "app/plugins/datasource/graphite/module";
  DataSourceDTO dataSource;
  dataSource.Name = "Main";
  dataSource.PluginMeta = std::make_shared<const PluginMetaDTO>(meta);
  dataSource.JSONData = MUST(json::Unmarshal<json::Value>("{}"));
  const std::string text = MUST(json::Marshal(dataSource));
  // `id` is 0 and `uid` is empty, so the text begins with `type`, which is empty too but has no
  // `omitempty`.
  EXPECT_THAT(text, testing::StartsWith(R"({"type":"","name":"Main","meta":{"id":"graphite",)"));
  EXPECT_THAT(text,
              testing::EndsWith(R"("streaming":false,"signature":"","module":"app/plugins/datasource/graphite/module",)"
                                R"("baseUrl":""},"isDefault":false,"preload":false,"jsonData":{},"readOnly":false})"));
}

}  // namespace
}  // namespace lumeris::plugins

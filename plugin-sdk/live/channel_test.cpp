#include "plugin-sdk/live/channel.h"

#include "base/json/json.h"
#include "base/testkit/expect.h"

namespace lumeris::plugin_sdk::live {
namespace {

TEST(Channel, IsThreePartsOfAllowedCharacters) {
  const Channel valid[] = {{"plugin", "testdata", "random-2s-stream"},
                           {"a", "b", "c/d/"},
                           {"A-z_09", "[\\]^`", "k=v.1"},
                           {"a", "b", std::string(156, 'c')}};
  for (const Channel& channel : valid) {
    EXPECT_EQ(MUST(ParseChannel(channel.Scope + "/" + channel.Namespace + "/" + channel.Path)), channel);
  }
  const std::string invalid[] = {"",
                                 "a/b",
                                 "a//c",
                                 "/b/c",
                                 "a/b/",
                                 "a/b.c/d",
                                 "a=/b/c",
                                 "a/b/c d",
                                 "a/b/c\n",
                                 "a/b/c@",
                                 "a/b/c{",
                                 "a/b/é",
                                 "a/b/" + std::string(157, 'c')};
  for (const std::string& id : invalid) {
    EXPECT_FAILS(ParseChannel(id), "invalid channel ID") << id;
  }
}

TEST(Channel, IsWrittenWithoutItsEmptyParts) {
  const std::tuple<Channel, std::string, std::string> cases[] = {
      {{"a", "b", "c/d"}, "a/b/c/d", R"({"scope":"a","namespace":"b","path":"c/d"})"},
      {{"a", "", "c"}, "a/c", R"({"scope":"a","path":"c"})"},
      {{"plugin"}, "plugin", R"({"scope":"plugin"})"},
  };
  for (const auto& [channel, id, json] : cases) {
    EXPECT_EQ(channel.String(), id);
    EXPECT_EQ(MUST(json::Marshal(channel)), json);
  }
}

}  // namespace
}  // namespace lumeris::plugin_sdk::live

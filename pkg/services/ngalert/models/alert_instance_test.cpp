/*
 * Checks that labels are written as one exact text, since a single different byte would change the
 * hash, and that reading the text gives the same labels again.
 */
#include "pkg/services/ngalert/models/alert_instance.h"

#include "base/testkit/expect.h"

namespace lumeris::ngalert::models {
namespace {

TEST(InstanceLabels, HaveAKeyThatIsExactToTheByte) {
  const std::pair<InstanceLabels, std::string_view> keys[] = {
      {{}, "[]"},
      {{{"b", "2"}, {"a", "1"}}, R"([["a","1"],["b","2"]])"},
      {{{"a", "<\"\\>&\n\r\t\b\x01\u2028\xff\u00e9"}},
       R"([["a","\u003c\"\\\u003e\u0026\n\r\t\u0008\u0001\u2028\ufffd)"
       "\u00e9\"]]"},
  };
  for (const auto& [labels, key] : keys) {
    EXPECT_EQ(labels.StringKey(), key);
    EXPECT_EQ(labels.StringAndHash().Text, key);
  }
  EXPECT_EQ(InstanceLabels().StringAndHash().Hash, "97d170e1550eee4afc0af065b78cda302a97674c");

  const InstanceLabels labels{{"a", "<1>"}, {"b", "\n"}};
  InstanceLabels read;
  EXPECT_OK(read.FromDB(labels.StringKey()));
  EXPECT_EQ(read, labels);
  EXPECT_FAILS(read.FromDB(R"([["a","1"],["b","2"],["a","3"]])"), "duplicate key 'a' in lables: [[a 1] [b 2] [a 3]]");
  EXPECT_FAILS(read.FromDB("[["), testing::_);
  // Both failed reads above have to leave the labels untouched.
  EXPECT_EQ(read, labels);
  EXPECT_OK(read.FromDB("null"));
  EXPECT_TRUE(read.empty());
}

}  // namespace
}  // namespace lumeris::ngalert::models

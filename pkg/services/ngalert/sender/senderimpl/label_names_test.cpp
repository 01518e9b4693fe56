#include "pkg/services/ngalert/sender/senderimpl/label_names.h"

#include "base/testkit/captured_log.h"
#include "base/testkit/expect.h"

namespace lumeris::ngalert::sender {
namespace {

using alertmanager::types::LabelSet;

TEST(LabelNames, BecomeWhatEveryAlertManagerTakes) {
  const struct {
    LabelSet given;
    LabelSet sent;
  } cases[] = {
      {{{"__alert_rule_uid__", "é 1"}, {"a1", ""}}, {{"__alert_rule_uid__", "é 1"}, {"a1", ""}}},
      {{{"1abc", "x"}, {"a.b-c", "y"}, {"my\u00a0 label ", "z"}}, {{"_abc", "x"}, {"a_b_c", "y"}, {"mylabel", "z"}}},
      {{{"é", "x"}, {"xé1", "y"}, {" \xff", "z"}}, {{"_0xe9", "x"}, {"x0xe91", "y"}, {"_0xfffd", "z"}}},
      {{{"", "x"}, {" \t", "y"}, {"a", "z"}}, {{"a", "z"}}},
      {{{"a-b", "1"}, {"a_b", "2"}}, {{"a_b", "1"}, {"a_b_dbf08e", "2"}}},
  };
  for (const auto& [given, sent] : cases) {
    SCOPED_TRACE(given.String());
    EXPECT_EQ(SanitizeLabelSet(lumeris::testkit::CapturedLog(), given), sent);
  }
}

}  // namespace
}  // namespace lumeris::ngalert::sender

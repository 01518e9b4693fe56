/*
 * Tests how rule groups and rules to be tried out are read, checked and written. Tables pair JSON
 * with the expected error text, which is "(no error)" where reading succeeds. Round trips compare
 * the written text with the document character by character, so the documents must have their keys
 * in the order of the descriptions in rule_groups.cpp.
 */
#include "pkg/services/ngalert/definitions/rule_groups.h"

#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "base/yaml/yaml.h"

namespace lumeris::ngalert::definitions {
namespace {

// A title alone will do for a rule of ours: reading checks the structure, not whether the other
// fields are filled.
constexpr std::string_view Ours = R"({"zephrin_alert":{"title":"a"}})";
constexpr std::string_view Theirs = R"({"alert":"a","expr":"up == 0"})";

template <class T>
std::string ErrorOf(std::string_view text) {
  return testkit::ErrorText(json::Unmarshal<T>(text));
}

TEST(RuleGroups, HoldRulesOfOneStyle) {
  const struct {
    std::string Rules;
    std::string_view Error;
    // Cases that expect an error can leave this out, as the type is compared only for groups that
    // were read.
    Backend Type = Backend::Zephrin;
  } cases[] = {
      {"", "(no error)"},
      {std::string(Ours), "(no error)"},
      {std::string(Theirs), "(no error)", Backend::Vindra},
      {R"({"record":"a"})", "(no error)", Backend::Vindra},
      {R"({"for":"5m","labels":{"a":"b"},"expr":"","zephrin_alert":{}})", "(no error)"},
      {text::Concat(Ours, ",", Theirs), "cannot mix Lumeris & Prometheus style rules"},
      {R"({"expr":"up","zephrin_alert":{}})", "cannot have both Prometheus style rules and Lumeris rules together"},
      {R"({"record":"a","zephrin_alert":{}})", "cannot have both Prometheus style rules and Lumeris rules together"},
      {"{}", "cannot have empty rule"},
      {"null", "cannot have empty rule"},
      {R"({"for":"","expr":"up"})", "empty duration string"},
      {R"({"for":"5 m","expr":"up"})", R"(not a valid duration string: "5 m")"},
  };
  for (const auto& [rules, error, type] : cases) {
    // The rules go in as they stand, so the empty string makes an empty list and two rules need
    // their own comma.
    const std::string group = text::Format(R"({"name":"g","rules":[%s]})", rules);
    EXPECT_EQ(ErrorOf<PostableRuleGroupConfig>(group), error) << rules;
    EXPECT_EQ(ErrorOf<GettableRuleGroupConfig>(group), error) << rules;
    if (const auto posted = json::Unmarshal<PostableRuleGroupConfig>(group)) {
      EXPECT_EQ(posted->Type(), type) << rules;
    }
  }
}

TEST(RuleGroups, AreWrittenAsTheyWereRead) {
  // The second document has details that are easily lost: `for` is optional, so a zero that was
  // given is still written as "0s", and the model keeps `b` before `a` instead of being sorted.
  const std::string_view documents[] = {
      R"({"name":"g","rules":[]})",
      R"({"name":"g","interval":"1m30s","rules":[{"expr":"","for":"0s","zephrin_alert":{"title":"a","condition":"A",)"
      R"("data":[{"refId":"A","queryType":"","relativeTimeRange":{"from":600,"to":0},"datasourceUid":"d",)"
      R"("model":{"b":1,"a":2}}],"uid":"u","no_data_state":"OK","exec_err_state":"Error"}}]})",
      R"({"name":"g","rules":[{"record":"r","expr":"up","labels":{"a":"b"}},{"alert":"a","expr":"up == 0",)"
      R"("for":"1h","annotations":{"c":"d"}}]})",
  };
  for (const std::string_view document : documents) {
    EXPECT_EQ(MUST(json::Marshal(MUST(json::Unmarshal<PostableRuleGroupConfig>(document)))), document);
  }
  // Interval isn't optional, so unlike `for` a given zero is dropped and the result equals the
  // first document.
  EXPECT_EQ(
      MUST(json::Marshal(MUST(json::Unmarshal<PostableRuleGroupConfig>(R"({"name":"g","interval":"0s","rules":[]})")))),
      documents[0]);
}

TEST(RuleGroups, OfExternalRulersTravelAsYAML) {
  const std::string_view document =
      "name: g\n"
      "interval: 30s\n"
      "source_tenants:\n"
      "- t\n"
      "rules:\n"
      "- alert: a\n"
      "  expr: up == 0\n"
      "  for: 1h\n"
      "  labels:\n"
      "    b: c\n";
  GettableRuleGroupConfig group;
  // Refusing unknown keys makes the test fail if `alert`, `expr` or another inlined key isn't
  // recognised at the node's own level.
  MUST(yaml::Unmarshal(document, group, yaml::UnknownKeys::Refuse));
  EXPECT_EQ(MUST(yaml::Marshal(group)), document);
}

TEST(TestedRules, AreOfOneStyle) {
  // `[{}]` is enough for data, as only an empty list is refused. The two cases with an incomplete
  // condition show that errors of the nested record reach the payload unchanged.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {R"({"expr":"up"})", "(no error)"},
      {R"({"zephrin_condition":{"condition":"A","data":[{}]}})", "(no error)"},
      {R"({"zephrin_condition":{"data":[{}]}})", "missing condition"},
      {R"({"zephrin_condition":{"condition":"A","data":[]}})", "missing data"},
      {R"({"expr":"up","zephrin_condition":{"condition":"A","data":[{}]}})",
       "cannot mix Lumeris & Prometheus style expressions"},
      {"{}", "missing either Lumeris or Prometheus style expressions"},
  };
  for (const auto& [payload, error] : cases) {
    EXPECT_EQ(ErrorOf<TestRulePayload>(payload), error) << payload;
  }
}

}  // namespace
}  // namespace lumeris::ngalert::definitions

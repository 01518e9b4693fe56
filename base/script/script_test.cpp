#include "base/script/script.h"

#include "base/json/json.h"
#include "base/testkit/expect.h"

namespace lumeris::script {
namespace {

using testing::HasSubstr;

TEST(Script, AnswersWithTheLastValue) {
  Runtime runtime;
  ASSERT_OK(runtime.SetText("body", R"({"v":3,"s":"é😀","on":true})"));
  ASSERT_OK(runtime.Run({}, "var x = JSON.parse(body)"));
  const std::pair<std::string_view, json::Value> cases[] = {
      {"x.v * 2", 6},
      {"x.v > 2 && x.on", true},
      {"x.s", "é😀"},
      {"x.s.length + body.indexOf('on')", 21},  // Characters beyond U+FFFF count twice, as in every browser.
      {"x.s.charAt(1)", "\uFFFD"},
      {"x.none", nullptr},
      {"[x.v]", json::Value::Object()},
  };
  for (const auto& [script, value] : cases) {
    EXPECT_EQ(MUST(runtime.Run({}, script)), value) << script;
  }
  EXPECT_FAILS(runtime.Run({}, "x.none.none"), HasSubstr("TypeError"));
  EXPECT_FAILS(runtime.Run({}, "1 +"), HasSubstr("SyntaxError"));
  EXPECT_EQ(MUST(runtime.Run({}, "x.v")), 3);
}

TEST(Script, NoneOutlivesItsTimeAndMemory) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"for (;;);", "timeout"},
      {"for (;;) { try { x = []; } catch (e) {} }", "timeout"},
      {"throw {toString: function() { for (;;); }}", "timeout"},
      {"var s = 'a'; while (s.length < 2e7) s += s; (s + s).indexOf(s.slice(9) + 'b')", "timeout"},
      {"var s = 'é'; while (s.length < 1e6) s += s; for (;;) s.charCodeAt(Math.random() * s.length)", "timeout"},
      {"function f() { return 1 + f(); } f()", "RangeError: callstack limit"},
      {"new Uint8Array(1e9)", "Error: alloc failed"},
      {"/^(a+)+$/.test('aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaab')", "RangeError: regexp step limit"},
  };
  for (const auto& [script, message] : cases) {
    Runtime runtime;
    EXPECT_FAILS(runtime.Run({}, script), testing::AnyOf(std::string(message), "timeout")) << script;
  }

  Runtime runtime;
  EXPECT_FAILS(runtime.SetText("body", std::string(Runtime::MaxMemory, 'a')), "out of memory");
  const CancelScope left = Context().WithCancel();
  left.Cancel();
  EXPECT_FAILS(Runtime().Run(left, "1"), ErrCanceled);
}

}  // namespace
}  // namespace lumeris::script

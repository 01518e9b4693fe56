/*
 * Runs scripts in real runtimes and checks their values, errors and limits. The first test keeps
 * one runtime, so later scripts see the variables of earlier ones. The second takes its expected
 * values from Node.js and needs `node` to be installed. The third uses a new runtime for each
 * script, since one that was left by a jump takes no more calls.
 */
#include "base/script/script.h"

#include "base/json/json.h"
#include "base/json/reader.h"
#include "base/testkit/expect.h"
#include "base/testkit/process.h"
#include "base/text/strings.h"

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
  // The 21 is 3 + 18, as the emoji counts twice both in x.s and before "on" in the body. charAt(1)
  // cuts it in half.
  for (const auto& [script, value] : cases) {
    EXPECT_EQ(MUST(runtime.Run({}, script)), value) << script;
  }
  // A thrown error does not spoil the runtime: x is still there after these two.
  EXPECT_FAILS(runtime.Run({}, "x.none.none"), HasSubstr("TypeError"));
  EXPECT_FAILS(runtime.Run({}, "1 +"), HasSubstr("SyntaxError"));
  EXPECT_EQ(MUST(runtime.Run({}, "x.v")), 3);
}

TEST(Script, SpeaksTheLanguageOfBrowsers) {
  const std::vector<std::string> scripts{
      "'größe 😀'.toUpperCase().split('').reverse().length",
      "[3, 10, 2].sort().concat(['ß']).join('|')",
      "0.1 + 0.2",
      "(1e21).toString() + (123.456).toFixed(1) + parseInt('0x1f')",
      "'2024-01-02'.replace(/(\\d+)-(\\d+)-(\\d+)/, '$3.$2.$1')",
      "new Date(Date.UTC(2024, 1, 29)).toISOString()",
      "JSON.stringify({b: [1, null, 'é'], a: {}})",
      "Object.keys({z: 1, a: 2}).map(function(key) { return key + typeof key; }).join()",
      "var total = 0; for (var i = 0; i < 10; i++) { total += i; } total > 44 && !!'x'",
      "isNaN('x') ? encodeURIComponent('a b&é') : 0",
  };
  // The indirect eval runs each script in the global scope. JSON escapes line feeds, so each value
  // takes one line.
  std::vector<std::string> command{"node", "-p",
                                   "process.argv.slice(1).map(x => JSON.stringify((0, eval)(x))).join('\\n')"};
  command.insert(command.end(), scripts.begin(), scripts.end());
  const std::vector<std::string> expected = text::Split(testkit::Run({.Arguments = command}).Output, "\n");
  // The line feed at the end of the output leaves one more, empty part.
  ASSERT_GT(expected.size(), scripts.size());
  for (size_t i = 0; i < scripts.size(); ++i) {
    EXPECT_EQ(MUST(Runtime().Run({}, scripts[i])), MUST(json::Parse(expected[i]))) << scripts[i];
  }
}

TEST(Script, NoneOutlivesItsTimeAndMemory) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"for (;;);", "timeout"},
      {"for (;;) { try { x = []; } catch (e) {} }", "timeout"},
      {"throw {toString: function() { for (;;); }}", "timeout"},
      {"var s = 'a'; while (s.length < 5e6) s += s; (s + s).indexOf(s.slice(9) + 'b')", "timeout"},
      {"var s = 'é'; while (s.length < 1e6) s += s; for (;;) s.charCodeAt(Math.random() * s.length)", "timeout"},
      {"function f() { return 1 + f(); } f()", "RangeError: callstack limit"},
      {"new Uint8Array(1e9)", "Error: alloc failed"},
      {"/^(a+)+$/.test('aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaab')", "RangeError: regexp step limit"},
  };
  // On a slow machine the time may be over before the limit that a case aims at. The catch in the
  // second script cannot stop the timeout, which is a jump and no exception.
  for (const auto& [script, message] : cases) {
    Runtime runtime;
    EXPECT_FAILS(runtime.Run({}, script), testing::AnyOf(std::string(message), "timeout")) << script;
  }

  Runtime runtime;
  // The text alone is as large as the limit, and the heap already holds something.
  EXPECT_FAILS(runtime.SetText("body", std::string(Runtime::MaxMemory, 'a')), "out of memory");
  const CancelScope left = Context().WithCancel();
  left.Cancel();
  EXPECT_FAILS(Runtime().Run(left, "1"), ErrCanceled);
}

}  // namespace
}  // namespace lumeris::script

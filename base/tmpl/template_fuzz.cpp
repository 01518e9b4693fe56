/*
 * Runs arbitrary bytes as template text through parsing and rendering, once as text and once as
 * HTML. Errors are expected and ignored, and small limits on output and work keep one input from
 * running long.
 */
#include "base/json/reader.h"
#include "base/tmpl/template.h"

namespace lumeris::tmpl {
namespace {

void Exercise(std::string_view text) {
  // The values cover awkward cases: characters that HTML escapes, a byte that is not UTF-8, a
  // number beyond the range of double, integer keys and a function with a narrow parameter.
  static const Value data = Map{{"a", "<'\"&:/\\ \xff>"},
                                {"b", List{1, 2.5, nullptr}},
                                {"c", MUST(json::Parse(R"({"a":[1e999,{}],"b":null})"))},
                                {"d", Value::Own(std::map<int, std::vector<std::string>>{{1, {"x"}}})},
                                {"e", Value(Function([](int8_t number) { return number; }))}};
  static const FuncMap functions = {{"args", [](Arguments values) { return List(values.begin(), values.end()); }}};
  for (const Output output : {Output::Text, Output::Html}) {
    const MissingKey missing = output == Output::Text ? MissingKey::Zero : MissingKey::NoValue;
    Set set({.Produces = output, .OnMissingKey = missing, .MaxOutput = 100'000, .MaxWork = 10'000}, functions);
    if (set.Parse("", text)) {
      set.Render("", data).Ignore();
    }
  }
}

}  // namespace
}  // namespace lumeris::tmpl

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::tmpl::Exercise({reinterpret_cast<const char*>(data), size});
  return 0;
}

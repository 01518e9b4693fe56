#include <cstdint>

#include "base/url/url.h"
#include "pkg/services/ngalert/eval/eval.h"
#include "pkg/services/ngalert/state/stateimpl/template.h"

// The input is the text of a label or an annotation. Whatever is wrong with it must be an error, not an exception.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  using namespace lumeris::ngalert;
  static const tmpl::Set functions = state::NewTemplateSet(MUST(url::Parse("http://example.org/console/")));
  static const state::TemplateData shown = state::NewTemplateData(
      {{"host", "a"}},
      {.EvaluationString = "[ var='B' ]", .Values = {{"B", {"B", {{"host", "a"}}, 12.5}}, {"C", {"C", {}, {}}}}});
  const state::Template text(functions, "Load", {reinterpret_cast<const char*>(data), size});
  const Result<std::string> expanded = text.Expand({}, shown);
  if (!expanded.Ok() && expanded.Err().Text().starts_with("panic")) {
    errors::Fail(expanded.Err());
  }
  return 0;
}

/*
 * Feeds arbitrary bytes to the JSON reader and aborts when the two ways of judging a document
 * against #D disagree. Input that isn't valid JSON is skipped. The context and the compiled schema
 * are static, so they are built on the first call and shared by the later ones.
 */
#include <cstdlib>

#include "base/cue/cue.h"

namespace lumeris::cue {
namespace {

constexpr std::string_view Schema = R"(
#Reference: {type?: string, uid?: string}
#Grid: {w: uint32 & >0 & <=24 | *12, y: uint32 | *0}
#Panel: {type: string, id?: uint32, grid?: #Grid, source?: #Reference, options: {...}, mode?: "a" | "b" | int}
#Row: {type: "row", id: uint32, panels: [...(#Panel | #Old)]}
#Old: {type: "old", ...}
#Tree: {n?: int, l?: #Tree | null, r?: [...#Tree]}
#D: {
	title?: =~"^[a-z]+$"
	style:  *"dark" | "light"
	panels?: [...(#Panel | #Row | #Old)]
	tree?: #Tree
	labels?: [string]: number
	pair?: [int, string]
}
)";

/// The quick way of checking a document must come to the same result as unifying it with the schema.
void Exercise(std::string_view text) {
  static const Context context(1'000'000);
  static const Value schema = MUST(context.Compile("schema.cue", Schema)).Lookup("#D");
  const Result<Value> document = context.ReadJSON("document.json", text);
  // Only the verdicts are compared, not the error texts. The abort makes libFuzzer keep the input.
  if (document.Ok() && schema.Check(*document).Ok() != schema.Unify(*document).Validate().Ok()) {
    std::abort();
  }
}

}  // namespace
}  // namespace lumeris::cue

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::cue::Exercise({reinterpret_cast<const char*>(data), size});
  return 0;
}

/*
 * Checks the source map reader in three ways: against the answers of Node's source-map package on
 * real bundles, against a hand-made map with nested sections, and against malformed input with the
 * exact errors. The first two list the answer for each position of a generated text through
 * `OurAnswers`, so a mapping that starts or ends one column off shows up. The comparison with the
 * package needs `esbuild`, `nodejs` and the package's files on the machine.
 */
#include "base/sourcemap/sourcemap.h"

#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"

namespace lumeris::sourcemap {
namespace {

// Runs a command in the folder and expects status 0; on failure the command's output becomes the
// message.
std::string OutputOf(const testkit::TempFolder& folder, std::vector<std::string> arguments) {
  const testkit::Outcome outcome = testkit::Run({.Arguments = std::move(arguments), .Directory = folder.Path()});
  EXPECT_EQ(outcome.Status, 0) << outcome.Output;
  return outcome.Output;
}

/// Prints the answer for each position of a generated file, one to a line.
constexpr const char* Referee = R"(
const { readFileSync } = require("fs");
const { SourceMapConsumer } = require("/usr/share/nodejs/source-map");
const [generated, map] = process.argv.slice(1).map((name) => readFileSync(name, "utf8"));
const consumer = new SourceMapConsumer(map);
generated.split("\n").forEach((text, row) => {
  for (let column = 0; column <= text.length; ++column) {
    const at = consumer.originalPositionFor({ line: row + 1, column });
    console.log(at.source === null ? "none" : `${at.source} ${at.line}:${at.column} ${at.name || ""}`);
  }
});
)";

// Must print exactly what `Referee` prints, down to the space before an empty name, since the
// texts are compared whole.
std::string OurAnswers(std::string_view generated, const Map& map) {
  std::string answers;
  int64_t line = 0;
  for (const std::string_view text : text::Split(generated, "\n")) {
    ++line;
    // Includes the position just past the last character, as the referee does. This counts bytes
    // and the referee UTF-16 units, so the two line up where the generated text is ASCII.
    for (size_t column = 0; column <= text.size(); ++column) {
      const std::optional<Original> at = map.Find(line, static_cast<int64_t>(column));
      answers += at ? text::Format("%s %d:%d %s\n", at->Source, at->Line, at->Column, at->Name) : "none\n";
    }
  }
  return answers;
}

TEST(SourceMap, AgreesWithAnIndependentReaderAtEveryPosition) {
  const testkit::TempFolder folder;
  OutputOf(folder, {"cp", "-r", "/usr/share/nodejs/source-map/lib", "src"});
  const std::vector<std::string> bundle{
      "esbuild", "src/source-map-consumer.js", "--bundle", "--log-level=error", "--sourcemap", "--outfile=out.js"};
  // The second run packs many mappings into few lines, and gives a source root without a slash at
  // its end, which the reader has to add.
  for (const std::vector<std::string>& options :
       std::vector<std::vector<std::string>>{{"--sources-content=false"}, {"--minify", "--source-root=app"}}) {
    std::vector<std::string> command = bundle;
    command.insert(command.end(), options.begin(), options.end());
    OutputOf(folder, command);
    // With "-e" there is no script path in `process.argv`, so the file names start at index 1,
    // where the referee slices.
    const std::string theirs = OutputOf(folder, {"nodejs", "-e", Referee, "out.js", "out.js.map"});
    const Map map = MUST(Map::Parse(MUST(os::ReadFile(folder / "out.js.map"))));
    const std::string ours = OurAnswers(MUST(os::ReadFile(folder / "out.js")), map);
    // Finds the first difference, so that a failure shows 100 characters from there instead of
    // both listings.
    const auto differing = std::ranges::mismatch(theirs, ours);
    EXPECT_TRUE(theirs == ours) << options.front() << ": wanted "
                                << std::string_view(differing.in1, theirs.end()).substr(0, 100) << "\ngot "
                                << std::string_view(differing.in2, ours.end()).substr(0, 100);
  }
}

TEST(SourceMap, ReadsSections) {
  // The inner map has "f" of a.js 1:0 from column 0 on, a.js 1:4 from column 4 on, and nothing from column 8 on.
  const std::string inner = R"({"version": 3, "sources": ["a.js"], "names": ["f"], "mappings": "AAAAA,IAAI,I"})";
  const Map map = MUST(Map::Parse(text::Format(
      R"({"version": 3, "sections": [{"offset": {"line": 0, "column": 2}, "map": %s},
          {"offset": {"line": 0, "column": 7}, "map": {"version": 3, "mappings": ""}},
          {"offset": {"line": 1, "column": 1}, "map": {"version": 3, "sections": [
              {"offset": {"line": 0, "column": 1}, "map": %s}, {"offset": {"line": 1, "column": 0}, "map": %s}]}}]})",
      inner, inner, inner)));
  // In the first line the inner map is shifted by 2: "f" covers columns 2 to 5 and 1:4 starts at
  // 6, but the empty section at 7 cuts it off. In the second, the offsets 1:1 and 0:1 add up to
  // column 2, and 1:4 runs from 6 to 9. The third starts at column 0, because the inner offset 1:0
  // begins a new line.
  EXPECT_EQ(OurAnswers("123456789\n12345678901\n1\n", map),
            "none\nnone\na.js 1:0 f\na.js 1:0 f\na.js 1:0 f\na.js 1:0 f\na.js 1:4 \nnone\nnone\nnone\n"
            "none\nnone\na.js 1:0 f\na.js 1:0 f\na.js 1:0 f\na.js 1:0 f\na.js 1:4 \na.js 1:4 \na.js 1:4 \na.js 1:4 \n"
            "none\nnone\n"
            "a.js 1:0 f\na.js 1:0 f\n"
            "none\n");
}

TEST(SourceMap, RefusesWhatIsMalformed) {
  // "AAA" lacks the source column, and "AAAAg" ends where a digit should follow. "D" moves the
  // column to -1, "ACAA" asks for source 1 of a single one, "AAAAA" names a symbol where there are
  // none, and "AAAAAA" has a sixth number.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"version": 2, "mappings": ""})", "source map: unsupported version 2"},
      {R"({"version": 3, "sources": ["a"], "mappings": "A!"})", "source map: malformed number in the mappings"},
      {R"({"version": 3, "sources": ["a"], "mappings": "AAA"})", "source map: malformed number in the mappings"},
      {R"({"version": 3, "sources": ["a"], "mappings": "AAAAg"})", "source map: malformed number in the mappings"},
      {R"({"version": 3, "sources": ["a"], "mappings": "gggggggggggg"})",
       "source map: malformed number in the mappings"},
      {R"({"version": 3, "sources": ["a"], "mappings": "D"})", "source map: mapping out of range"},
      {R"({"version": 3, "sources": ["a"], "mappings": "ACAA"})", "source map: malformed mapping"},
      {R"({"version": 3, "sources": ["a"], "mappings": "AAAAA"})", "source map: malformed mapping"},
      {R"({"version": 3, "sources": ["a"], "names": ["n"], "mappings": "AAAAAA"})", "source map: malformed mapping"},
      {R"({"version": 3, "sections": [{"offset": {"line": 4294967295, "column": 0},
           "map": {"version": 3, "mappings": ";"}}]})",
       "source map: mapping out of range"},
  };
  for (const auto& [map, error] : cases) {
    EXPECT_FAILS(Map::Parse(map), error) << map;
  }
}

}  // namespace
}  // namespace lumeris::sourcemap

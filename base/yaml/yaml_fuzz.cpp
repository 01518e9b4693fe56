/*
 * Parses arbitrary bytes as YAML and, where that succeeds, reads the node into a record of varied
 * field types, turns it into JSON and checks that the written form parses back to the same
 * document.
 */
#include <cstdlib>
#include <map>

#include "base/time/time.h"
#include "base/yaml/yaml.h"

namespace lumeris::yaml {
namespace {

struct Sample {
  uint8_t A = 0;
  Duration B{};
  Time C;
  std::vector<Sample> D;
  std::map<int, json::Value> E;
  std::optional<std::array<bool, 2>> F;
};
DESCRIBE(Sample, FIELD(A), FIELD(B), FIELD(C), FIELD(D), FIELD(E), FIELD(F));

std::string Rewrite(const Node& document) {
  Writer writer;
  return MUST(writer.Write(document).Finish());
}

void Exercise(std::string_view text) {
  if (const Result<Node> document = Parse(text)) {
    Sample sample;
    // Few documents fit the record, so an error is an ordinary outcome here and as good as
    // success.
    Read(*document, sample).Ignore();
    json::Marshal(document->ToJson()).Ignore();

    const std::string written = Rewrite(*document);
    const Node copy = MUST(Parse(written));
    // Equal JSON shows that no value changed; equal text shows that writing what was written
    // changes nothing more.
    if (copy.ToJson().String() != document->ToJson().String() || Rewrite(copy) != written) {
      std::abort();
    }
  }
}

}  // namespace
}  // namespace lumeris::yaml

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::yaml::Exercise({reinterpret_cast<const char*>(data), size});
  return 0;
}

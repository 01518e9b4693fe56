#include <cstdlib>
#include <map>

#include "base/io/io.h"
#include "base/json/json.h"
#include "base/time/time.h"

namespace lumeris::json {
namespace {

struct Sample {
  int8_t A = 0;
  float B = 0;
  Bytes C;
  Time D;
  Raw E;
  std::vector<Sample> F;
  std::map<int, Value> G;
  std::optional<std::array<bool, 2>> H;
};
DESCRIBE(Sample, FIELD(A), FIELD(B), FIELD(C), FIELD(D), FIELD(E), FIELD(F), FIELD(G), FIELD(H));

class ShortReads final : public io::Reader {
 public:
  explicit ShortReads(std::string_view text) : source(std::string(text)) {}

  Result<size_t> Read(std::span<char> buffer) override { return source.Read(buffer.first(3)); }

 private:
  io::StringReader source;
};

void Require(bool holds) {
  if (!holds) {
    std::abort();
  }
}

void Exercise(std::string_view text) {
  const Result<Value> parsed = Parse(text);
  Require(parsed.Ok() == Validate(text).Ok());

  ShortReads stream(text);
  Reader reader(stream);
  const Value streamed = reader.ReadValue();
  reader.ExpectEnd();
  Require(parsed.Ok() != reader.Failed());

  if (parsed) {
    Require(streamed == *parsed);
    Require(MUST(Parse(MUST(Marshal(*parsed)))) == *parsed);
    Require(MUST(Parse(MUST(Marshal(Raw{std::string(text)}, {.Indent = true})))) == *parsed);
  }
  Sample sample;
  Unmarshal(text, sample, Numbers::Double).Ignore();
  Marshal(sample).Ignore();
  Require(Validate(Quote(text)).Ok());
}

}  // namespace
}  // namespace lumeris::json

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::json::Exercise({reinterpret_cast<const char*>(data), size});
  return 0;
}

// Log lines that are all the same, from the log database's answer to the frame with its ids: how the time grows with
// their number.

#include <cstdio>

#include "base/json/reader.h"
#include "base/os/memory.h"
#include "base/text/format.h"
#include "bench/lib/timing.h"
#include "pkg/tsdb/zephrinlog/frame.h"
#include "pkg/util/converter/prometheus.h"

namespace lumeris {
namespace {

constexpr int Rounds = 20;

std::string MakeAnswer(int lines) {
  std::string answer = R"({"data":{"resultType":"streams","result":[{"stream":{"job":"node"},"values":[)";
  for (int line = 0; line < lines; ++line) {
    answer += line == 0 ? "" : ",";
    answer += R"(["1600000000000000000","GET /api/health status=200 duration=1ms"])";
  }
  return answer + "]}]}}";
}

double Measure(const std::string& answer) {
  return BestMilliseconds(Rounds, [&] {
    json::Reader tokenizer(answer);
    std::optional<backend::DataResponse> response = converter::ReadPrometheusStyleResult(tokenizer);
    MUST(zephrinlog::AdjustFrame(*response->Frames->front(), {}));
    return response;
  });
}

}  // namespace
}  // namespace lumeris

int main() {
  using namespace lumeris;
  os::KeepFreedMemory();  // As the server does.
  const double few = Measure(MakeAnswer(1'000));
  const double many = Measure(MakeAnswer(100'000));
  std::printf("100,000 identical log lines: %.1f ms, 1,000 %.3f ms, ratio %.0f (at most 150)\n", many, few, many / few);
}

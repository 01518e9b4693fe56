// An answer of 1,000 series of 1,000 points as a data source gives it, read into frames and written for the browser,
// against RapidJSON, which only parses and writes the same bytes. And how the time for a wide frame grows.

#include <cstdio>

#include "base/io/io.h"
#include "base/json/json.h"
#include "base/os/memory.h"
#include "bench/lib/prometheus_answer.h"
#include "bench/lib/rapidjson.h"
#include "bench/lib/timing.h"
#include "pkg/util/converter/prometheus.h"

namespace lumeris {
namespace {

constexpr int Rounds = 10;

/// A text in the pieces in which a connection gives it.
class Body final : public io::Reader {
 public:
  explicit Body(std::string_view rest) : rest(rest) {}

  Result<size_t> Read(std::span<char> buffer) override {
    const size_t count = rest.copy(buffer.data(), buffer.size());
    rest.remove_prefix(count);
    return count;
  }

 private:
  std::string_view rest;
};

class Sink final : public io::Writer {
 public:
  Result<> Write(std::string_view data) override {
    Size += data.size();
    return {};
  }

  size_t Size = 0;
};

backend::DataResponse Read(const std::string& answer, converter::Options options) {
  Body body(answer);
  json::Reader tokenizer(body, json::Numbers::Double);
  backend::DataResponse response = *converter::ReadPrometheusStyleResult(tokenizer, options);
  MUST(tokenizer.Status());
  return response;
}

size_t ReadAndWrite(const std::string& answer) {
  const backend::DataResponse response = Read(answer, {});
  Sink sink;
  json::Writer writer(sink);
  MUST(response.WriteJSON(writer));
  MUST(writer.Finish());
  return sink.Size;
}

}  // namespace
}  // namespace lumeris

int main() {
  using namespace lumeris;
  os::KeepFreedMemory();  // As the server does.
  const std::string answer = MakePrometheusAnswer(1000, 1000);
  const std::string small = MakePrometheusAnswer(10, 1000);
  const converter::Options wide{.WideMatrix = true};
  Timing theirs, read, readWide, readSmall, whole;
  for (int round = 0; round < Rounds; ++round) {
    theirs.Run([&] { return ThroughRapidJson(answer); });
    read.Run([&] { return Read(answer, {}); });
    readWide.Run([&] { return Read(answer, wide); });
    readSmall.Run([&] { return Read(small, wide); });
    whole.Run([&] { return ReadAndWrite(answer); });
  }
  std::printf("Prometheus answer of %.0f MB, read and written: %.0f ms, RapidJSON %.0f ms, ratio %.2f (at most 2)\n",
              static_cast<double>(answer.size()) / 1e6, whole.Best, theirs.Best, whole.Best / theirs.Best);
  std::printf("Read alone: %.0f ms; as a wide frame: %.0f ms, a hundredth of it %.2f ms, ratio %.0f (at most 150)\n",
              read.Best, readWide.Best, readSmall.Best, readWide.Best / readSmall.Best);
}

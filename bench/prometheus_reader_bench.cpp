// An answer of 1,000 series of 1,000 points as a data source gives it, read into frames and written for the browser,
// against RapidJSON, which only parses and writes the same bytes. And how the time for a wide frame grows.

#include <rapidjson/document.h>
#include <rapidjson/writer.h>

#include <algorithm>
#include <chrono>
#include <cstdio>

#include "base/io/io.h"
#include "base/json/json.h"
#include "base/os/memory.h"
#include "pkg/util/converter/prometheus.h"

namespace lumeris {
namespace {

constexpr int Rounds = 10;

std::string MakeAnswer(int seriesCount) {
  std::string answer = R"({"status":"success","data":{"resultType":"matrix","result":[)";
  for (int series = 0; series < seriesCount; ++series) {
    answer += text::Format(R"(%s{"metric":{"__name__":"load","instance":"host-%d:9100","job":"node"},"values":[)",
                           series == 0 ? "" : ",", series);
    for (int point = 0; point < 1000; ++point) {
      answer += text::Format(R"(%s[%d,"%v"])", point == 0 ? "" : ",", 1'650'000'000 + 15 * point,
                             (series * 7919 + point * 104'729) % 1'000'003 / 1000.0);
    }
    answer += "]}";
  }
  return answer + "]}}";
}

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

size_t ThroughRapidJson(const std::string& answer) {
  rapidjson::Document document;
  document.Parse(answer.c_str());
  rapidjson::StringBuffer buffer;
  rapidjson::Writer writer(buffer);
  document.Accept(writer);
  return buffer.GetSize();
}

template <class Work>
void Measure(double& best, Work work) {
  const auto start = std::chrono::steady_clock::now();
  [[maybe_unused]] const auto made = work();
  const std::chrono::duration<double, std::milli> taken = std::chrono::steady_clock::now() - start;
  best = std::min(best, taken.count());
}

}  // namespace
}  // namespace lumeris

int main() {
  using namespace lumeris;
  os::KeepFreedMemory();  // As the server does.
  const std::string answer = MakeAnswer(1000);
  const std::string small = MakeAnswer(10);
  const converter::Options wide{.WideMatrix = true};
  double theirs = 1e9;
  double read = 1e9;
  double readWide = 1e9;
  double readSmall = 1e9;
  double whole = 1e9;
  for (int round = 0; round < Rounds; ++round) {
    Measure(theirs, [&] { return ThroughRapidJson(answer); });
    Measure(read, [&] { return Read(answer, {}); });
    Measure(readWide, [&] { return Read(answer, wide); });
    Measure(readSmall, [&] { return Read(small, wide); });
    Measure(whole, [&] { return ReadAndWrite(answer); });
  }
  std::printf("Prometheus answer of %.0f MB, read and written: %.0f ms, RapidJSON %.0f ms, ratio %.2f (at most 2)\n",
              static_cast<double>(answer.size()) / 1e6, whole, theirs, whole / theirs);
  std::printf("Read alone: %.0f ms; as a wide frame: %.0f ms, a hundredth of it %.2f ms, ratio %.0f (at most 150)\n",
              read, readWide, readSmall, readWide / readSmall);
}

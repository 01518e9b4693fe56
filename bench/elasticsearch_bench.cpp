// Terms over a date histogram, from the server's answer to the frames with their names: how the time grows with the
// number of terms and with that of the points.

#include <cstdio>

#include "base/json/json.h"
#include "base/os/memory.h"
#include "base/text/format.h"
#include "bench/lib/timing.h"
#include "pkg/tsdb/elasticsearch/response_parser.h"

namespace lumeris {
namespace {

constexpr int Rounds = 10;

// The ids "2", "3" and "1" stand for the terms, the histogram and the average, and have to match
// those in the queries that main parses.
std::string MakeAnswer(int terms, int points) {
  std::string answer = R"({"responses":[{"aggregations":{"2":{"buckets":[)";
  for (int term = 0; term < terms; ++term) {
    answer += text::Format(R"(%s{"key":"host-%d","doc_count":%d,"3":{"buckets":[)", term == 0 ? "" : ",", term, points);
    for (int point = 0; point < points; ++point) {
      // Keys are in milliseconds, 15 seconds apart. Term 1 at point 2 gets (7919 + 209458) %
      // 1000003 / 1000.0 = 217.377. The sum is an int: 10,000 points reach about 1.05 billion, but
      // more than some 20,500 would overflow it.
      answer += text::Format(R"(%s{"key":%d,"doc_count":1,"1":{"value":%v}})", point == 0 ? "" : ",",
                             1'650'000'000'000 + 15'000L * point, (term * 7919 + point * 104'729) % 1'000'003 / 1000.0);
    }
    answer += "]}}";
  }
  return answer + "]}}}]}";
}

double Measure(const std::string& body, const std::vector<elasticsearch::Query>& queries) {
  return BestMilliseconds(Rounds, [&] {
    es::MultiSearchResponse answer;
    // Decoding the JSON counts towards the time, while building the body doesn't, as the caller
    // passes it in finished.
    MUST(json::Unmarshal(body, answer, json::Numbers::Double));
    MUST(elasticsearch::GetTimeSeries(answer, queries));
    return answer;
  });
}

}  // namespace
}  // namespace lumeris

int main() {
  using namespace lumeris;
  os::KeepFreedMemory();  // As the server does.
  const std::vector<elasticsearch::Query> queries = MUST(elasticsearch::ParseQueries({{.RefID = "A", .JSON = R"({
      "timeField": "@t", "metrics": [{"type": "count", "id": "4"}, {"type": "avg", "id": "1", "field": "bytes"}],
      "bucketAggs": [{"type": "terms", "id": "2", "field": "host"}, {"type": "date_histogram", "id": "3"}]})"}}));
  // This has 1,000 buckets and the next two have 100,000 each, so linear growth gives ratios near
  // 100, and quadratic growth in either number would give far more than 150.
  const double few = Measure(MakeAnswer(10, 100), queries);
  const double terms = Measure(MakeAnswer(1'000, 100), queries);
  const double points = Measure(MakeAnswer(10, 10'000), queries);
  std::printf(
      "100,000 buckets: of 1,000 terms %.1f ms, of 10 terms %.1f ms; 1,000 buckets %.3f ms; ratios %.0f and %.0f "
      "(at most 150)\n",
      terms, points, few, terms / few, points / few);
}

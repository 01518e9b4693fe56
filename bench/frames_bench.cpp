// Data frames against the least that their JSON could cost: printing their numbers. Also what a cell and a stream take
// of memory, and how turning long frames into wide ones grows with the number of series.

#include <malloc.h>

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <functional>
#include <random>

#include "base/io/io.h"
#include "base/json/json.h"
#include "base/os/memory.h"
#include "bench/lib/timing.h"
#include "plugin-sdk/backend/data.h"
#include "plugin-sdk/data/arrow.h"
#include "plugin-sdk/data/time_series.h"

namespace lumeris {
namespace {

// Builds a million points once and uses them both as bare numbers and as the 100 frames of a query
// response, so that each encoding can be set against printing the same numbers with to_chars.
// MeasureEncodings times JSON and Arrow, MeasureMemory reads the allocator's counters around
// single steps, and MeasureLongToWide uses long frames of its own. Timed work and memory readings
// are kept apart through a switch in Sink, which otherwise discards what it gets.
constexpr int FrameCount = 100;
constexpr int RowCount = 10'000;
constexpr int Rounds = 7;

struct Point {
  int64_t Milliseconds;
  double Value;
};

std::vector<Point> MakePoints() {
  // A fixed seed gives the same values in every run, so the lengths of the printed numbers don't
  // vary between runs.
  std::mt19937_64 random(1);
  std::uniform_real_distribution<double> values(0, 1000);
  std::vector<Point> points;
  for (int64_t i = 0; i < FrameCount * RowCount; ++i) {
    // The points of one frame lie together, and the times start again with each frame: point
    // 10,000 has the time of point 0, and point 10,001 is 15 seconds later.
    points.push_back({1'700'000'000'000 + i % RowCount * 15'000, values(random)});
  }
  return points;
}

data::Frames MakeFrames(std::span<const Point> points) {
  data::Frames frames;
  // Each pass cuts one frame off the front. The number of points must be a multiple of RowCount,
  // as first() and subspan() may not reach past the end.
  for (; !points.empty(); points = points.subspan(RowCount)) {
    const data::FieldPtr times = data::NewField<Time>("time");
    const data::FieldPtr values =
        data::NewField<data::Optional<double>>("value", data::Labels{{"host", text::ToString(frames.size())}});
    for (const Point& point : points.first(RowCount)) {
      times->Push(Time::FromUnixMilli(point.Milliseconds));
      values->Push(point.Value);
    }
    frames.push_back(data::NewFrame("load", {times, values}));
  }
  return frames;
}

data::FramePtr MakeLongFrame(int series) {
  using namespace data::types;
  data::FramePtr frame = data::NewFrameOfFieldTypes("load", 0, {data::types::Time, String, NullableFloat64});
  for (int second = 0; second < 1000; ++second) {
    // Every second has one row for each host, so the times ascend and the row count is 1,000 times
    // the number of series: 10,000 rows for 10 series, a million for 1,000.
    for (int host = 0; host < series; ++host) {
      frame->AppendRow(
          {lumeris::Time::FromUnix(second), text::Format("host-%04d", host), data::Optional<double>(host)});
    }
  }
  return frame;
}

size_t PrintNumbers(std::span<const Point> points) {
  size_t printed = 0;
  // Room enough for both: an int64 takes at most 20 characters, and the shortest form of a double
  // at most 24.
  char digits[32];
  for (const Point& point : points) {
    printed += std::to_chars(digits, std::end(digits), point.Milliseconds).ptr - digits;
    asm volatile("" : : "r"(digits) : "memory");  // Keeps the digits from being optimised away.
    printed += std::to_chars(digits, std::end(digits), point.Value).ptr - digits;
  }
  return printed;
}

size_t HeapInUse() {
  const struct mallinfo2 heap = mallinfo2();
  // Allocated blocks of the arenas plus those the allocator mapped separately, as it does for
  // large ones. Freed memory that it merely keeps for later is not counted.
  return heap.uordblks + heap.hblkhd;
}

/// Drops what it is given.
struct Sink final : io::Writer {
  Result<> Write(std::string_view /*data*/) override {
    // The heap is sampled at each write, while the encoder still holds its buffers. Without
    // WatchHeap the timed rounds are spared the cost of asking the allocator.
    PeakHeap = WatchHeap ? std::max(PeakHeap, HeapInUse()) : 0;
    return {};
  }

  bool WatchHeap = false;
  size_t PeakHeap = 0;
};

Result<std::string> Stream(const backend::QueryDataResponse& response, Sink& sink) {
  json::Writer writer(sink);
  TRY(json::Write(writer, response));
  return writer.Finish();
}

void Report(const char* what, const Timing& timing, const Timing& other, const char* otherName, const char* limit) {
  // The ratio is the first timing over the second, so a smaller one is better for what is
  // measured.
  std::printf("Frames, %s: %.2f ms, %s %.2f ms, ratio %.2f (at most %s)\n", what, timing.Best, otherName, other.Best,
              timing.Best / other.Best, limit);
}

// The sides take turns and the best round of each counts, so that other load on the machine cancels out.
void MeasureEncodings(std::span<const Point> points, const backend::QueryDataResponse& response) {
  const data::Frames& frames = *response.Responses.at("A").Frames;
  const std::vector<std::string> files = MUST(data::MarshalArrow(frames));
  Sink sink;
  Timing bare, streamed, whole, encoded, decoded;
  for (int round = 0; round < Rounds; ++round) {
    bare.Run([&] { return PrintNumbers(points); });
    streamed.Run([&] { return MUST(Stream(response, sink)); });
    whole.Run([&] { return MUST(response.MarshalJSON()); });
    encoded.Run([&] { return MUST(data::MarshalArrow(frames)); });
    decoded.Run([&] { return MUST(data::UnmarshalArrowFrames(files)); });
  }
  Report("query response JSON to a stream", streamed, bare, "to_chars", "1.4");
  Report("query response JSON as one text", whole, bare, "to_chars", "1.4");
  Report("encoded as Arrow", encoded, bare, "to_chars", "0.5");
  Report("decoded from Arrow", decoded, bare, "to_chars", "0.5");
}

void MeasureMemory(const backend::QueryDataResponse& response) {
  Sink sink;
  sink.WatchHeap = true;
  // Taken when the response already exists, so that only what streaming adds is counted.
  size_t before = HeapInUse();
  MUST(Stream(response, sink));
  std::printf("Frames, heap for streaming them as JSON: %zu KiB (under 1024)\n", (sink.PeakHeap - before) / 1024);

  before = HeapInUse();
  const data::FieldPtr appended = data::NewField<data::Optional<double>>("");
  for (int row = 0; row < RowCount; ++row) {
    appended->Push(0.5);
  }
  // Counts all that the field holds, including any room kept for further rows: 320,000 bytes for
  // the 10,000 rows would be 32 a cell.
  const double appendedSize = static_cast<double>(HeapInUse() - before) / RowCount;
  const std::string file = MUST(data::MarshalArrow(*data::NewFrame("", {appended})));
  // Read again after the file is made, so that the file's own bytes don't count towards the
  // decoded frame.
  before = HeapInUse();
  const data::FramePtr decoded = MUST(data::UnmarshalArrowFrame(file));
  std::printf("Frames, bytes of a nullable float64 cell: decoded %.1f, appended one by one %.1f (at most 32)\n",
              static_cast<double>(HeapInUse() - before) / RowCount, appendedSize);
}

void MeasureLongToWide() {
  const data::FramePtr few = MakeLongFrame(10);
  const data::FramePtr many = MakeLongFrame(1000);
  const data::FillMissing fill{data::FillMode::Null};
  Timing ofFew, ofMany;
  for (int round = 0; round < Rounds; ++round) {
    ofFew.Run([&] { return MUST(data::LongToWide(*few, fill)); });
    // Series and rows both grow a hundredfold here, so a ratio of about 100 is linear.
    ofMany.Run([&] { return MUST(data::LongToWide(*many, fill)); });
  }
  Report("LongToWide of 1,000 series", ofMany, ofFew, "of 10 series", "200");
}

}  // namespace
}  // namespace lumeris

int main() {
  using namespace lumeris;
  os::KeepFreedMemory();  // As the server does.
  const std::vector<Point> points = MakePoints();
  backend::QueryDataResponse response;
  response.Responses["A"].Frames = MakeFrames(points);

  MeasureEncodings(points, response);
  MeasureMemory(response);
  MeasureLongToWide();
}

// What is pushed to live streams: 10,000 lines as frames, beside a plain loop that only finds the parts and reads the
// numbers.

#include <charconv>
#include <cstdio>
#include <cstring>

#include "base/os/memory.h"
#include "base/tasks/clock.h"
#include "base/text/format.h"
#include "bench/lib/timing.h"
#include "pkg/services/live/convert/convert.h"

namespace lumeris {
namespace {

// Builds one text of 10,000 lines and has two readers go over it in turns for fifty rounds. The
// plain one adds up bytes and numbers, the other is convert::Convert, and the best round of each
// goes into the printed ratio.
std::string MakeLines() {
  std::string lines;
  for (int i = 0; i < 10'000; ++i) {
    // For i = 10 this gives server10, idle 93.125, iowait 0.25, system 2.5, user 0.625, used 10
    // and a time that ends in 10.
    lines +=
        text::Format("cpu,host=server%d,region=eu-west idle=%v,iowait=%v,system=%v,user=%v,used=%v %d\n", i % 100,
                     90.125 + i % 7, 0.25 * (i % 9), 1.5 + i % 3, i / 16.0, i % 1000, 1'700'000'000'000'000'000 + i);
  }
  return lines;
}

/// Where the byte stands, or the end.
const char* Find(const char* from, const char* end, char byte) {
  const void* found = std::memchr(from, byte, static_cast<size_t>(end - from));
  return found != nullptr ? static_cast<const char*>(found) : end;
}

double ReadPlainly(const std::string& lines) {
  double sum = 0;
  for (const char *line = lines.data(), *all = line + lines.size(); line < all;) {
    const char* const end = Find(line, all, '\n');
    const char* const tags = Find(line, end, ' ');
    // Adds the byte at each '=', 61, so that the search has a result that counts: 122 for the two
    // tags.
    for (const char* tag = Find(line, tags, ','); tag < tags; tag = Find(tag + 1, tags, ',')) {
      sum += *Find(tag, tags, '=');
    }
    const char* const fields = Find(tags + 1, end, ' ');
    // Starts at the space before the fields, which stands in for a comma: every step begins on a
    // separator and skips it with + 1.
    for (const char* field = tags; field < fields;) {
      const char* const next = Find(field + 1, fields, ',');
      double value = 0;
      std::from_chars(Find(field, next, '=') + 1, next, value);
      sum += value;
      field = next;
    }
    int64_t time = 0;
    std::from_chars(fields + 1, end, time);
    // The times rise by one from line to line, so half are odd and a pass adds 5,000.
    sum += static_cast<double>(time % 2);
    line = end + 1;
  }
  return sum;
}

void Run() {
  const std::string lines = MakeLines();
  Timing plain;
  Timing ours;
  double sum = 0;
  for (int round = 0; round < 50; ++round) {
    plain.Run([&] { sum += ReadPlainly(lines); });
    ours.Run([&] { return MUST(convert::Convert(lines, "labels_column", tasks::Clock::System())); });
  }
  std::printf("10,000 lines to frames: %.2f ms, %.2f times the plain loop's %.2f ms (at most 3). Its sum is %g.\n",
              ours.Best, ours.Best / plain.Best, plain.Best, sum);
}

}  // namespace
}  // namespace lumeris

int main() {
  lumeris::os::KeepFreedMemory();
  lumeris::Run();
}

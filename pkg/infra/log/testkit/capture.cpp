/*
 * Collects log records in memory for tests. The constructor puts a `Keeper` in place of the
 * current outputs, and the destructor restores them. Each record is stored as a line and as a map
 * under one lock, and readers get copies made under the same lock, so other threads may go on
 * logging meanwhile.
 */
#include "pkg/infra/log/testkit/capture.h"

#include <algorithm>
#include <mutex>

#include "pkg/infra/log/formats.h"

namespace lumeris::testkit {

struct LogCapture::Keeper final : log::Output {
  Result<> Log(log::Record record) override {
    std::vector<text::Arg> untimed;
    std::map<std::string, std::string> values;
    // Keys stand at even positions, each before its value. A last key without a value is left out.
    for (size_t i = 0; i + 1 < record.size(); i += 2) {
      const std::string key = text::ToString(record[i]);
      if (key != "t") {
        untimed.insert(untimed.end(), {record[i], record[i + 1]});
        // If a key occurs twice, the map has its last value, while the line shows both.
        values[key] = text::ToString(record[i + 1]);
      }
    }
    std::string line = TRY(log::FormatText(untimed));
    line.pop_back();

    std::scoped_lock lock(mutex);
    lines.push_back(std::move(line));
    records.push_back(std::move(values));
    return {};
  }

  std::mutex mutex;
  std::vector<std::string> lines;
  std::vector<std::map<std::string, std::string>> records;
};

LogCapture::LogCapture()
    : keeper(std::make_shared<Keeper>()),
      replaced(log::SetOutputs({{.Target = keeper, .Threshold = logging::Level::Debug}})) {}

LogCapture::~LogCapture() {
  log::SetOutputs(std::move(replaced));
}

std::vector<std::string> LogCapture::Lines() const {
  std::scoped_lock lock(keeper->mutex);
  return keeper->lines;
}

int LogCapture::CountLinesWith(std::string_view text) const {
  std::scoped_lock lock(keeper->mutex);
  return static_cast<int>(
      std::ranges::count_if(keeper->lines, [text](const std::string& line) { return line.contains(text); }));
}

std::vector<std::map<std::string, std::string>> LogCapture::Find(std::string_view message) const {
  std::scoped_lock lock(keeper->mutex);
  std::vector<std::map<std::string, std::string>> found;
  for (const auto& record : keeper->records) {
    // A record without "msg" never matches, not even an empty message.
    if (const auto entry = record.find("msg"); entry != record.end() && entry->second == message) {
      found.push_back(record);
    }
  }
  return found;
}

}  // namespace lumeris::testkit

#include "suite/linelog/line_writer.h"

#include <array>

#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "base/time/time.h"
#include "base/url/escape.h"

namespace lumeris::linelog {

std::string_view Tag(Level level) {
  constexpr std::array<std::string_view, 4> Tags = {"[INFO]  ", "[WARN]  ", "[ERROR] ", "[FATAL] "};
  return Tags[static_cast<size_t>(level)];
}

LineWriter::LineWriter(io::Writer& sink) : LineWriter(sink, tasks::Clock::System()) {}

void LineWriter::Write(std::string_view text) const {
  WriteLine("", text);
}

void LineWriter::Write(Level level, std::string_view text) const {
  WriteLine(Tag(level), text);
}

void LineWriter::WriteLine(std::string_view tag, std::string_view text) const {
  const std::lock_guard lock(mutex);
  std::string line = clock.Now().Format("%Y/%m/%d %H:%M:%S ");
  line.append(tag).append(text).append(text.ends_with('\n') ? "" : "\n");
  sink.Write(line).Ignore();
}

Result<> StreamSink::Write(std::string_view data) {
  if (std::fwrite(data.data(), 1, data.size(), stream) < data.size() || std::fflush(stream) != 0) {
    return errors::New("the stream takes no more output");
  }
  return {};
}

Result<> OneLineSink::Write(std::string_view line) {
  std::string plain;
  for (const char& byte : text::TrimSuffix(line, "\n")) {
    if (static_cast<unsigned char>(byte) < ' ' || byte == '\x7f') {
      plain += url::PathEscape({&byte, 1});
    } else {
      plain += byte;
    }
  }
  return next.Write(plain + "\n");
}

void ReportLogger::Write(logging::Level level, std::string_view message, std::span<const text::Arg> pairs) const {
  std::string line(message);
  for (size_t i = 0; i + 1 < pairs.size(); i += 2) {
    text::AppendFormatted(line, " %v=%v", pairs.subspan(i, 2));
  }
  report(level == logging::Level::Error ? Level::Error : Level::Warn, line);
}

}  // namespace lumeris::linelog

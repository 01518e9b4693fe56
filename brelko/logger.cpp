/*
 * Builds the ORM's log lines. Plain and formatted calls meet in the logger's Write, where plain
 * values travel as one argument that is turned into text when it is printed. LogStatement adds the
 * arguments and the time taken to the SQL. SimpleLogger filters by level, builds the line in a
 * local string and writes it in one piece.
 */
#include "brelko/logger.h"

#include <cstdio>

#include "base/io/io.h"
#include "base/tasks/clock.h"
#include "base/text/quote.h"
#include "base/text/strings.h"

namespace lumeris::brelko {
namespace {

/// The values of a plain message, joined only if a logger prints them.
struct PlainMessage {
  // Points at the arguments of the log call and is valid only until that call returns, so a logger
  // that keeps messages must keep their text.
  std::span<const text::Arg> values;

  std::string String() const {
    std::string message;
    // Starts as true so that no space precedes the first value. "a:", "b", 1, 2, "c" become "a:b1
    // 2c": only 1 and 2 meet without a text between them.
    bool afterText = true;
    for (const text::Arg& value : values) {
      const bool isText = value.GetKind() == text::Arg::Kind::Text;
      if (!isText && !afterText) {
        message += ' ';
      }
      message += text::ToString(value);
      afterText = isText;
    }
    return message;
  }
};

/// The arguments of a statement, in a form that tells their kinds apart: Values{7, "7", nil}.
struct TypedArguments {
  std::span<const sql::Value> values;

  static std::string Literal(const sql::Value& value) {
    switch (value.Kind()) {
      case sql::Kind::Null:
        return "nil";
      case sql::Kind::Text:
        return text::Quote(value.Text());
      case sql::Kind::Bytes:
        return text::Format("0x%x", value.Text());
      default:
        return value.String();
    }
  }

  std::string String() const { return text::Concat("Values{", text::Join(values, ", ", Literal), "}"); }
};

class StandardOutput final : public io::Writer {
 public:
  Result<> Write(std::string_view data) override {
    // Flushed after each write, so that a line shows at once and a failure is noticed here.
    if (std::fwrite(data.data(), 1, data.size(), stdout) != data.size() || std::fflush(stdout) != 0) {
      return errors::New("cannot write to the standard output");
    }
    return {};
  }
};

std::string_view LevelLabel(LogLevel level) {
  switch (level) {
    case LogLevel::Debug:
      // The labels are padded to equal width, so that what follows them lines up.
      return " [debug] ";
    case LogLevel::Info:
      return " [info]  ";
    case LogLevel::Warning:
      return " [warn]  ";
    default:
      return " [error] ";
  }
}

}  // namespace

void ILogger::plain(LogLevel level, std::initializer_list<text::Arg> values) {
  // The message is an argument and not the format, so a percent sign in a value is printed as it
  // is.
  formatted(level, "%v", {PlainMessage{values}});
}

void LogStatement(ILogger& logger, std::string_view sql, std::span<const sql::Value> args,
                  std::optional<Duration> took) {
  if (took && args.empty()) {
    logger.Infof("[SQL] %s - took: %v", sql, *took);
  } else if (took) {
    logger.Infof("[SQL] %s %v - took: %v", sql, TypedArguments{args}, *took);
  } else if (args.empty()) {
    logger.Infof("[SQL] %v", sql);
  } else {
    logger.Infof("[SQL] %v %v", sql, TypedArguments{args});
  }
}

void SimpleLogger::Write(LogLevel level, std::string_view format, std::span<const text::Arg> values) {
  // Relies on the order of the enumerators: Off stands above Error, so as a threshold it drops all
  // four message levels.
  if (level < threshold) {
    return;
  }
  std::string line = text::Concat(prefix, LevelLabel(level));
  const Time now = tasks::Clock::System().Now();
  if ((flags & Date) != 0) {
    now.AppendFormat(line, "%Y/%m/%d ");
  }
  if ((flags & (ClockTime | Microseconds)) != 0) {
    now.AppendFormat(line, (flags & Microseconds) != 0 ? "%H:%M:%S%6F " : "%H:%M:%S ");
  }
  text::AppendFormatted(line, format, values);
  if (!line.ends_with('\n')) {
    line += '\n';
  }
  // Taken only for the output: formatting is done by now, and lines from several threads do not
  // mix. A failed write is dropped, so that logging does not disturb the caller.
  const std::lock_guard lock(writing);
  out.Write(line).Ignore();
}

std::shared_ptr<ILogger> NewDefaultLogger() {
  // Static because the logger holds just a reference to its output, which must outlive it.
  static StandardOutput output;
  return std::make_shared<SimpleLogger>(output, "[brelko]", SimpleLogger::Date | SimpleLogger::Microseconds,
                                        LogLevel::Info);
}

}  // namespace lumeris::brelko

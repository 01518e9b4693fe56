/*
 * Parses the handshake line that tells where a plug-in listens, and turns a plug-in's output into
 * log entries. `Feed` cuts text that arrives in arbitrary pieces into lines for `WriteLine`, which
 * limits the amount in each minute and unpacks JSON records. An unfinished line waits in `line`
 * for the next call or the destructor.
 */
#include "pkg/plugins/backendplugin/grpcplugin/child_output.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "base/json/json.h"
#include "base/text/strings.h"

namespace lumeris::grpcplugin {
namespace {

// "trace" becomes Debug. An unknown name gives nothing, and `WriteLine` then logs the whole line
// as plain text.
std::optional<log::Level> ParseLevel(std::string_view name) {
  if (name == "trace" || name == "debug") {
    return log::Level::Debug;
  }
  for (const log::Level level : {log::Level::Info, log::Level::Warn, log::Level::Error}) {
    if (name == logging::String(level)) {
      return level;
    }
  }
  return std::nullopt;
}

std::vector<text::Arg> OtherMembers(const json::Value& record) {
  std::vector<text::Arg> pairs;
  for (const json::Member& member : record.Members()) {
    // The server's log adds its own time.
    if (member.Key() != "level" && member.Key() != "msg" && member.Key() != "timestamp") {
      pairs.emplace_back(member.Key());
      pairs.emplace_back(member.GetValue());
    }
  }
  return pairs;
}

}  // namespace

// Fields after the fifth are ignored. For example, "1|2|unix|/tmp/p|grpc" gives the unix network
// and the address "/tmp/p".
Result<Endpoint> ParseHandshake(std::string_view line) {
  constexpr std::string_view CoreVersion = "1";
  constexpr std::string_view ProtocolVersion = "2";

  const std::vector<std::string_view> fields = text::SplitViews(text::TrimSpace(line), "|");
  if (fields.size() < 5) {
    return errors::Format("unrecognized plugin handshake: %q", line.substr(0, 200));
  }
  if (fields[0] != CoreVersion) {
    return errors::Format("plugin speaks version %q of the handshake, not %s", fields[0], CoreVersion);
  }
  if (fields[1] != ProtocolVersion) {
    return errors::New("plugin protocol version not supported");
  }
  const net::Network network = TRY(net::ParseNetwork(fields[2]));
  if (!net::IsStream(network) || fields[4] != "grpc") {
    return errors::Format("plugin offers %q over %q, not grpc over tcp or unix", fields[4], fields[2]);
  }
  return Endpoint{.Network = network, .Address = std::string(fields[3])};
}

// The last line may lack its line end. It is written first, so that the closing count includes it
// if it is left out.
ChildLog::~ChildLog() {
  WriteLine();
  BeginMinute();
}

void ChildLog::Feed(std::string_view text) {
  constexpr size_t LongestLine = 64 * 1024;
  while (true) {
    // `line` is shorter than the limit here, so the subtraction can't wrap. Without a line end
    // `find` gives the largest number, and the limit decides.
    const std::string_view piece = text.substr(0, std::min(text.find('\n'), LongestLine - line.size()));
    line += piece;
    text.remove_prefix(piece.size());
    if (text.empty() && line.size() < LongestLine) {
      return;
    }
    text::ConsumePrefix(text, "\n");
    WriteLine();
  }
}

void ChildLog::WriteLine() {
  constexpr size_t MaxInAMinute = 1 << 20;

  const std::string text = std::exchange(line, "");
  if (text::TrimSpace(text).empty()) {
    return;
  }
  if (clock.Since(begin) >= 1min) {
    BeginMinute();
  }
  // After the first omission shorter lines are dropped too, until the minute ends. 16 logged lines
  // of 65536 bytes just fit the limit of 1048576; the next is omitted.
  if (omittedLines > 0 || writtenBytes + text.size() > MaxInAMinute) {
    if (omittedLines++ == 0) {
      logger.Warn("The plugin writes too much. The log leaves out the rest of this minute");
    }
    return;
  }

  log::Level level = log::Level::Info;
  std::string_view message = text;
  std::vector<text::Arg> pairs;
  const Result<json::Value> record = json::Unmarshal<json::Value>(text);
  if (record) {
    const std::optional<log::Level> itsLevel = ParseLevel((*record)["level"].AsString().value_or(""));
    const std::optional<std::string_view> itsMessage = (*record)["msg"].AsString();
    if (itsLevel && itsMessage) {
      level = *itsLevel;
      message = *itsMessage;
      pairs = OtherMembers(*record);
    }
  }
  // Lines below the log's level use up nothing of the minute's limit.
  if (logger.Enabled(level)) {
    writtenBytes += text.size();
    logger.Write(level, message, pairs);
  }
}

// Reports the count before resetting it. No timer calls this, so the report waits for the next
// line that isn't blank, or for the destructor.
void ChildLog::BeginMinute() {
  if (omittedLines > 0) {
    logger.Warn("The log left out what the plugin wrote too much", "lines", omittedLines);
  }
  begin = clock.Monotonic();
  writtenBytes = 0;
  omittedLines = 0;
}

}  // namespace lumeris::grpcplugin

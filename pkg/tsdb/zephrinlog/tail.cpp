/*
 * Follows new log lines over a websocket and passes them on to subscribers. RunStream connects to
 * the log database, and Relay then feeds each message to a Tail, which turns it into a frame,
 * sends it and keeps it as the last one. The last frames lie in the data source's Streams map,
 * keyed by path and guarded by StreamsMu. SubscribeStream reads from there, so that someone who
 * joins a running tail starts with a whole frame. When the tail ends, its entry goes away.
 */
#include <array>
#include <mutex>

#include "base/http/request.h"
#include "base/json/json.h"
#include "base/tasks/group.h"
#include "base/tasks/ticker.h"
#include "base/text/numbers.h"
#include "base/websocket/dial.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/tsdb/zephrinlog/query.h"
#include "pkg/tsdb/zephrinlog/zephrinlog.h"
#include "plugin-sdk/data/frame_json.h"

namespace lumeris::zephrinlog {

/// The lines of one stream, each with its time in nanoseconds as text.
struct ZephrinlogStream {
  data::Labels Stream;
  // Each pair is the time first, then the line.
  std::vector<std::array<std::string, 2>> Values;
};
RECORD(ZephrinlogStream);
DESCRIBE(ZephrinlogStream, FIELD(Stream, .json = "stream"), FIELD(Values, .json = "values"));

/// What the log database says about new lines.
struct ZephrinlogResponse {
  // Other keys of the message, such as "dropped_entries", are ignored.
  std::vector<ZephrinlogStream> Streams;
};
RECORD(ZephrinlogResponse);
DESCRIBE(ZephrinlogResponse, FIELD(Streams, .json = "streams"));

namespace {

// Bounds the dialling alone; the tail itself may run for as long as its context.
constexpr Duration HandshakeTimeout = 45s;
// 64 MiB, or 67108864 bytes. A longer message makes the read fail and so ends the tail.
constexpr size_t MaxMessageSize = size_t{64} << 20;

/// Where the log database tells of new lines. Only the host is the data source's.
Result<url::URL> TailURL(const Context& ctx, std::string_view dataSource, const std::string& expr, bool asFrames) {
  // The request is never sent; it only serves to get the data source's address parsed and checked.
  url::URL url = TRY(http::NewRequest(ctx, "GET", dataSource)).URL;
  url.Scheme = url.Scheme == "https" ? "wss" : "ws";
  // Replaces the whole path, so a data source at "/base/" is still asked at "/zephrinLog/...". The
  // choice must match the format that Tail::Pass expects, which is why both depend on the same
  // flag.
  url.Path = asFrames ? "/zephrinLog/api/v2alpha/tail" : "/zephrinLog/api/v1/tail";
  // The expression is encoded: {a="b c"} becomes query=%7Ba%3D%22b+c%22%7D.
  url.RawQuery = url::Values{{"query", expr}}.Encode();
  return url;
}

// Flattens the streams into three columns with one row per line, repeating the stream's labels as
// text on each of its rows. A message without lines gives a frame with no rows, not null.
Result<data::FramePtr> ZephrinlogBytesToLabeledFrame(std::string_view message) {
  const auto response = TRY(json::Unmarshal<ZephrinlogResponse>(message));
  const auto labels = data::NewField<std::string>("__labels");
  const auto times = data::NewField<Time>("Time");
  const auto lines = data::NewField<std::string>("Line");
  for (const ZephrinlogStream& stream : response.Streams) {
    const std::string labelsText = stream.Stream.String();
    for (const auto& [nanoseconds, line] : stream.Values) {
      // A line whose time isn't a whole number, such as "soon", is left out without an error. The
      // three pushes stay together so that the columns keep the same length.
      if (const Result<int64_t> time = text::ParseInt(nanoseconds); time.Ok()) {
        labels->Push(labelsText);
        times->Push(Time::FromUnixNano(*time).Local());
        lines->Push(line);
      }
    }
  }
  return data::NewFrame("", {labels, times, lines});
}

/// The last frame of a running tail; null before there is one.
std::shared_ptr<const data::FrameJSONCache> LastFrame(DatasourceInfo& info, const std::string& path) {
  // Shared, as it only reads. The returned pointer keeps the frame alive after the lock is gone,
  // even if the tail replaces or erases its entry meanwhile.
  const std::shared_lock lock(info.StreamsMu);
  const auto found = info.Streams.find(path);
  return found != info.Streams.end() ? found->second : nullptr;
}

/// The way from the log database's messages to the subscribers of one tail.
class Tail {
 public:
  // Keeps references to the info, the path and the sender, so all three must outlive the tail.
  Tail(DatasourceInfo& info, const std::string& path, bool asFrames, backend::StreamSender& sender)
      : info(info), path(path), asFrames(asFrames), sender(sender) {}
  // A copy would erase the entry of a tail that is still running when it is destroyed.
  Tail(const Tail&) = delete;
  Tail& operator=(const Tail&) = delete;

  // Afterwards a new subscriber gets no initial data instead of lines from a tail that has ended.
  ~Tail() {
    const std::lock_guard lock(info.StreamsMu);
    info.Streams.erase(path);
  }

  // Turns one message into a frame, sends it and stores it for later subscribers. The frame is
  // stored even if sending failed, and the failure is returned after that.
  Result<> Pass(std::string_view message) {
    const data::FramePtr frame =
        TRY(asFrames ? json::Unmarshal<data::FramePtr>(message) : ZephrinlogBytesToLabeledFrame(message));
    // A message of "null" parses to no frame; it is skipped and the tail goes on.
    if (!frame) {
      return {};
    }
    auto next = std::make_shared<const data::FrameJSONCache>(TRY(data::FrameToJSONCache(*frame)));
    // There is no previous frame at first, so the first message goes out with its schema. After
    // that the schema is sent again only when it differs from the one before.
    const bool isKnown = next->SameSchema(previous.get());
    const Result<> sent = sender.SendBytes(next->Bytes(isKnown ? data::IncludeDataPart : data::IncludeBothParts));
    // Has to copy the pointer before the move below empties it.
    previous = next;
    // Taken only now, so that neither parsing nor sending holds up others who use the map.
    const std::lock_guard lock(info.StreamsMu);
    info.Streams[path] = std::move(next);
    return sent;
  }

 private:
  DatasourceInfo& info;
  const std::string& path;
  const bool asFrames;
  backend::StreamSender& sender;
  std::shared_ptr<const data::FrameJSONCache> previous;
};

/// Ends with the connection or the context, or when a message can't be passed on.
void Relay(const Context& ctx, websocket::Connection& connection, Tail& tail, const log::Logger& logger) {
  // A connection delivers what it has at hand also under an ended context, and a busy one always has more.
  while (!ctx.IsDone()) {
    // An ended context and a connection closed by the other side both come back as a failed read,
    // so a normal end is logged here as well.
    const Result<websocket::Message> message = connection.Read(ctx);
    if (!message) {
      logger.Error("websocket read:", "err", message.Err());
      return;
    }
    if (const Result<> passed = tail.Pass(message->Data); !passed) {
      logger.Error("websocket write:", "err", passed.Err(), "raw", message->Data);
      return;
    }
  }
}

}  // namespace

Result<backend::SubscribeStreamResponse> Service::SubscribeStream(const Context& ctx,
                                                                  const backend::SubscribeStreamRequest& request) {
  const std::shared_ptr<DatasourceInfo> info = TRY(GetDSInfo(ctx, request.PluginContext));
  if (!request.Path.starts_with("tail/")) {
    return errors::New("expected tail in channel path");
  }
  if (TRY(json::Unmarshal<QueryJSONModel>(request.Data)).Expr.empty()) {
    return errors::New("missing expr in channel (subscribe)");
  }
  backend::SubscribeStreamResponse response;
  // Sent with the schema, as a new subscriber has seen none yet. Without a running tail the
  // response simply has no initial data.
  if (const auto last = LastFrame(*info, request.Path)) {
    response.InitialData = TRY(backend::NewInitialData(last->Bytes(data::IncludeBothParts)));
  }
  return response;
}

// Blocks until the tail is over. Once connected it returns success however the tail ended; the
// reason is only in the log.
Result<> Service::RunStream(const Context& ctx, const backend::RunStreamRequest& request,
                            backend::StreamSender& sender) {
  const std::shared_ptr<DatasourceInfo> info = TRY(GetDSInfo(ctx, request.PluginContext));
  const auto model = TRY(json::Unmarshal<QueryJSONModel>(request.Data));
  if (model.Expr.empty()) {
    return errors::New("missing expr in cuannel");
  }
  // Read once for the whole stream, so address and message format can't drift apart.
  const bool asFrames = features.IsEnabled(featuremgmt::FlagZephrinLogDataframeApi);
  const url::URL url = TRY(TailURL(ctx, info->URL, model.Expr, asFrames));

  plog.Info("connecting to websocket", "url", url.Redacted());
  const auto dialled = websocket::Dial(ctx.WithTimeout(HandshakeTimeout), *tailTransport, url, MaxMessageSize);
  // The cause goes to the log, while the caller gets a general message.
  if (!dialled) {
    plog.Error("error connecting to websocket", "err", dialled.Err());
    return errors::New("error connecting to websocket");
  }
  websocket::Connection& connection = **dialled;
  // Made only after the connection stands, so a failed dial doesn't erase the entry of this path.
  // It outlives the block below and removes the entry when the method returns.
  Tail tail(*info, request.Path, asFrames, sender);
  {
    // The group has a block of its own so that the ticking is over before the connection is
    // closed.
    tasks::Group ticking(ctx);
    ticking.Start([this](const Context& running) -> Result<> {
      tasks::Ticker ticker(clock, 1min);
      // The first note comes after one minute with count 1; the loop ends when the group's context
      // does.
      for (int64_t count = 1; ticker.Wait(running); ++count) {
        plog.Error("zephrinLog websocket ping?", "time", clock.Now(), "count", count);
      }
      return {};
    });
    Relay(ctx, connection, tail, plog);
  }
  plog.Info(ctx.IsDone() ? "stop streaming (context canceled)" : "socket done");
  connection.Close();
  plog.Error("closing zephrinLog websocket", "err", nullptr);
  return {};
}

// Refuses everyone, whatever the path or data: lines come from the log database alone.
Result<backend::PublishStreamResponse> Service::PublishStream(const Context&, const backend::PublishStreamRequest&) {
  return backend::PublishStreamResponse{.Status = backend::PublishStreamStatus::PermissionDenied, .Data = {}};
}

}  // namespace lumeris::zephrinlog

#pragma once

#include <optional>
#include <string>

#include "base/context/context.h"
#include "plugin-sdk/backend/plugin_context.h"

namespace lumeris::data {
struct Frame;
enum FrameInclude : int;
}  // namespace lumeris::data

namespace lumeris::backend {

/// The bytes are not exactly one JSON value, with or without white space around it.
inline constexpr errors::Named ErrInvalidJSON{"invalid JSON data"};

// In all of these, `Path` names a stream among the plug-in's channels, and `Data` is JSON.

struct SubscribeStreamRequest {
  backend::PluginContext PluginContext;
  std::string Path;
  std::string Data;
};

enum class SubscribeStreamStatus : int32_t { OK = 0, NotFound = 1, PermissionDenied = 2 };

/// The JSON document that a new subscriber gets first.
class InitialData {
 public:
  /// Takes the text unchecked.
  explicit InitialData(std::string data) : data(std::move(data)) {}

  const std::string& Data() const { return data; }

 private:
  std::string data;
};

Result<InitialData> NewInitialData(std::string json);
Result<InitialData> NewInitialFrame(const data::Frame& frame, data::FrameInclude include);

struct SubscribeStreamResponse {
  SubscribeStreamStatus Status = SubscribeStreamStatus::OK;
  std::optional<backend::InitialData> InitialData;
};

struct PublishStreamRequest {
  backend::PluginContext PluginContext;
  std::string Path;
  std::string Data;
};

enum class PublishStreamStatus : int32_t { OK = 0, NotFound = 1, PermissionDenied = 2 };

struct PublishStreamResponse {
  PublishStreamStatus Status = PublishStreamStatus::OK;
  std::string Data;  ///< What is to be published.
};

struct RunStreamRequest {
  backend::PluginContext PluginContext;
  std::string Path;
  std::string Data;
};

struct StreamPacket {
  std::string Data;
};

class StreamPacketSender {
 public:
  virtual ~StreamPacketSender() = default;

  /// Fails when the stream has ended.
  virtual Result<> Send(const StreamPacket& packet) = 0;
};

/// What a running stream sends through. For one task at a time.
class StreamSender {
 public:
  /// `packetSender` must outlive it.
  explicit StreamSender(StreamPacketSender& packetSender) : packetSender(packetSender) {}

  /// One packet of the bytes as they are.
  Result<> SendBytes(std::string data) { return packetSender.Send({std::move(data)}); }
  /// These send nothing unless they have valid JSON to send.
  Result<> SendJSON(std::string json);
  Result<> SendFrame(const data::Frame& frame, data::FrameInclude include);

 private:
  StreamPacketSender& packetSender;
};

class StreamHandler {
 public:
  virtual ~StreamHandler() = default;

  /// Decides whether the user may publish, and what.
  virtual Result<PublishStreamResponse> PublishStream(const Context& ctx, const PublishStreamRequest& request) = 0;

  /// Feeds the stream until the context ends or there is no more to say.
  virtual Result<> RunStream(const Context& ctx, const RunStreamRequest& request, StreamSender& sender) = 0;

  /// Decides whether the user may subscribe.
  virtual Result<SubscribeStreamResponse> SubscribeStream(const Context& ctx,
                                                          const SubscribeStreamRequest& request) = 0;
};

}  // namespace lumeris::backend

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/context/context.h"
#include "plugin-sdk/live/channel.h"

namespace lumeris::backend {
enum class PublishStreamStatus : int32_t;
enum class SubscribeStreamStatus : int32_t;
}  // namespace lumeris::backend

namespace lumeris::user {
struct SignedInUser;
}

namespace lumeris::live {

/// The payload of the error by which a handler turns somebody down, rather than fails: `error.As<live::Refusal>()`.
struct Refusal {
  int32_t Status = 0;  ///< As plug-ins answer it: `backend::SubscribeStreamStatus`, or the same for publishing.

  std::string Text() const;
};

Error Refuse(backend::SubscribeStreamStatus status);
Error Refuse(backend::PublishStreamStatus status);

struct SubscribeEvent {
  std::string Channel;  ///< Without the organisation, which is the user's.
  std::string Path;     ///< The last part of the channel.
  std::string Data;     ///< JSON; empty when the client sent none.
};

struct SubscribeReply {
  bool Presence = false;   ///< The subscriber is counted by `ClientCount`.
  bool JoinLeave = false;  ///< The others hear when he comes and goes.
  bool Recover = false;
  std::optional<std::string> Data;  ///< What the subscriber gets first.
  /// Messages up to this revision (`hub::Message`) are contained in `Data`.
  uint64_t Revision = 0;
  /// `hub::Message::Schema`, when `Data` has it.
  std::string Schema;
};

struct PublishEvent {
  std::string Channel;
  std::string Path;
  std::string Data;
};

struct PublishReply {
  std::optional<std::string> Data;  ///< What is published in place of the client's data.
  int64_t HistorySize = 0;
  Duration HistoryTTL{};
};

/// Decides who may subscribe to a channel and publish there, and what. Called from many tasks at once, for users of all
/// organisations. The context has the live values (livecontext.h) and ends when the client leaves.
class ChannelHandler {
 public:
  virtual ~ChannelHandler() = default;

  virtual Result<PublishReply> OnPublish(const Context& ctx, const user::SignedInUser& user,
                                         const PublishEvent& event) = 0;
  virtual Result<SubscribeReply> OnSubscribe(const Context& ctx, const user::SignedInUser& user,
                                             const SubscribeEvent& event) = 0;
};

/// Finds the handler of a channel. Safe to use from any thread.
class ChannelHandlerGetter {
 public:
  virtual ~ChannelHandlerGetter() = default;

  struct Found {
    std::shared_ptr<ChannelHandler> Handler;
    plugin_sdk::live::Channel Address;
  };

  /// The channel is without organisation. `plugin_sdk::live::ErrInvalidChannelID` when it is malformed. A handler is
  /// made for the moment: don't keep it.
  virtual Result<Found> GetChannelHandler(const Context& ctx, const user::SignedInUser& user,
                                          std::string_view channel) = 0;
};

}  // namespace lumeris::live

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <shared_mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/context/context.h"
#include "pkg/models/roletype/roletype.h"
#include "plugin-sdk/data/frame.h"

namespace lumeris::live {
struct SubscribeReply;
}

namespace lumeris::user {
struct SignedInUser;
}

/// Channel rules decide what becomes of data on live channels: it is converted to frames, which processors trim and
/// outputs send on. All interfaces here are called from many tasks at once.
namespace lumeris::pipeline {

/// Never changes once it is handed on: other outputs, subscribers and the frame storage hold it too.
using FramePtr = std::shared_ptr<const data::Frame>;

/// What a component is working on.
struct Vars {
  int64_t OrgID = 0;
  std::string Channel;  ///< The whole channel, without organisation.
  std::string Scope;
  std::string Namespace;
  std::string Path;
};

struct ChannelFrame {
  std::string Channel;  ///< Empty: the channel that is being processed.
  FramePtr Frame;
};
RECORD(ChannelFrame);

struct ChannelData {
  std::string Channel;
  std::string Data;
};

class SubscribeAuthChecker {
 public:
  virtual ~SubscribeAuthChecker() = default;
  virtual Result<bool> CanSubscribe(const Context& ctx, const user::SignedInUser& user) const = 0;
};

class PublishAuthChecker {
 public:
  virtual ~PublishAuthChecker() = default;
  virtual Result<bool> CanPublish(const Context& ctx, const user::SignedInUser& user) const = 0;
};

/// Decides about a subscription, and what the client gets first.
class Subscriber {
 public:
  virtual ~Subscriber() = default;
  virtual std::string_view Type() const = 0;
  /// `data` is the client's. A `live::Refusal` turns him down.
  virtual Result<live::SubscribeReply> Subscribe(const Context& ctx, const Vars& vars, std::string_view data) = 0;
};

/// Makes frames of what was pushed.
class Converter {
 public:
  virtual ~Converter() = default;
  virtual std::string_view Type() const = 0;
  virtual Result<std::vector<ChannelFrame>> Convert(const Context& ctx, const Vars& vars, std::string_view body) = 0;
};

/// Takes what was pushed as it is, and returns what shall go through the rules of other channels.
class DataOutputter {
 public:
  virtual ~DataOutputter() = default;
  virtual std::string_view Type() const = 0;
  virtual Result<std::vector<ChannelData>> OutputData(const Context& ctx, const Vars& vars, std::string_view data) = 0;
};

class FrameProcessor {
 public:
  virtual ~FrameProcessor() = default;
  virtual std::string_view Type() const = 0;
  /// The frame for the next step, or null to drop it.
  virtual Result<FramePtr> ProcessFrame(const Context& ctx, const Vars& vars, const FramePtr& frame) = 0;
};

class FrameConditionChecker {
 public:
  virtual ~FrameConditionChecker() = default;
  virtual std::string_view Type() const = 0;
  virtual Result<bool> CheckFrameCondition(const Context& ctx, const data::Frame& frame) = 0;
};

/// Delivers a frame, and returns what shall go through the rules of other channels.
class FrameOutputter {
 public:
  virtual ~FrameOutputter() = default;
  virtual std::string_view Type() const = 0;
  virtual Result<std::vector<ChannelFrame>> OutputFrame(const Context& ctx, const Vars& vars,
                                                        const FramePtr& frame) = 0;
};

/// A rule put together. It is shared, and never changes.
struct LiveChannelRule {
  int64_t OrgId = 0;
  std::string Pattern;
  std::unique_ptr<const SubscribeAuthChecker> SubscribeAuth;  ///< Null: everybody may.
  std::vector<std::unique_ptr<Subscriber>> Subscribers;
  std::unique_ptr<const PublishAuthChecker> PublishAuth;  ///< Null: only administrators may.
  std::vector<std::unique_ptr<DataOutputter>> DataOutputters;
  std::unique_ptr<pipeline::Converter> Converter;  ///< Null: nothing becomes a frame.
  std::vector<std::unique_ptr<FrameProcessor>> FrameProcessors;
  std::vector<std::unique_ptr<FrameOutputter>> FrameOutputters;
};

class RuleBuilder {
 public:
  virtual ~RuleBuilder() = default;
  virtual Result<std::vector<std::shared_ptr<const LiveChannelRule>>> BuildRules(const Context& ctx, int64_t orgID) = 0;
};

class ChannelRuleGetter {
 public:
  virtual ~ChannelRuleGetter() = default;
  /// The rule that matches the channel, or null.
  virtual Result<std::shared_ptr<const LiveChannelRule>> Get(int64_t orgID, std::string_view channel) = 0;
};

/// Data or a frame came to a channel for the second time.
inline constexpr errors::Named ErrChannelRecursion{"channel recursion"};

/// Takes what arrives on a channel through its rule, and what comes of that through the rules of other channels.
class Pipeline : public ChannelRuleGetter {
 public:
  /// True when the channel's rule made frames of the data and all of them were dealt with. Without a rule or a
  /// converter false; the data outputs have run all the same.
  virtual Result<bool> ProcessInput(const Context& ctx, int64_t orgID, std::string_view channel,
                                    std::string_view body) = 0;
};

/// Asks for a role. Administrators of the server pass.
class RoleCheckAuthorizer final : public SubscribeAuthChecker, public PublishAuthChecker {
 public:
  explicit RoleCheckAuthorizer(roletype::RoleType role) : role(std::move(role)) {}

  Result<bool> CanSubscribe(const Context& ctx, const user::SignedInUser& user) const override;
  Result<bool> CanPublish(const Context& ctx, const user::SignedInUser& user) const override;

 private:
  const roletype::RoleType role;
};

/// The last frame of each channel that an output watches.
class FrameStorage {
 public:
  /// Null when there is none.
  FramePtr Get(int64_t orgID, std::string_view channel) const;
  void Set(int64_t orgID, std::string_view channel, FramePtr frame);

 private:
  mutable std::shared_mutex mutex;
  std::unordered_map<std::string, FramePtr> frames;
};

}  // namespace lumeris::pipeline

#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/tasks/group.h"
#include "base/tasks/sleeper.h"
#include "pkg/infra/log/log.h"
#include "plugin-sdk/backend/plugin_context.h"

// clang-format off
namespace lumeris {
namespace hub { class Node; }
namespace live { class LocalPublisher; }
namespace liveplugin { class ContextGetter; }
namespace plugins { class Store; struct PluginDTO; }
namespace user { struct SignedInUser; }
}  // namespace lumeris
// clang-format on

/// The streams that plug-ins feed.
namespace lumeris::runstream {

inline constexpr errors::Named ErrStreamManagerClosed{"stream manager closed"};

/// What a stream is run from.
struct StreamRequest {
  std::string Channel;  ///< In the organisation of the user.
  std::string Path;
  std::string Data;
  std::shared_ptr<const user::SignedInUser> User;  ///< With whose rights it runs.
  backend::PluginContext PluginContext;
};

/// Runs one stream for each channel of a plug-in that has subscribers on this server. One that fails is begun anew
/// after a growing pause, also while its plug-in isn't installed, and one whose data source has changed at once. A
/// stream ends when it says so itself, with its data source, or 10 to 15 seconds after its last subscriber has left.
/// Safe to use from any thread.
class Manager {
 public:
  struct Services {
    tasks::Clock& Clock;
    const hub::Node& Node;
    live::LocalPublisher& Publisher;
    const liveplugin::ContextGetter& Contexts;
    const plugins::Store& Plugins;
  };

  explicit Manager(const Services& services);
  ~Manager() { Close(); }

  /// False when the channel has a stream already. Doesn't wait for the plug-in.
  Result<bool> SubmitStream(StreamRequest request);

  /// Ends the data source's streams. What they still send reaches nobody.
  void HandleDatasourceDelete(int64_t orgID, std::string_view uid);
  void HandleDatasourceUpdate(int64_t orgID, std::string_view uid);

  /// Ends all streams, and lets no new ones begin. Doesn't wait.
  void Close();

 private:
  struct Stream;
  using StreamPtr = std::shared_ptr<Stream>;
  using Lock = std::unique_lock<std::mutex>;

  // These are called with the mutex held.
  void Begin(const StreamPtr& stream);
  void Pause(Stream& stream, Duration lasted);
  void Restart(const StreamPtr& stream);
  void Stop(const StreamPtr& stream);
  void StopDeserted();
  void ScheduleNextCheck();
  template <class Action>
  void ForDataSource(int64_t orgID, std::string_view uid, Action action);

  void Run(const StreamPtr& stream, const Context& ctx);
  Result<std::shared_ptr<const plugins::PluginDTO>> FindPlugin(Stream& stream, const Context& ctx);
  Result<> Call(const plugins::PluginDTO& plugin, const StreamRequest& request, const Context& ctx) const;

  void CheckStreams(const Context& ctx);
  void CheckDataSource(const Context& ctx, const StreamPtr& stream);

  const Services services;
  const log::Logger logger = log::New("live.runstream");

  std::mutex mutex;
  bool isClosed = false;
  std::map<std::pair<int64_t, std::string>, StreamPtr> streams;
  Instant nextCheck = Never;
  Instant nextDataSourceCheck = Never;

  tasks::Group runs{{}, tasks::Group::OnFailure::KeepGoing};
  tasks::Sleeper checks;
};

}  // namespace lumeris::runstream

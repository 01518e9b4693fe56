/*
 * Keeps one running plug-in call per organisation and channel, and decides what follows when a
 * call ends. `SubmitStream` enters a stream in the map and `Begin` starts a task, in which `Run`
 * finds the plug-in, calls it without the mutex and then takes the mutex to judge the outcome:
 * begin anew, stop, or pause. A paused stream only gets a time for its retry; the sleeper wakes
 * `CheckStreams`, which begins it again and also looks for streams without subscribers and for
 * changed data sources. The mutex guards the map and the streams' changing fields, and is never
 * held during a plug-in call or a settings look-up.
 */
#include "pkg/services/live/runstream/manager.h"

#include <algorithm>

#include "base/errors/guard.h"
#include "pkg/plugins/store.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/services/live/hub/node.h"
#include "pkg/services/live/liveplugin/liveplugin.h"
#include "pkg/services/user/signed_in_user.h"
#include "plugin-sdk/backend/stream.h"

namespace lumeris::runstream {
namespace {

constexpr Duration CheckInterval = 5s;
constexpr int MaxEmptyChecks = 3;
constexpr Duration DataSourceCheckInterval = 60s;

/// A call that ends sooner has failed at once.
constexpr Duration ShortCall = 100ms;
constexpr Duration LongestDelay = 5s;

constexpr errors::Named ErrDataSourceGone{"the stream's data source is gone"};
/// It is back after an update, or when it is installed again.
constexpr errors::Named ErrNoPlugin{"the stream's plug-in isn't there"};

// Gives 0 s, 200 ms, 400 ms and so on up to 3200 ms for 5 failures; 6 would give 6400 ms and are
// cut to 5 s. Capping the exponent keeps the shift from overflowing however long a stream goes on
// failing.
Duration DelayAfter(int failures) {
  constexpr int EnoughForTheLongest = 6;
  return failures == 0 ? 0s : std::min<Duration>(100ms * (1 << std::min(failures, EnoughForTheLongest)), LongestDelay);
}

std::string_view DataSourceOf(const backend::PluginContext& context) {
  return context.DataSourceInstanceSettings ? std::string_view(context.DataSourceInstanceSettings->UID) : "";
}

// Checks the call's context before each packet, which is what silences a cancelled call whose
// plug-in goes on sending. It holds references and a view, so it must not outlive the call it is
// made for.
class PacketSender final : public backend::StreamPacketSender {
 public:
  PacketSender(const Context& call, live::LocalPublisher& publisher, int64_t orgID, std::string_view channel)
      : call(call), publisher(publisher), orgID(orgID), channel(channel) {}

  Result<> Send(const backend::StreamPacket& packet) override {
    TRY(call.Check());
    return publisher.PublishLocal(orgID, channel, packet.Data);
  }

 private:
  const Context& call;
  live::LocalPublisher& publisher;
  const int64_t orgID;
  const std::string_view channel;
};

}  // namespace

// Shared by the map, the running task and the checks, so it outlives its removal from the map. The
// request's channel, path and user stay as submitted and are read without the mutex; its plug-in
// context may be replaced by the stream's own run.
struct Manager::Stream {
  StreamRequest Request;
  // The first run uses the submitted settings as they are, each later one reads them anew.
  bool HasFreshContext = true;

  CancelScope Call;
  bool IsRunning = false;
  bool IsOver = false;
  bool WantsRestart = false;

  int Failures = 0;
  Duration Delay{};
  Instant RetryAt = Never;
  int EmptyChecks = 0;
};

Manager::Manager(const Services& services)
    : services(services), checks(services.Clock, [this](const Context& ctx) { CheckStreams(ctx); }) {}

Result<bool> Manager::SubmitStream(StreamRequest request) {
  const Lock lock(mutex);
  if (isClosed) {
    return ErrStreamManagerClosed;
  }
  // This look-up enters an empty pointer for a new channel, which is filled below. A closed
  // manager must therefore return before it.
  StreamPtr& stream = streams[{request.User->OrgID, request.Channel}];
  if (stream) {
    return false;
  }
  stream = std::make_shared<Stream>(Stream{.Request = std::move(request)});
  // With no streams no check is scheduled, so the old times may long have passed. Counting from
  // now gives the first stream its full intervals.
  if (streams.size() == 1) {
    const Instant now = services.Clock.Monotonic();
    nextCheck = now + CheckInterval;
    nextDataSourceCheck = now + DataSourceCheckInterval;
  }
  Begin(stream);
  ScheduleNextCheck();
  return true;
}

void Manager::Close() {
  const Lock lock(mutex);
  isClosed = true;
  // Marked before the calls are cancelled, so that `Run` doesn't take the cancelled calls for
  // failures and begin them again.
  for (const auto& [channel, stream] : streams) {
    stream->IsOver = true;
  }
  streams.clear();
  runs.Cancel();
  checks.Cancel();
}

template <class Action>
void Manager::ForDataSource(int64_t orgID, std::string_view uid, Action action) {
  // Collected first, because the action may erase streams from the map that is being walked.
  std::vector<StreamPtr> bound;
  for (const auto& [channel, stream] : streams) {
    if (channel.first == orgID && DataSourceOf(stream->Request.PluginContext) == uid) {
      bound.push_back(stream);
    }
  }
  std::ranges::for_each(bound, action);
}

void Manager::HandleDatasourceDelete(int64_t orgID, std::string_view uid) {
  const Lock lock(mutex);
  ForDataSource(orgID, uid, [this](const StreamPtr& stream) { Stop(stream); });
}

void Manager::HandleDatasourceUpdate(int64_t orgID, std::string_view uid) {
  const Lock lock(mutex);
  ForDataSource(orgID, uid, [this](const StreamPtr& stream) { Restart(stream); });
}

void Manager::Begin(const StreamPtr& stream) {
  // Otherwise the next check would begin the running stream a second time.
  stream->RetryAt = Never;
  stream->Call = runs.GetContext().WithCancel();
  // The task keeps its own copy of the context, since a later `Begin` replaces `Call`. `Run` can't
  // clear `IsRunning` before it is set here, as it needs the mutex that the caller holds.
  stream->IsRunning = runs.Start([this, stream, ctx = Context(stream->Call)](const Context&) -> Result<> {
    Run(stream, ctx);
    return {};
  });
  if (!stream->IsRunning) {
    Pause(*stream, 0s);
  }
}

void Manager::Pause(Stream& stream, Duration lasted) {
  if (lasted >= ShortCall) {
    stream.Delay = 0s;
    stream.Failures = 0;
  } else {
    // The count is raised after its use: the first short failure is retried without a delay, the
    // second after 200 ms.
    stream.Delay = DelayAfter(stream.Failures++);
  }
  stream.RetryAt = services.Clock.Monotonic() + stream.Delay;
  ScheduleNextCheck();
}

void Manager::Restart(const StreamPtr& stream) {
  stream->HasFreshContext = false;
  stream->Failures = 0;
  // A running call is only cancelled here; `Run` begins the next one once it has returned, so a
  // stream never has two calls at a time. A paused stream doesn't wait for the rest of its pause.
  if (stream->IsRunning) {
    stream->WantsRestart = true;
    stream->Call.Cancel();
  } else {
    Begin(stream);
  }
}

void Manager::Stop(const StreamPtr& stream) {
  // Only the first stop may erase. Later the same key can belong to a new stream of the channel.
  if (!std::exchange(stream->IsOver, true)) {
    stream->Call.Cancel();
    streams.erase({stream->Request.User->OrgID, stream->Request.Channel});
  }
}

void Manager::ScheduleNextCheck() {
  if (streams.empty()) {
    return;
  }
  Instant next = std::min(nextCheck, nextDataSourceCheck);
  for (const auto& [channel, stream] : streams) {
    next = std::min(next, stream->RetryAt);
  }
  checks.WakeAt(next);
}

void Manager::Run(const StreamPtr& stream, const Context& ctx) {
  // The look-up before the call doesn't count, or a slow database would be asked again without a pause.
  std::optional<Instant> called;
  const Result<> outcome = errors::Guard([&]() -> Result<> {
    const plugins::PluginPtr plugin = TRY(FindPlugin(*stream, ctx));
    called = services.Clock.Monotonic();
    return Call(*plugin, stream->Request, ctx);
  });
  const std::string& path = stream->Request.Path;

  const Lock lock(mutex);
  stream->IsRunning = false;
  stream->HasFreshContext = false;
  // The order matters. A stream that was updated and then deleted has both marks and must stay
  // ended, and a call cancelled for a restart returns an error that must not count as a failure.
  if (stream->IsOver) {
    logger.Debug("Stream cleanly finished", "path", path);
  } else if (std::exchange(stream->WantsRestart, false)) {
    Begin(stream);
  } else if (outcome) {
    logger.Debug("Stream finished without error, stopping it", "path", path);
    Stop(stream);
  } else if (outcome.Is(ErrDataSourceGone)) {
    logger.Info("No plugin context found, stopping stream", "path", path);
    Stop(stream);
  } else if (outcome.Is(ErrNoPlugin)) {
    Pause(*stream, 0s);
    logger.Debug("Plugin not found, looking for it again", "path", path, "wait", stream->Delay);
  } else {
    // Without `called` the look-up itself failed, which counts as a call of no length and
    // lengthens the pause.
    Pause(*stream, called ? services.Clock.Since(*called) : 0s);
    logger.Error("Error running stream, re-establishing", "path", path, "error", outcome.Err(), "wait", stream->Delay);
  }
}

/// Reads the settings in the stream's request anew first, unless they are fresh.
Result<plugins::PluginPtr> Manager::FindPlugin(Stream& stream, const Context& ctx) {
  const StreamRequest& request = stream.Request;
  // Copied, because the context it comes from is replaced below and the name is still needed after
  // that.
  const std::string pluginID = request.PluginContext.PluginID;
  if (!stream.HasFreshContext) {
    // The cache may still hold the settings from before the change that caused this restart.
    auto context = services.Contexts.GetPluginContext(ctx, *request.User, pluginID, DataSourceOf(request.PluginContext),
                                                      /*skipCache=*/true);
    if (context.Is(datasources::DataSourceNotFoundError)) {
      return ErrDataSourceGone;
    }
    if (!context) {
      logger.Error("Error getting plugin context", "path", request.Path, "error", context.Err());
      return context.Err();
    }
    if (!*context) {
      return ErrNoPlugin;
    }
    // Other threads read the context under the mutex. The look-up above is done without it, so a
    // slow one blocks nobody.
    const Lock lock(mutex);
    stream.Request.PluginContext = **std::move(context);
  }
  plugins::PluginPtr plugin = services.Plugins.Plugin(ctx, pluginID);
  if (!plugin || !plugin->Streams) {
    return ErrNoPlugin;
  }
  return plugin;
}

Result<> Manager::Call(const plugins::PluginDTO& plugin, const StreamRequest& request, const Context& ctx) const {
  PacketSender packets(ctx, services.Publisher, request.User->OrgID, request.Channel);
  backend::StreamSender sender(packets);
  return plugin.Streams->RunStream(
      ctx, {.PluginContext = request.PluginContext, .Path = request.Path, .Data = request.Data}, sender);
}

void Manager::CheckStreams(const Context& ctx) {
  const Instant now = services.Clock.Monotonic();
  std::vector<StreamPtr> onDataSources;
  {
    const Lock lock(mutex);
    for (const auto& [channel, stream] : streams) {
      if (stream->RetryAt <= now) {
        Begin(stream);
      }
    }
    if (now >= nextCheck) {
      // Counted from now and not from the planned time, so a late wake-up isn't followed by a
      // burst of checks.
      nextCheck = now + CheckInterval;
      StopDeserted();
    }
    if (now >= nextDataSourceCheck) {
      nextDataSourceCheck = now + DataSourceCheckInterval;
      for (const auto& [channel, stream] : streams) {
        if (stream->Request.PluginContext.DataSourceInstanceSettings) {
          onDataSources.push_back(stream);
        }
      }
    }
    ScheduleNextCheck();
  }
  // The look-ups come after the mutex is released. The copied pointers keep streams alive that are
  // stopped meanwhile.
  for (const StreamPtr& stream : onDataSources) {
    CheckDataSource(ctx, stream);
  }
}

void Manager::StopDeserted() {
  std::vector<StreamPtr> deserted;
  for (const auto& [channel, stream] : streams) {
    const bool isEmpty = services.Node.NumLocalSubscribers(channel.first, channel.second) == 0;
    // One check that finds a subscriber starts the count again. If the last one leaves 1 s after a
    // check, the next checks come 4, 9 and 14 s later, and the third ends the stream.
    stream->EmptyChecks = isEmpty ? stream->EmptyChecks + 1 : 0;
    if (stream->EmptyChecks == MaxEmptyChecks) {
      deserted.push_back(stream);
    }
  }
  for (const StreamPtr& stream : deserted) {
    logger.Debug("Stop stream since no active subscribers", "channel", stream->Request.Channel, "path",
                 stream->Request.Path);
    Stop(stream);
  }
}

/// Another server may have changed or deleted the data source.
void Manager::CheckDataSource(const Context& ctx, const StreamPtr& stream) {
  Lock lock(mutex);
  const backend::PluginContext known = stream->Request.PluginContext;
  lock.unlock();
  const std::string& channel = stream->Request.Channel;
  const std::string& path = stream->Request.Path;
  const auto present = services.Contexts.GetPluginContext(ctx, *stream->Request.User, known.PluginID,
                                                          DataSourceOf(known), /*skipCache=*/false);
  lock.lock();
  // The stream may have been stopped during the look-up, and restarting it now would run it
  // outside the map.
  if (stream->IsOver) {
    return;
  }
  if (present.Is(datasources::DataSourceNotFoundError)) {
    logger.Debug("Datasource not found, stop stream", "channel", channel, "path", path);
    Stop(stream);
  } else if (!present) {
    // A failed look-up says nothing about the data source, so the stream goes on until the next
    // check. It also goes on when no context is found.
    logger.Error("Error getting datasource context", "channel", channel, "path", path, "error", present.Err());
  } else if (*present && (*present)->DataSourceInstanceSettings->Updated != known.DataSourceInstanceSettings->Updated) {
    logger.Debug("Datasource changed, re-establish stream", "channel", channel, "path", path);
    Restart(stream);
  }
}

}  // namespace lumeris::runstream

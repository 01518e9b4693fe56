/*
 * Starts and stops back ends under a lock per plug-in id, and asks once a second whether a
 * supervised process has exited. `Start` hands plug-ins that aren't core to `Supervise`, whose
 * task runs `KeepRunning` until the plug-in is decommissioned or the supervision is cancelled.
 * `Run` cancels the supervision, which also calls off starts, before it stops what is registered.
 */
#include "pkg/plugins/manager/process/manager.h"

#include "base/tasks/ticker.h"
#include "base/tasks/wait.h"

namespace lumeris::plugins::process {

bool Manager::Manages(const Plugin& plugin) {
  return plugin.Backend && plugin.Client() != nullptr && plugin.Client()->IsManaged();
}

Result<> Manager::Start(const Context& ctx, const std::shared_ptr<Plugin>& plugin) {
  if (!Manages(*plugin)) {
    return {};
  }
  {
    const auto lock = TRY(changes.Lock(ctx, plugin->ID));
    const Context& running = supervision.GetContext();
    const CancelScope starting = ctx.WithCancel();
    // Two things can call off a start: the caller's context and the end of the supervision in
    // `Run`. After `Run` the latter has already come, so a late start fails.
    const Subscription shutdown = running.OnDone([&] { starting.Cancel(); });
    TRY(plugin->Start(starting));
    if (!plugin->IsCorePlugin()) {
      Supervise(plugin);
    }
  }
  plugin->Logger().Debug("Successfully started backend plugin process");
  return {};
}

void Manager::Supervise(const std::shared_ptr<Plugin>& plugin) {
  // The task holds a share in the plug-in, which thus outlives its removal from the registry.
  supervision.Start([this, plugin](const Context& running) { return KeepRunning(running, *plugin); });
}

Result<> Manager::KeepRunning(const Context& ctx, Plugin& plugin) const {
  const log::Logger& pluginLogger = plugin.Logger();
  tasks::Ticker ticker(clock, 1s);
  while (ticker.Wait(ctx)) {
    // Asked before `Exited`, so that the process of a removed plug-in isn't started again.
    if (plugin.IsDecommissioned()) {
      pluginLogger.Debug("Plugin decommissioned");
      return {};
    }
    if (!plugin.Client()->Exited()) {
      continue;
    }
    const Result<bool> restarted = plugin.Client()->Restart(ctx);
    if (!restarted.Ok()) {
      // A failure doesn't end the loop: the next tick, a second later, looks again.
      pluginLogger.Error("Failed to restart plugin", "error", restarted.Err());
    } else if (*restarted) {
      pluginLogger.Debug("Plugin restarted");
    }
  }
  return {};
}

Result<> Manager::Stop(Plugin& plugin) {
  logger.Debug("Stopping plugin process", "pluginID", plugin.ID);
  // Comes first, since it calls off a start that is under way.
  if (plugin.Client() != nullptr) {
    TRY(plugin.Client()->Decommission());
  }
  // The caller can't cancel this. It waits for as long as a start or stop of the same id holds the
  // lock.
  const Context ctx;
  const auto lock = TRY(changes.Lock(ctx, plugin.ID));
  return plugin.Stop(ctx);
}

Result<> Manager::Run(const Context& ctx) {
  const Error end = tasks::WaitForEnd(ctx);

  // Or what is stopped here would be started again.
  supervision.Cancel();
  supervision.Wait().Ignore();
  // Has a context of its own, since `ctx` has ended and would call off the stopping.
  tasks::Group stopping({}, tasks::Group::OnFailure::KeepGoing);
  for (const registry::PluginRecord& plugin : pluginRegistry.Plugins()) {
    // Copies the pointer, as the list is gone when the loop ends, while the tasks may run until
    // `Wait`.
    stopping.Start([this, plugin](const Context& running) -> Result<> {
      const auto lock = TRY(changes.Lock(running, plugin->ID));
      plugin->Logger().Debug("Stopping plugin");
      if (const Result<> stopped = plugin->Stop(running); !stopped) {
        plugin->Logger().Error("Failed to stop plugin", "error", stopped.Err());
      }
      plugin->Logger().Debug("Plugin stopped");
      return {};
    });
  }
  stopping.Wait().Ignore();
  return end;
}

}  // namespace lumeris::plugins::process

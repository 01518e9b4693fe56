#include "pkg/plugins/backendplugin/grpcplugin/plugin_process.h"

#include "base/net/dial.h"

namespace lumeris::grpcplugin {
namespace {

constexpr Duration StartTimeout = 60s;
constexpr Duration StopTimeout = 2s;
constexpr size_t LongestHandshake = 4096;

}  // namespace

Result<std::unique_ptr<PluginProcess>> PluginProcess::Connect(const Context& ctx,
                                                              std::unique_ptr<os::ChildProcess> child,
                                                              const log::Logger& logger, grpc::ChannelOptions options) {
  std::unique_ptr<PluginProcess> process(new PluginProcess(std::move(child), logger));
  const CancelScope limited = ctx.WithTimeout(StartTimeout);
  Endpoint endpoint = TRY(process->AwaitHandshake(limited));
  TRY_OR(net::Dial(limited, endpoint.Network, endpoint.Address),
         errors::Format("failed to connect to plugin: %w", error));

  process->channel = std::make_shared<grpc::Channel>(endpoint.Network, std::move(endpoint.Address), std::move(options));
  process->reading.Start([process = process.get()](const Context& running) -> Result<> {
    while (const auto output = TRY(process->child->Read(running))) {
      if (output->IsError) {
        process->log.Feed(output->Text);
      }
    }
    return {};
  });
  return process;
}

PluginProcess::~PluginProcess() {
  if (!channel) {
    return;  // Nobody waits for a process that didn't get as far as listening.
  }
  channel->Close();
  if (!child->Stop(StopTimeout)) {
    logger.Warn("plugin failed to exit gracefully");
  }
  reading.Wait().Ignore();
}

Result<Endpoint> PluginProcess::AwaitHandshake(const Context& ctx) {
  std::string line;
  while (line.size() <= LongestHandshake) {
    const Result<std::optional<os::ChildProcess::Output>> output = child->Read(ctx);
    if (output.Is(ErrDeadlineExceeded)) {
      return errors::New("timeout while waiting for plugin to start");
    }
    TRY(output.Status());
    if (!*output) {
      return errors::New("plugin exited before we could connect");
    }
    if ((*output)->IsError) {
      log.Feed((*output)->Text);
      continue;
    }
    line += (*output)->Text;
    if (const size_t end = line.find('\n'); end != std::string::npos) {
      return ParseHandshake(std::string_view(line).substr(0, end));
    }
  }
  return ParseHandshake(line);
}

}  // namespace lumeris::grpcplugin

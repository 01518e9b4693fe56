#include "launch-service/restapi/settings.h"

#include "base/http/transport.h"
#include "suite/linelog/line_writer.h"

namespace lumeris::restapi {

Result<Settings> ConfigureSettings(const linelog::LineWriter& log) {
  const auto report = [&log](linelog::Level level, std::string_view text) { log.Write(level, text); };
  transport::Transports transports = TRY(transport::InitTransport(report));
  http::Client client{
      .Transport = http::NewTransport({.TLS = transports.TLS}), .Timeout = 20s, .FollowRedirects = false};
  env::InventoryAccess inventory = TRY(env::LoadEnvironmentVariables());
  return Settings{
      .Transports = std::move(transports), .Inventory = std::move(inventory), .LauncherClient = std::move(client)};
}

}  // namespace lumeris::restapi

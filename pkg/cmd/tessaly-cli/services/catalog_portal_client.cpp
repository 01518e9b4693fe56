#include "pkg/cmd/tessaly-cli/services/catalog_portal_client.h"

#include "base/http/transport.h"
#include "base/json/json.h"
#include "base/os/console.h"
#include "base/os/executable.h"
#include "base/tasks/clock.h"
#include "base/text/strings.h"

namespace lumeris::cli::services {
namespace {

constexpr Duration MetadataTimeout = 10s;
constexpr Duration NoTimeout{};
constexpr size_t MaxMetadataSize = size_t{64} << 20;

template <class Answer>
Result<Answer> Decode(std::string_view body) {
  Result<Answer> answer = json::Unmarshal<Answer>(body);
  if (!answer) {
    os::Print("Failed to unmarshal plugin repo response error:%s", answer.Err());
  }
  return answer;
}

Error NotSent(const Error& error) {
  return errors::Format("Failed to send request: %w", error);
}

}  // namespace

DESCRIBE(PluginRepo, FIELD(Plugins, .json = "plugins"));

std::string BadRequestError::Text() const {
  return Message.empty() ? Status : text::Concat(Status, ": ", Message);
}

CatalogPortalClient::CatalogPortalClient(ClientOptions options)
    : options(std::move(options)),
      transport(http::NewTransport({.TLS = {.InsecureSkipVerify = this->options.Insecure}})) {}

Result<std::unique_ptr<io::Reader>> CatalogPortalClient::SendRequest(const Context& ctx, Duration timeout,
                                                                     const url::URL& address) const {
  http::Request request = TRY(http::NewRequest(ctx, "GET", address.String()));
  request.Header = {{"zephrin-version", options.Version},
                    {"zephrin-os", "linux"},
                    {"zephrin-arch", std::string(os::Architecture)},
                    {"User-Agent", "zephrin " + options.Version}};
  const http::Client client{.Transport = transport, .Timeout = timeout};
  http::Response response = TRY(client.Do(std::move(request)));
  if (response.StatusCode == 404) {
    return ErrNotFound;
  }
  if (response.StatusCode / 100 == 4) {
    return errors::Of(BadRequestError{plugins::repo::MessageOf(response), response.Status});
  }
  if (response.StatusCode / 100 != 2) {
    return errors::Format("API returned invalid status: %s", response.Status);
  }
  return std::move(response.Body);
}

Result<std::string> CatalogPortalClient::SendRequestGetBytes(std::string_view repoURL, std::string_view path) const {
  const url::URL address = TRY(TRY(url::Parse(repoURL)).JoinPath(path));
  const std::unique_ptr<io::Reader> body = TRY(SendRequest({}, MetadataTimeout, address));
  return io::ReadAll(*body, MaxMetadataSize);
}

Result<plugins::repo::Plugin> CatalogPortalClient::GetPlugin(std::string_view pluginID,
                                                             std::string_view repoURL) const {
  if (options.Debug) {
    os::Print("getting plugin metadata from: %v pluginId: %v \n", repoURL, pluginID);
  }
  const std::string body =
      TRY_OR(SendRequestGetBytes(repoURL, "repo/" + url::PathEscape(pluginID)),
             error.Is(ErrNotFound)
                 ? errors::Format("Failed to find requested plugin, check if the plugin_id (%s) is correct: %w",
                                  pluginID, error)
                 : NotSent(error));
  return Decode<plugins::repo::Plugin>(body);
}

Result<PluginRepo> CatalogPortalClient::ListAllPlugins(std::string_view repoURL) const {
  const Result<std::string> body = SendRequestGetBytes(repoURL, "repo");
  if (!body) {
    os::Print("Failed to send requesterror%s", body.Err());
    return NotSent(body.Err());
  }
  return Decode<PluginRepo>(*body);
}

Result<> CatalogPortalClient::DownloadFile(os::File& target, const std::string& url, std::string_view checksum) const {
  const auto request = [&](const Context& ctx) -> Result<std::unique_ptr<io::Reader>> {
    const url::URL address = TRY(url::Parse(url));
    return TRY_OR(SendRequest(ctx, NoTimeout, address), NotSent(error));
  };
  const auto reportDelay = [](std::string_view message) { os::Print("%s", message); };
  return plugins::repo::ReceiveArchive({}, url, request, checksum, target, tasks::Clock::System(), reportDelay);
}

}  // namespace lumeris::cli::services

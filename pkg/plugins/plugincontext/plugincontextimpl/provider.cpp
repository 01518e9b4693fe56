/*
 * Builds the context that a back end receives with a call: the caller, the settings of the plug-in
 * in the caller's organisation and, on request, those of a data source. Get looks up the plug-in
 * and takes its settings from AppSettings, which goes through a short-lived cache.
 * GetWithDataSource builds on Get and adds the data source. An absent plug-in gives an empty
 * optional, whereas a failure to read, decrypt or convert gives an error.
 */
#include "pkg/plugins/plugincontext/plugincontextimpl/provider.h"

#include "base/localcache/cache.h"
#include "pkg/plugins/adapters/adapters.h"
#include "pkg/plugins/store.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/pluginsettings/pluginsettings.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::plugincontext {
namespace {

constexpr Duration SettingsLifetime = 5s;

using CachedSettings = std::shared_ptr<const pluginsettings::DTO>;

}  // namespace

Result<backend::AppInstanceSettings> ProviderImpl::AppSettings(const Context& ctx, const std::string& pluginID,
                                                               int64_t orgID) {
  // An entry serves only the organisation that it was read for. Requests of other organisations replace it.
  const std::string key = "plugin-setting-" + pluginID;
  // A missing entry becomes null, so the next condition covers both an absent entry and one of
  // another organisation.
  CachedSettings settings = services.Cache.Get<CachedSettings>(key).value_or(nullptr);
  if (!settings || settings->OrgID != orgID) {
    Result<pluginsettings::DTO> stored = services.PluginSettings.GetPluginSettingByPluginID(ctx, orgID, pluginID);
    if (!stored) {
      // Having no stored settings is normal and gives empty ones. This result isn't cached, so the
      // next call asks the service again, and an entry of another organisation stays in place.
      if (stored.Err().Is(pluginsettings::PluginSettingNotFoundError)) {
        return backend::AppInstanceSettings();
      }
      return errors::Format("%v: %w", "Failed to get plugin settings", stored.Err());
    }
    // The shared pointer keeps these settings alive for this call even if another request replaces
    // the entry.
    settings = std::make_shared<const pluginsettings::DTO>(std::move(*stored));
    services.Cache.Set(key, settings, SettingsLifetime);
  }

  std::string json;
  // Absent JSON data leaves the text "", while an empty object is encoded as "{}".
  if (!settings->JSONData.IsZero()) {
    json = TRY_OR(settings->JSONData.Encode(), errors::Format("%v: %w", "Failed to unmarshal plugin json data", error));
  }
  // Only the stored form is cached. The secrets are decrypted anew for each call, so a decryption
  // failure shows even while the entry is fresh.
  std::map<std::string, std::string> decrypted =
      TRY_OR(services.PluginSettings.DecryptedValues(*settings),
             errors::Format("%v: %w", "Failed to decrypt plugin settings", error));
  return backend::AppInstanceSettings{
      .JSONData = std::move(json), .DecryptedSecureJSONData = std::move(decrypted), .Updated = settings->Updated};
}

Result<std::optional<backend::PluginContext>> ProviderImpl::Get(const Context& ctx, std::string_view pluginID,
                                                                const user::SignedInUser& user) {
  const plugins::PluginPtr plugin = services.Plugins.Plugin(ctx, pluginID);
  if (!plugin) {
    return std::nullopt;
  }
  backend::AppInstanceSettings settings = TRY(AppSettings(ctx, plugin->ID, user.OrgID));
  return backend::PluginContext{
      .OrgID = user.OrgID,
      .PluginID = plugin->ID,
      .User = backend::User{.Login = user.Login, .Name = user.Name, .Email = user.Email, .Role = user.OrgRole.String()},
      .AppInstanceSettings = std::move(settings)};
}

Result<std::optional<backend::PluginContext>> ProviderImpl::GetWithDataSource(
    const Context& ctx, std::string_view pluginID, const user::SignedInUser& user,
    const datasources::DataSource& dataSource) {
  std::optional<backend::PluginContext> context = TRY(Get(ctx, pluginID, user));
  // For an absent plug-in the secrets of the data source aren't even decrypted.
  if (context) {
    // The lambda gathers two steps that can fail, decryption and conversion, so that both errors
    // get the same prefix below.
    const auto convert = [&]() -> Result<backend::DataSourceInstanceSettings> {
      return adapters::ModelToInstanceSettings(dataSource, TRY(services.DataSources.DecryptedValues(ctx, dataSource)));
    };
    context->DataSourceInstanceSettings =
        TRY_OR(convert(), errors::Format("%v: %w", "Failed to convert datasource", error));
  }
  return context;
}

}  // namespace lumeris::plugincontext

#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "suite/linelog/line_writer.h"
#include "suite/restclient/client.h"

namespace lumeris::inventory {

/// The payload of every failure: what the caller is told.
struct InventoryError {
  int Code = 0;  ///< The status of the answer.
  std::string Message;

  const std::string& Text() const { return Message; }
};

/// An application that is registered at the sign-on server. Fields without a comment are only checked.
struct ApplicationService {
  std::string Id;
  std::string Type;  ///< Its kind, such as "Ardentix".
  std::string DisplayType;
  std::string AbbreviatedDisplayType;
  std::string Name;
  std::string Description;
  std::string Scheme;
  std::string Hostname;
  int32_t Port = 0;
  std::string BaseUri;         ///< Of the application itself.
  std::string LoginScreenUri;  ///< Where people sign in to it.
  std::string AuthorizationManagementScreenUri;
  std::string ClientConfigurationUri;
  std::string ApplicationConfigurationUri;
  bool OidcEnabled = false;
  std::vector<std::string> OidcRedirectUris;
  int32_t InternalVersion = 0;
  std::map<std::string, std::string> Attributes;  ///< What the application says of itself.
};
RECORD(ApplicationService);

struct Datacenter {
  std::string Id;
  std::string Name;
  std::string Description;
  std::map<std::string, std::string> Attributes;  ///< "latitude" and "longitude", among others.
};
RECORD(Datacenter);

/// Reads the registry of the sign-on server with the access token of the context (`restclient::ContextAccessToken`).
/// Safe to use from many tasks at once.
class Registry {
 public:
  /// `url` is the sign-on server's, with one "/" at the end. `log` must outlive the registry.
  Registry(std::string_view url, http::Client client, const linelog::LineWriter& log);

  Result<std::vector<ApplicationService>> ListApplicationServices(const Context& ctx) const;
  Result<ApplicationService> GetApplicationService(const Context& ctx, std::string_view id) const;
  Result<std::vector<Datacenter>> ListDatacenters(const Context& ctx) const;
  Result<Datacenter> GetDatacenter(const Context& ctx, std::string_view id) const;
  Result<std::vector<ApplicationService>> ListApplicationServicesAssociatedToDatacenter(const Context& ctx,
                                                                                        std::string_view id) const;

 private:
  template <class T>
  Result<T> Read(const Context& ctx, std::string_view path, std::vector<text::Arg> id = {}) const;
  Error ResolveError(const Error& error) const;

  const restclient::APIClient client;
  const linelog::LineWriter& log;
};

}  // namespace lumeris::inventory

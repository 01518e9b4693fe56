#include "inventory/inventory/queries.h"

#include <unordered_map>

#include "base/text/numbers.h"

namespace lumeris::inventory {
namespace {

using inventoryapi::Ardentix;
using inventoryapi::DataCenter;
using inventoryapi::ElementManager;

/// The data centre of each application, by the application's id.
using Locations = std::unordered_map<std::string, const Datacenter*>;

Result<double> Coordinate(const Datacenter& datacenter, const std::string& name) {
  const auto found = datacenter.Attributes.find(name);
  return found != datacenter.Attributes.end() ? TRY_OR(text::ParseFloat(found->second), MarshalFailure()) : 0;
}

Result<DataCenter> Translate(const Datacenter& datacenter) {
  DataCenter translated{.Id = datacenter.Id, .DisplayName = datacenter.Name};
  translated.Latitude = TRY(Coordinate(datacenter, "latitude"));
  translated.Longitude = TRY(Coordinate(datacenter, "longitude"));
  return translated;
}

Result<Locations> Locate(const Context& ctx, const Registry& registry, const std::vector<Datacenter>& datacenters) {
  Locations locations;
  for (const Datacenter& datacenter : datacenters) {
    for (ApplicationService& service :
         TRY(registry.ListApplicationServicesAssociatedToDatacenter(ctx, datacenter.Id))) {
      locations.insert_or_assign(std::move(service.Id), &datacenter);
    }
  }
  return locations;
}

Result<Ardentix> Translate(const ApplicationService& service, const Locations& locations) {
  Ardentix translated{.Id = service.Id, .DisplayName = service.Name, .Url = service.BaseUri};
  if (const auto found = locations.find(service.Id); found != locations.end()) {
    translated.Datacenter = TRY(Translate(*found->second));
  }
  return translated;
}

}  // namespace

Error MarshalFailure() {
  return errors::Of(InventoryError{http::StatusInternalServerError, "Marshal json was failed."});
}

Result<std::optional<std::vector<ElementManager>>> GetElementManagers(const Context& ctx, const Registry& registry) {
  std::vector<ElementManager> managers;
  for (ApplicationService& service : TRY(registry.ListApplicationServices(ctx))) {
    if (service.Type == "BRANDEL" || service.Type == "TELLMAR") {
      managers.push_back({.Id = std::move(service.Id),
                          .Name = std::move(service.Name),
                          .Attributes = std::move(service.Attributes),
                          .LoginScreenUri = std::move(service.LoginScreenUri)});
    }
  }
  return managers.empty() ? std::nullopt : std::optional(std::move(managers));
}

Result<std::vector<Ardentix>> GetLumerisArdentixs(const Context& ctx, const Registry& registry) {
  std::vector<ApplicationService> services = TRY(registry.ListApplicationServices(ctx));
  std::erase_if(services, [](const ApplicationService& service) {
    return service.Type != "Ardentix" && service.Type != "LUMERIS_DATA_CENTER_PROXY";
  });
  const std::vector<Datacenter> datacenters = TRY(registry.ListDatacenters(ctx));
  const Locations locations = TRY(Locate(ctx, registry, datacenters));
  std::vector<Ardentix> ardentixs;
  for (const ApplicationService& service : services) {
    ardentixs.push_back(TRY(Translate(service, locations)));
  }
  return ardentixs;
}

Result<Ardentix> GetLumerisArdentix(const Context& ctx, const Registry& registry, std::string_view id) {
  const ApplicationService service = TRY(registry.GetApplicationService(ctx, id));
  const std::vector<Datacenter> datacenters = TRY(registry.ListDatacenters(ctx));
  const Locations locations = TRY(Locate(ctx, registry, datacenters));
  return Translate(service, locations);
}

Result<std::vector<DataCenter>> GetLumerisDacenters(const Context& ctx, const Registry& registry) {
  std::vector<DataCenter> all;
  for (const Datacenter& datacenter : TRY(registry.ListDatacenters(ctx))) {
    all.push_back(TRY(Translate(datacenter)));
  }
  return all;
}

Result<DataCenter> GetLumerisDacenter(const Context& ctx, const Registry& registry, std::string_view id) {
  const Datacenter datacenter = TRY(registry.GetDatacenter(ctx, id));
  return Translate(datacenter);
}

}  // namespace lumeris::inventory

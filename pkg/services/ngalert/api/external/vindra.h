#pragma once

#include "pkg/infra/log/log.h"
#include "pkg/services/ngalert/api/external/proxy.h"

// clang-format off
namespace lumeris {
namespace datasources { class CacheService; struct DataSource; using DataSourcePtr = std::shared_ptr<const DataSource>; }
namespace routing { class RouteRegister; }
}  // namespace lumeris
namespace lumeris::ngalert::metrics { struct API; }
// clang-format on

/// The areas for rulers and alert managers outside the console. Their routes are those of our own, with the uid of a
/// data source in place of "zephrin".
namespace lumeris::ngalert::api {

/// The external ruler that the route names.
response::OrAnswer<datasources::DataSourcePtr> RulerOf(const lumeris::models::ReqContext& c,
                                                       datasources::CacheService& cache);

struct VindraServices {
  accesscontrol::AccessControl& AccessControl;
  datasources::CacheService& DataSourceCache;
  datasourceproxy::DataSourceProxyService& DataProxy;
  metrics::API& Metrics;
};

/// External alert managers.
class VindraAM {
 public:
  using Services = VindraServices;

  explicit VindraAM(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response GetSilence(lumeris::models::ReqContext& c) const;
  response::Response CreateSilence(lumeris::models::ReqContext& c) const;
  response::Response DeleteSilence(lumeris::models::ReqContext& c) const;
  response::Response PostAlerts(lumeris::models::ReqContext& c) const;
  response::Response PostAlertingConfig(lumeris::models::ReqContext& c) const;

  /// Sends a request to an endpoint of the alert manager. The path of `outgoing` leads on below that.
  response::Response WithAMReq(const lumeris::models::ReqContext& c, std::string_view endpoint,
                               AlertingProxy::Outgoing outgoing, Extractor extract) const;

  const Services services;
  const AlertingProxy proxy{services.AccessControl, services.DataProxy};
};

/// The states of the rules and alerts of external rulers.
class VindraProm {
 public:
  using Services = VindraServices;

  explicit VindraProm(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response GetStatuses(const lumeris::models::ReqContext& c, std::string_view path, Extractor extract) const;

  const Services services;
  const AlertingProxy proxy{services.AccessControl, services.DataProxy};
};

/// The rule groups of external rulers.
class VindraRuler {
 public:
  using Services = VindraServices;

  explicit VindraRuler(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response PostRuleGroup(lumeris::models::ReqContext& c) const;
  response::Response WithRulerReq(const lumeris::models::ReqContext& c, std::string_view method,
                                  Extractor extract) const;

  /// The ruler's path to the rules, the namespace or the group that the route names.
  response::OrAnswer<std::string> PathOf(const lumeris::models::ReqContext& c,
                                         const datasources::DataSource& ruler) const;
  std::string_view PrefixOf(const lumeris::models::ReqContext& c, const datasources::DataSource& ruler) const;

  const Services services;
  const AlertingProxy proxy{services.AccessControl, services.DataProxy};
  const log::Logger logger = log::New("ngalert.api");
};

}  // namespace lumeris::ngalert::api

/*
 * Declares how the login service is built: a caller fills Dependencies, and ProvideService returns
 * the service behind its interface.
 */
#pragma once

#include <memory>

#include "pkg/services/login/login.h"

// clang-format off
namespace lumeris {
namespace org { class Service; }
namespace quota { class Service; }
namespace setting { struct Cfg; }
namespace sqlstore { class Store; }
namespace user { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::loginservice {

class AuthInfoService;

// Holds references only, so what they refer to must outlive the service built from them.
struct Dependencies {
  const setting::Cfg& Cfg;
  sqlstore::Store& SQLStore;
  user::Service& Users;
  quota::Service& Quotas;
  AuthInfoService& AuthInfo;
  org::Service& Orgs;
};

std::unique_ptr<Service> ProvideService(const Dependencies& dependencies);

}  // namespace lumeris::loginservice

/*
 * Declares the HTTP side of the permissions on one kind of resource: RegisterEndpoints ties the
 * private handlers to routes, and the handlers work through the PermissionsService given to the
 * constructor.
 */
#pragma once

#include "pkg/api/response/response.h"
#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/accesscontrol/resourcepermissions/options.h"

namespace lumeris::routing {
class RouteRegister;
}

namespace lumeris::resourcepermissions {

/// The routes of one kind of resource. With access control disabled they all answer 404.
class API {
 public:
  // Stores references only, so the three arguments must outlive this object. It calls nothing on
  // the service, which may therefore still be under construction.
  API(const setting::Cfg& cfg, const Options& options, accesscontrol::PermissionsService& service)
      : cfg(cfg), options(options), service(service) {}

  // Binds the routes to this object, so it must stay at the same address while they are in use.
  void RegisterEndpoints(routing::RouteRegister& routes, accesscontrol::AccessControl& accessControl) const;

 private:
  response::Response GetDescription(models::ReqContext& c) const;
  response::Response GetPermissions(models::ReqContext& c) const;
  response::Response SetPermissions(models::ReqContext& c) const;
  response::Response SetUserPermission(models::ReqContext& c) const;
  response::Response SetTeamPermission(models::ReqContext& c) const;
  response::Response SetBuiltInRolePermission(models::ReqContext& c) const;

  const setting::Cfg& cfg;
  const Options& options;
  accesscontrol::PermissionsService& service;
};

}  // namespace lumeris::resourcepermissions

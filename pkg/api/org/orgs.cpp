/*
 * Serves the routes that show, search, create, rename, readdress and delete organisations. The
 * `/org` routes act on the caller's current organisation and the `/orgs/:orgId` ones on that of
 * the path, while creating, searching and finding by name are judged globally. Handlers read the
 * body and the IDs, then pass them to small shared functions that call the organisation service
 * and turn its errors into answers.
 */
#include "pkg/api/org/orgs.h"

#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/middleware/guards.h"
#include "pkg/models/errors.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/org/org.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

// The name is marked as required, so a body without one fails at binding and never reaches Rename.
struct UpdateOrgForm {
  std::string Name;
};
DESCRIBE(UpdateOrgForm, FIELD(Name, .json = "name", .binding = "Required"));

// No field is required here. A body with just a city leaves the other five empty, and
// ChangeAddress passes on all six, so clients should send the whole address.
struct UpdateOrgAddressForm {
  std::string Address1;
  std::string Address2;
  std::string City;
  std::string ZipCode;
  std::string State;
  std::string Country;
};
// Unlike in answers, the post code has no capital letter.
DESCRIBE(UpdateOrgAddressForm, FIELD(Address1, .json = "address1"), FIELD(Address2, .json = "address2"),
         FIELD(City, .json = "city"), FIELD(ZipCode, .json = "zipcode"), FIELD(State, .json = "state"),
         FIELD(Country, .json = "country"));

// The address is nested in the answer, while models::Org keeps its parts side by side; DetailsOf
// regroups them.
struct OrgDetailsDTO {
  int64_t Id = 0;
  std::string Name;
  models::Address Address;
};
DESCRIBE(OrgDetailsDTO, FIELD(Id, .json = "id"), FIELD(Name, .json = "name"), FIELD(Address, .json = "address"));

// Takes the result of the lookup unopened, so that finding by context, ID or name shares the same
// 404 and the same answer.
response::Response DetailsOf(const Result<models::Org>& found) {
  const models::Org& org =
      TRY_OR(found, response::For(error, "Failed to get organization",
                                  {{models::ErrOrganizationNotFound, 404, "Organization not found"}}));
  return response::JSON(http::StatusOK, OrgDetailsDTO{.Id = org.Id,
                                                      .Name = org.Name,
                                                      .Address = {.Address1 = org.Address1,
                                                                  .Address2 = org.Address2,
                                                                  .City = org.City,
                                                                  .ZipCode = org.ZipCode,
                                                                  .State = org.State,
                                                                  .Country = org.Country}});
}

response::Response Rename(const models::ReqContext& c, org::Service& orgs, int64_t orgID, const UpdateOrgForm& form) {
  // A taken name is a 400 here, while CreateOrg answers 409 for the same error; clients may tell
  // the two apart by status.
  TRY_OR(orgs.UpdateOrg(c.Ctx(), {.Name = form.Name, .OrgId = orgID}),
         response::For(error, "Failed to update organization",
                       {{models::ErrOrganizationNameTaken, 400, "Organization name taken"}}));
  return response::Success("Organization updated");
}

response::Response ChangeAddress(const models::ReqContext& c, org::Service& orgs, int64_t orgID,
                                 const UpdateOrgAddressForm& form) {
  const models::Address address{.Address1 = form.Address1,
                                .Address2 = form.Address2,
                                .City = form.City,
                                .ZipCode = form.ZipCode,
                                .State = form.State,
                                .Country = form.Country};
  // There is no entry for particular errors, so each failure gets the general message.
  TRY_OR(orgs.UpdateAddress(c.Ctx(), {.OrgId = orgID, .Address = address}),
         response::For(error, "Failed to update org address"));
  return response::Success("Address updated");
}

}  // namespace

void OrgsAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using middleware::RequireOrgAdmin;
  using middleware::RequireServerAdmin;
  using middleware::RequireSignedIn;
  using routing::RouteRegister;
  using routing::Wrap;
  const accesscontrol::Middleware authorize(services.AccessControl);
  const accesscontrol::AuthorizeInOrgMiddleware authorizeInOrg(services.AccessControl, services.AccessService,
                                                               services.Users);
  // Used where no single organisation is concerned, so the permission is asked in the global one.
  // The fallback is a parameter because creating needs less than searching.
  const auto mayGlobally = [&](web::Handler fallback, std::string_view action) {
    return authorizeInOrg(std::move(fallback), accesscontrol::UseGlobalOrg, action);
  };
  // Asks for the permission in the organisation of the path. As a fallback these routes need a
  // server administrator, since the caller's own role says nothing about another organisation.
  const auto mayThere = [&](std::string_view action) {
    return authorizeInOrg(RequireServerAdmin, accesscontrol::UseOrgFromContextParams, action);
  };

  const auto addRoutes = [&](RouteRegister& api) {
    // Reading one's own organisation falls back to being signed in, while the two changes below
    // fall back to its administrator.
    api.Get("/org/", authorize(RequireSignedIn, accesscontrol::ActionOrgsRead), Wrap(this, &OrgsAPI::GetCurrentOrg));
    api.Put("/org/", authorize(RequireOrgAdmin, accesscontrol::ActionOrgsWrite),
            Wrap(this, &OrgsAPI::UpdateCurrentOrg));
    api.Put("/org/address", authorize(RequireOrgAdmin, accesscontrol::ActionOrgsWrite),
            Wrap(this, &OrgsAPI::UpdateCurrentOrgAddress));

    // The fallback asks for no more than signing in because CreateOrg makes the finer decision
    // itself. Tightening it here would shut out the users whom AllowUserOrgCreate admits.
    api.Post("/orgs", mayGlobally(RequireSignedIn, accesscontrol::ActionOrgsCreate),
             middleware::Quota(services.Quotas)("org"), Wrap(this, &OrgsAPI::CreateOrg));
    api.Get("/orgs", mayGlobally(RequireServerAdmin, accesscontrol::ActionOrgsRead), Wrap(this, &OrgsAPI::SearchOrgs));
    // The ID is unknown until the name has been looked up, so the permission can't be asked for
    // one organisation.
    api.Get("/orgs/name/:name/", mayGlobally(RequireServerAdmin, accesscontrol::ActionOrgsRead),
            Wrap(this, &OrgsAPI::GetOrgByName));
    api.Get("/orgs/:orgId/", mayThere(accesscontrol::ActionOrgsRead), Wrap(this, &OrgsAPI::GetOrgByID));
    api.Put("/orgs/:orgId/", mayThere(accesscontrol::ActionOrgsWrite), Wrap(this, &OrgsAPI::UpdateOrg));
    api.Put("/orgs/:orgId/address", mayThere(accesscontrol::ActionOrgsWrite), Wrap(this, &OrgsAPI::UpdateOrgAddress));
    api.Delete("/orgs/:orgId/", mayThere(accesscontrol::ActionOrgsDelete), Wrap(this, &OrgsAPI::DeleteOrgByID));
  };
  // Signing in is required for the whole group, ahead of the guards of each route.
  routes.Group("/api", addRoutes, RequireSignedIn);
}

response::Response OrgsAPI::GetCurrentOrg(models::ReqContext& c) const {
  // The ID comes from the request context and not from the client, so there is no parameter to
  // parse or reject.
  return DetailsOf(services.Orgs.GetByID(c.Ctx(), {.Id = c.OrgID}));
}

response::Response OrgsAPI::GetOrgByID(models::ReqContext& c) const {
  const int64_t id = TRY(request::IDParam(c, ":orgId"));
  return DetailsOf(services.Orgs.GetByID(c.Ctx(), {.Id = id}));
}

response::Response OrgsAPI::GetOrgByName(models::ReqContext& c) const {
  return DetailsOf(services.Orgs.GetByNameHandler(c.Ctx(), {.Name = request::Param(c, ":name")}));
}

response::Response OrgsAPI::SearchOrgs(models::ReqContext& c) const {
  // The size goes through RequestedPage, but the page number is passed on as the request gave it.
  // A page of 0 stays 0 here, while the search for members turns it into 1.
  const models::SearchOrgsQuery query{.Query = c.Query("query"),
                                      .Name = c.Query("name"),
                                      .Limit = request::RequestedPage(c).Size,
                                      .Page = c.QueryInt("page")};
  return response::JSON(http::StatusOK,
                        TRY_OR(services.Orgs.Search(c.Ctx(), query), response::For(error, "Failed to search orgs")));
}

response::Response OrgsAPI::CreateOrg(models::ReqContext& c) const {
  auto command = TRY(request::Bound<models::CreateOrgCommand>(c));
  // With access control on, the route's guard has already decided, so the first term is true. With
  // it off, an ordinary user needs the setting: if AllowUserOrgCreate is false and he is no server
  // administrator, all three terms are false and he gets a 403.
  const bool mayCreate = !services.AccessControl.IsDisabled() || services.Cfg.AllowUserOrgCreate || c.IsZephrinAdmin;
  // An organisation needs an Admin, whom an anonymous visitor or an API key can't be.
  if (!mayCreate || c.UserID <= 0) {
    return response::Error(http::StatusForbidden, "Access denied");
  }
  // Set after binding, so the new organisation's first member is the caller, whatever the body
  // left in the field.
  command.UserId = c.UserID;
  const models::Org org = TRY_OR(services.Orgs.CreateWithMember(c.Ctx(), command),
                                 response::For(error, "Failed to create organization",
                                               {{models::ErrOrganizationNameTaken, 409, "Organization name taken"}}));
  // Comes after the error check, so refused and failed attempts are not counted.
  services.Metrics.ApiOrgCreate.Inc();
  return response::JSON(http::StatusOK, json::Value::Object({{"orgId", org.Id}, {"message", "Organization created"}}));
}

response::Response OrgsAPI::UpdateCurrentOrg(models::ReqContext& c) const {
  // The form is bound before Rename is entered, so a bad body ends the request without a call to
  // the service.
  return Rename(c, services.Orgs, c.OrgID, TRY(request::Bound<UpdateOrgForm>(c)));
}

response::Response OrgsAPI::UpdateOrg(models::ReqContext& c) const {
  const auto form = TRY(request::Bound<UpdateOrgForm>(c));
  // The ID is read after the form, so a request with both wrong is answered for its body.
  return Rename(c, services.Orgs, TRY(request::IDParam(c, ":orgId")), form);
}

response::Response OrgsAPI::UpdateCurrentOrgAddress(models::ReqContext& c) const {
  // Shares ChangeAddress with the route by ID; the two differ only in where the organisation comes
  // from.
  return ChangeAddress(c, services.Orgs, c.OrgID, TRY(request::Bound<UpdateOrgAddressForm>(c)));
}

response::Response OrgsAPI::UpdateOrgAddress(models::ReqContext& c) const {
  const auto form = TRY(request::Bound<UpdateOrgAddressForm>(c));
  // Uses the same path parameter for which the guard asked the write permission, so the check and
  // the change concern one organisation.
  return ChangeAddress(c, services.Orgs, TRY(request::IDParam(c, ":orgId")), form);
}

response::Response OrgsAPI::DeleteOrgByID(models::ReqContext& c) const {
  const int64_t id = TRY(request::IDParam(c, ":orgId"));
  // Keeps the caller from deleting the organisation in which he is working: with 1 as the current
  // one, deleting `/orgs/1` gives a 400. This holds for server administrators too, who have to
  // switch to another first.
  if (id == c.OrgID) {
    return response::Error(http::StatusBadRequest, "Can not delete org for current user");
  }
  // An ID that matches no organisation comes back from the service as an error, so a repeated
  // delete answers 404 and not success.
  TRY_OR(services.Orgs.Delete(c.Ctx(), {.Id = id}),
         response::For(error, "Failed to delete organization",
                       {{models::ErrOrganizationNotFound, 404, "Failed to delete organization. ID not found"}}));
  return response::Success("Organization deleted");
}

}  // namespace lumeris::api

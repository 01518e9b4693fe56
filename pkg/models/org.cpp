/*
 * Describes the records of organisations, memberships and addresses. The table rows have no JSON
 * names; the types meant for requests and answers do.
 */
#include "pkg/models/org.h"

namespace lumeris::models {

DESCRIBE(Org, FIELD(Id), FIELD(Version), FIELD(Name), FIELD(Address1), FIELD(Address2), FIELD(City), FIELD(ZipCode),
         FIELD(State), FIELD(Country), FIELD(Created), FIELD(Updated));

DESCRIBE(OrgUser, FIELD(Id), FIELD(OrgId), FIELD(UserId), FIELD(Role), FIELD(Created), FIELD(Updated));

DESCRIBE(OrgDTO, FIELD(Id, .json = "id"), FIELD(Name, .json = "name"));

DESCRIBE(UserOrgDTO, FIELD(OrgId, .json = "orgId"), FIELD(Name, .json = "name"), FIELD(Role, .json = "role"));

DESCRIBE(Address, FIELD(Address1, .json = "address1"), FIELD(Address2, .json = "address2"), FIELD(City, .json = "city"),
         FIELD(ZipCode, .json = "zipCode"), FIELD(State, .json = "state"), FIELD(Country, .json = "country"));

// The name must come with the request. UserId is kept out of JSON, so code has to set the first
// administrator itself.
DESCRIBE(CreateOrgCommand, FIELD(Name, .json = "name", .binding = "Required"), FIELD(UserId, .json = "-"));

}  // namespace lumeris::models

#include "pkg/models/org.h"

namespace lumeris::models {

DESCRIBE(Org, FIELD(Id), FIELD(Version), FIELD(Name), FIELD(Address1), FIELD(Address2), FIELD(City), FIELD(ZipCode),
         FIELD(State), FIELD(Country), FIELD(Created), FIELD(Updated));

DESCRIBE(OrgUser, FIELD(Id), FIELD(OrgId), FIELD(UserId), FIELD(Role), FIELD(Created), FIELD(Updated));

}  // namespace lumeris::models

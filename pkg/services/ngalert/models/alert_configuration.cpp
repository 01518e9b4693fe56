/*
 * Maps the fields of `AlertConfiguration` to columns, with `ID` as an auto-incremented primary key
 * and `CreatedAt` marked as the creation time.
 */
#include "pkg/services/ngalert/models/alert_configuration.h"

namespace lumeris::ngalert::models {

DESCRIBE(AlertConfiguration, FIELD(ID, .orm = "pk autoincr 'id'"), FIELD(AlertmanagerConfiguration),
         FIELD(ConfigurationHash), FIELD(ConfigurationVersion), FIELD(CreatedAt, .orm = "created"), FIELD(Default),
         FIELD(OrgID, .orm = "'org_id'"));

}  // namespace lumeris::ngalert::models

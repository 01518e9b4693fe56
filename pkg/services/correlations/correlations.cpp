/*
 * Ties the fields of the correlation records to their JSON names, table columns and binding rules.
 */
#include "pkg/services/correlations/correlations.h"

namespace lumeris::correlations {

// uid and source_uid form the key together, so a statement meant for one row must name both.
DESCRIBE(Correlation, FIELD(UID, .json = "uid", .orm = "pk 'uid'"),
         FIELD(SourceUID, .json = "sourceUID", .orm = "pk 'source_uid'"),
         FIELD(TargetUID, .json = "targetUID", .orm = "target_uid"), FIELD(Label, .json = "label"),
         FIELD(Description, .json = "description"));

// Whoever decodes this from JSON must set the "-" fields afterwards.
DESCRIBE(CreateCorrelationCommand, FIELD(TargetUID, .json = "targetUID", .binding = "Required"),
         FIELD(Label, .json = "label"), FIELD(Description, .json = "description"), FIELD(SourceUID, .json = "-"),
         FIELD(OrgId, .json = "-"), FIELD(SkipReadOnlyCheck, .json = "-"));

DESCRIBE(UpdateCorrelationCommand, FIELD(Label, .json = "label"), FIELD(Description, .json = "description"),
         FIELD(UID, .json = "-"), FIELD(SourceUID, .json = "-"), FIELD(OrgId, .json = "-"));

}  // namespace lumeris::correlations

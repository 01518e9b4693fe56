/*
 * Ties each member of the dashboard records to its JSON key, so that the generic readers and
 * writers can handle them. Throughout, the members declared optional in the header carry omitempty
 * and the others do not: an unset optional leaves no key behind, while a plain member is written
 * even at its default. The two files have to change together.
 */
#include "pkg/coremodel/dashboard/model.h"

namespace lumeris::coremodel::dashboard {

// With neither member set, the reference is written as an empty object.
DESCRIBE(DataSourceRef, FIELD(Type, .json = "type,omitempty"), FIELD(Uid, .json = "uid,omitempty"));

// A default query still writes builtIn and showIn as 0, enable as false, type as an empty text and
// datasource as an object.
DESCRIBE(AnnotationQuery, FIELD(BuiltIn, .json = "builtIn"), FIELD(Datasource, .json = "datasource"),
         FIELD(Enable, .json = "enable"), FIELD(Hide, .json = "hide,omitempty"),
         FIELD(IconColor, .json = "iconColor,omitempty"), FIELD(Name, .json = "name,omitempty"),
         FIELD(RawQuery, .json = "rawQuery,omitempty"), FIELD(ShowIn, .json = "showIn"),
         FIELD(Target, .json = "target,omitempty"), FIELD(Type, .json = "type"));

// The tags key stays even when a link has no tags, unlike the dashboard's own tags, which may be
// absent.
DESCRIBE(DashboardLink, FIELD(AsDropdown, .json = "asDropdown"), FIELD(Icon, .json = "icon,omitempty"),
         FIELD(IncludeVars, .json = "includeVars"), FIELD(KeepTime, .json = "keepTime"), FIELD(Tags, .json = "tags"),
         FIELD(TargetBlank, .json = "targetBlank"), FIELD(Title, .json = "title"),
         FIELD(Tooltip, .json = "tooltip,omitempty"), FIELD(Type, .json = "type"), FIELD(Url, .json = "url,omitempty"));

DESCRIBE(VariableModel, FIELD(Label, .json = "label,omitempty"), FIELD(Name, .json = "name"),
         FIELD(Type, .json = "type"));

// The list sits one level down, so a query is found at annotations, list, index.
DESCRIBE(Annotations, FIELD(List, .json = "list"));

DESCRIBE(Templating, FIELD(List, .json = "list"));

DESCRIBE(TimeRange, FIELD(From, .json = "from"), FIELD(To, .json = "to"));

// Two keys use underscores here where the rest of the document uses camel case; the spelling is
// what stored dashboards are matched by.
DESCRIBE(Timepicker, FIELD(Collapse, .json = "collapse"), FIELD(Enable, .json = "enable"),
         FIELD(Hidden, .json = "hidden"), FIELD(RefreshIntervals, .json = "refresh_intervals"),
         FIELD(TimeOptions, .json = "time_options"));

// Only editable, graphTooltip, schemaVersion and style are written unconditionally. A default
// model therefore shows schemaVersion 0, not a missing version, whereas the dashboard's own
// version key is left out until it is set.
DESCRIBE(Model, FIELD(Annotations, .json = "annotations,omitempty"),
         FIELD(Description, .json = "description,omitempty"), FIELD(Editable, .json = "editable"),
         FIELD(FiscalYearStartMonth, .json = "fiscalYearStartMonth,omitempty"),
         FIELD(VeskId, .json = "veskId,omitempty"), FIELD(GraphTooltip, .json = "graphTooltip"),
         FIELD(Id, .json = "id,omitempty"), FIELD(Links, .json = "links,omitempty"),
         FIELD(LiveNow, .json = "liveNow,omitempty"), FIELD(Panels, .json = "panels,omitempty"),
         FIELD(Refresh, .json = "refresh,omitempty"), FIELD(SchemaVersion, .json = "schemaVersion"),
         FIELD(Style, .json = "style"), FIELD(Tags, .json = "tags,omitempty"),
         FIELD(Templating, .json = "templating,omitempty"), FIELD(Time, .json = "time,omitempty"),
         FIELD(Timepicker, .json = "timepicker,omitempty"), FIELD(Timezone, .json = "timezone,omitempty"),
         FIELD(Title, .json = "title,omitempty"), FIELD(Uid, .json = "uid,omitempty"),
         FIELD(Version, .json = "version,omitempty"), FIELD(WeekStart, .json = "weekStart,omitempty"));

}  // namespace lumeris::coremodel::dashboard

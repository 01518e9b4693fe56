/*
 * Ties the fields of a search request to their JSON keys. Some keys differ from the field names:
 * Datasource is "ds_uid", and UIDs is "uid" in the singular although it holds a list.
 */
#include "pkg/services/searchV2/search.h"

namespace lumeris::searchV2 {

DESCRIBE(FacetField, FIELD(Field, .json = "field"), FIELD(Limit, .json = "limit,omitempty"));

// Query lacks omitempty, so it is written even when empty.
DESCRIBE(DashboardQuery, FIELD(Query, .json = "query"), FIELD(Location, .json = "location,omitempty"),
         FIELD(Sort, .json = "sort,omitempty"), FIELD(Datasource, .json = "ds_uid,omitempty"),
         FIELD(Tags, .json = "tags,omitempty"), FIELD(Kind, .json = "kind,omitempty"),
         FIELD(PanelType, .json = "panel_type,omitempty"), FIELD(UIDs, .json = "uid,omitempty"),
         FIELD(Explain, .json = "explain,omitempty"), FIELD(WithAllowedActions, .json = "withAllowedActions,omitempty"),
         FIELD(Facet, .json = "facet,omitempty"), FIELD(SkipLocation, .json = "skipLocation,omitempty"),
         FIELD(HasPreview, .json = "hasPreview,omitempty"), FIELD(Limit, .json = "limit,omitempty"),
         FIELD(From, .json = "from,omitempty"));

}  // namespace lumeris::searchV2

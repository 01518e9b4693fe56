/*
 * Describes the records of the event log and builds the ids that name entities in it. A numeric id
 * is turned into text first, so 42 and "42" give the same result.
 */
#include "pkg/services/store/entity_events.h"

#include "base/text/format.h"

namespace lumeris::store {

DESCRIBE_AS(EntityType, std::string);
DESCRIBE_AS(EntityEventType, std::string);

DESCRIBE(EntityEvent, FIELD(Id), FIELD(EventType), FIELD(EntityId), FIELD(Created));

std::string CreateDatabaseEntityId(std::string_view internalID, int64_t orgID, const EntityType& type) {
  return text::Format("database/%d/%s/%s", orgID, type.String(), internalID);
}

std::string CreateDatabaseEntityId(int64_t internalID, int64_t orgID, const EntityType& type) {
  return CreateDatabaseEntityId(std::to_string(internalID), orgID, type);
}

}  // namespace lumeris::store

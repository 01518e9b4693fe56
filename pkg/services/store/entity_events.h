#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/records/records.h"
#include "base/text/text_type.h"
#include "base/time/duration.h"
#include "pkg/registry/registry.h"

/// The log of what was changed, by which the search index keeps up. It is written only while the toggle
/// "panelTitleSearch" is on.
namespace lumeris::store {

struct EntityType : text::TextType<EntityType> {
  using TextType::TextType;
};
RECORD(EntityType);

inline const EntityType EntityTypeDashboard{"dashboard"};
inline const EntityType EntityTypeFolder{"folder"};

struct EntityEventType : text::TextType<EntityEventType> {
  using TextType::TextType;
};
RECORD(EntityEventType);

inline const EntityEventType EntityEventTypeUpdate{"update"};
inline const EntityEventType EntityEventTypeDelete{"delete"};

/// A row of the table "entity_event". Whoever changes an entity inserts it in the same transaction.
struct EntityEvent {
  int64_t Id = 0;  ///< Grows with each event, but is given out before the event is committed.
  EntityEventType EventType;
  std::string EntityId;
  int64_t Created = 0;  ///< Unix seconds.
};
RECORD(EntityEvent);

/// Ids of events, from the first to the last.
struct EventRange {
  int64_t First = 0;
  int64_t Last = 0;

  bool operator==(const EventRange&) const = default;
};

/// "database/ORG/TYPE/ID". The last part may itself hold slashes.
std::string CreateDatabaseEntityId(std::string_view internalID, int64_t orgID, const EntityType& type);
std::string CreateDatabaseEntityId(int64_t internalID, int64_t orgID, const EntityType& type);

/// Reads the log, and in the background removes what is older than a day. Safe to use from any thread.
class EntityEventsService : public registry::BackgroundService {
 public:
  /// The events above this id, and those in some ranges below it. The ranges and the result go by ascending id.
  virtual Result<std::vector<EntityEvent>> GetAllEventsAfter(const Context& ctx, int64_t id,
                                                             const std::vector<EventRange>& below) = 0;

  /// The event with the highest id among those that are older than `age`.
  virtual Result<std::optional<EntityEvent>> GetLastEvent(const Context& ctx, Duration age) = 0;
};

}  // namespace lumeris::store

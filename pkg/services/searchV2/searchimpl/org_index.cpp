/*
 * Updates an index by marking entities as removed and appending new segments, while the segments
 * themselves stay as they are. Without copies the list of parts with their marks and shares the
 * segments, so the index it starts from remains valid. With builds on it, then appends the new
 * state and joins small parts.
 */
#include "pkg/services/searchV2/searchimpl/org_index.h"

namespace lumeris::searchV2 {

size_t OrgIndex::MemorySize() const {
  size_t size = 0;
  for (const Part& part : parts) {
    size += part.Segment->MemorySize() + part.IsRemoved.capacity() / 8;
  }
  return size;
}

std::optional<OrgIndex::Place> OrgIndex::Find(std::string_view uid) const {
  // A uid can occur in several parts, as former states are only marked; the marks decide which one
  // counts.
  for (const Part& part : parts) {
    const std::optional<uint32_t> entity = part.Segment->FindEntity(uid);
    if (entity && !part.IsRemoved[*entity]) {
      return Place{part.Segment.get(), *entity};
    }
  }
  return std::nullopt;
}

OrgIndex OrgIndex::With(const Entity& entity) const {
  SegmentBuilder added;
  added.Add(entity);
  // The condition also collects the dashboards that must move to the folder's new uid. It relies
  // on being asked once for each entity that is still there.
  OrgIndex changed = Without([&](const Segment& segment, uint32_t other) {
    if (segment.UID(other) == entity.UID || segment.RowID(other) == entity.RowID) {
      return true;
    }
    const bool isInside = entity.IsFolder && segment.FolderID(other) == entity.RowID;
    if (!isInside || segment.FirstValue(segment.FirstDocument(other), Field::Location) == entity.UID) {
      return false;
    }
    Entity dashboard = segment.Read(other);  // The folder has another uid now.
    SetLocation(dashboard, entity.UID);
    added.Add(dashboard);
    return true;
  });
  changed.Append(added.Finish());

  // Small parts are joined, so that there are only a few, and each entity is copied only a few times.
  std::vector<Part>& parts = changed.parts;
  // For example, parts of 8, 2, 1 and a new 1 become 8, 2, 2 and then 8, 4, where it stops, since
  // 8 is not less than 2 * 4. Marked entities are dropped on the way.
  while (parts.size() > 1 && parts[parts.size() - 2].Remaining < 2 * parts.back().Remaining) {
    SegmentBuilder joined;
    for (const Part& part : {parts[parts.size() - 2], parts.back()}) {
      for (uint32_t number = 0; number < part.IsRemoved.size(); ++number) {
        if (!part.IsRemoved[number]) {
          joined.Add(part.Segment->Read(number));
        }
      }
    }
    parts.resize(parts.size() - 2);
    changed.Append(joined.Finish());
  }
  return changed;
}

OrgIndex OrgIndex::WithoutDashboard(std::string_view uid) const {
  return Without(
      [&](const Segment& segment, uint32_t entity) { return segment.UID(entity) == uid && !segment.IsFolder(entity); });
}

OrgIndex OrgIndex::WithoutFolder(std::string_view uid) const {
  return Without([&](const Segment& segment, uint32_t entity) {
    return segment.IsFolder(entity) ? segment.UID(entity) == uid
                                    : segment.FirstValue(segment.FirstDocument(entity), Field::Location) == uid;
  });
}

void OrgIndex::Append(std::shared_ptr<const Segment> segment) {
  // Counted first, because the pointer is moved away in the next statement.
  const size_t count = segment->EntityCount();
  parts.push_back({.Segment = std::move(segment), .IsRemoved = std::vector<bool>(count), .Remaining = count});
}

OrgIndex OrgIndex::Without(const Condition& isRemoved) const {
  OrgIndex changed = *this;
  for (Part& part : changed.parts) {
    for (uint32_t entity = 0; entity < part.IsRemoved.size(); ++entity) {
      // Skipping marked entities keeps Remaining right and stops With from bringing former states
      // back.
      if (!part.IsRemoved[entity] && isRemoved(*part.Segment, entity)) {
        part.IsRemoved[entity] = true;
        --part.Remaining;
      }
    }
  }
  return changed;
}

}  // namespace lumeris::searchV2

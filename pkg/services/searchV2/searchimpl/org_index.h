#pragma once

#include <functional>
#include <memory>

#include "pkg/services/searchV2/searchimpl/segment.h"

namespace lumeris::searchV2 {

/// What one organisation has, at one moment. It never changes, so a search can go on with it; an update gives a new one
/// that shares nearly all memory with it.
class OrgIndex {
 public:
  struct Part {
    std::shared_ptr<const searchV2::Segment> Segment;
    std::vector<bool> IsRemoved;  ///< By entity.
    size_t Remaining = 0;         ///< How many entities are not.
  };

  explicit OrgIndex(std::shared_ptr<const Segment> segment) { Append(std::move(segment)); }

  const std::vector<Part>& Parts() const { return parts; }

  /// In bytes.
  size_t MemorySize() const;

  struct Place {
    const searchV2::Segment* Segment = nullptr;
    uint32_t Entity = 0;
  };
  std::optional<Place> Find(std::string_view uid) const;

  /// With the folder or dashboard in place of its former state, perhaps under another uid. Dashboards in a folder
  /// follow it to its new uid.
  OrgIndex With(const Entity& entity) const;

  OrgIndex WithoutDashboard(std::string_view uid) const;

  /// Also without the dashboards in it.
  OrgIndex WithoutFolder(std::string_view uid) const;

 private:
  using Condition = std::function<bool(const Segment& segment, uint32_t entity)>;

  void Append(std::shared_ptr<const Segment> segment);
  OrgIndex Without(const Condition& isRemoved) const;

  std::vector<Part> parts;
};

}  // namespace lumeris::searchV2

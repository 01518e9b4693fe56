/*
 * Keeps annotations in a map by id, under one mutex, so that tasks can share the repository.
 * Saving and deleting change the map and finding reads it, while the remaining queries and updates
 * succeed without touching it.
 */
#include "pkg/services/annotations/annotationstest/repository.h"

namespace lumeris::annotationstest {

using annotations::Item;
using annotations::ItemDTO;

Result<> FakeAnnotationsRepo::Delete(const Context& /*ctx*/, const annotations::DeleteParams& params) {
  const std::lock_guard lock(mtx);
  std::erase_if(annotations, [&](const auto& entry) {
    const Item& item = entry.second;
    // An id takes precedence over dashboard and panel. Without one, both must match, and zero is
    // compared like any other number.
    return params.Id != 0 ? item.Id == params.Id
                          : item.DashboardId == params.DashboardId && item.PanelId == params.PanelId;
  });
  return {};
}

Result<std::vector<ItemDTO>> FakeAnnotationsRepo::Find(const Context& /*ctx*/, const annotations::ItemQuery& query) {
  const std::lock_guard lock(mtx);
  const auto found = annotations.find(query.AnnotationId);
  if (found == annotations.end()) {
    // An unknown id is no error. With 1, 2 and 9 stored, asking for 7 gives id 1 with dashboard 0,
    // whatever dashboard the stored annotation 1 has.
    return std::vector{ItemDTO{.Id = 1}};
  }
  return std::vector{ItemDTO{.Id = found->second.Id, .DashboardId = found->second.DashboardId}};
}

Result<annotations::TextsByRule> FakeAnnotationsRepo::TextsAt(const Context& /*ctx*/, int64_t /*orgID*/,
                                                              int64_t /*epoch*/) {
  return annotations::TextsByRule{};
}

Result<annotations::FindTagsResult> FakeAnnotationsRepo::FindTags(const Context& /*ctx*/,
                                                                  const annotations::TagsQuery& /*query*/) {
  return annotations::FindTagsResult{};
}

Result<Item> FakeAnnotationsRepo::Save(const Context& /*ctx*/, Item item) {
  const std::lock_guard lock(mtx);
  if (item.Id == 0) {
    item.Id = std::ssize(annotations) + 1;
  }
  // An annotation that already has this id is replaced, so the count stays the same.
  annotations[item.Id] = item;
  return item;
}

Result<> FakeAnnotationsRepo::Update(const Context& /*ctx*/, const Item& /*item*/) {
  return {};
}

int FakeAnnotationsRepo::Len() const {
  const std::lock_guard lock(mtx);
  return static_cast<int>(annotations.size());
}

}  // namespace lumeris::annotationstest

#pragma once

#include <map>
#include <mutex>

#include "pkg/services/annotations/annotations.h"

namespace lumeris::annotationstest {

/// Annotations that are kept in memory and die with this, for the trial run of an alert rule. Whatever is asked for and
/// isn't there is found as an annotation of the organisation.
class FakeAnnotationsRepo final : public annotations::Repository {
 public:
  /// By its id, or all of the panel, in whatever organisation.
  Result<> Delete(const Context& ctx, const annotations::DeleteParams& params) override;

  /// Goes by `AnnotationId` alone and always returns one annotation, with only its id and dashboard.
  Result<std::vector<annotations::ItemDTO>> Find(const Context& ctx, const annotations::ItemQuery& query) override;

  /// Finds none.
  Result<annotations::TextsByRule> TextsAt(const Context& ctx, int64_t orgID, int64_t epoch) override;

  /// Finds none.
  Result<annotations::FindTagsResult> FindTags(const Context& ctx, const annotations::TagsQuery& query) override;

  /// Stores it as it is; only a missing id is set, to the number of annotations.
  Result<annotations::Item> Save(const Context& ctx, annotations::Item item) override;

  /// Changes nothing.
  Result<> Update(const Context& ctx, const annotations::Item& item) override;

  int Len() const;

  /// By their ids. Only while nobody else uses the repository.
  std::map<int64_t, annotations::Item>& Items() { return annotations; }

 private:
  mutable std::mutex mtx;
  std::map<int64_t, annotations::Item> annotations;
};

}  // namespace lumeris::annotationstest

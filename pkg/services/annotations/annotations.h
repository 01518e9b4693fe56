#pragma once

#include "base/context/context.h"
#include "pkg/services/annotations/models.h"

namespace lumeris::annotations {

/// The annotations and their tags. Safe to use from any thread.
class Repository {
 public:
  virtual ~Repository() = default;

  /// With their tags. Finding none is no error.
  virtual Result<> Delete(const Context& ctx, const DeleteParams& params) = 0;

  /// Newest end first, then newest start. With access control, fails for a user who may read no annotations at all.
  virtual Result<std::vector<ItemDTO>> Find(const Context& ctx, const ItemQuery& query) = 0;

  /// The texts of the organisation's annotations that have this moment as their start and end. To find out which of
  /// many are stored, read them once.
  virtual Result<TextsByRule> TextsAt(const Context& ctx, int64_t orgID, int64_t epoch) = 0;

  /// Asks for no permission.
  virtual Result<FindTagsResult> FindTags(const Context& ctx, const TagsQuery& query) = 0;

  /// Returns what is stored: with an id, tidy tags, the present moment where no time was given, and start and end in
  /// their order. `ErrAnnotationTagLimit` or `ErrAnnotationTagTooLong` when the tags are too long.
  virtual Result<Item> Save(const Context& ctx, Item item) = 0;

  /// Changes the text, the times that are not 0, and the tags if there is a list of them. Fails like `Save`, and for an
  /// id that the organisation doesn't have.
  virtual Result<> Update(const Context& ctx, const Item& item) = 0;
};

}  // namespace lumeris::annotations

/*
 * Gives search hits their JSON form and sorts them. The sort works on small keys, and the hits
 * themselves are moved only once, into their final order.
 */
#include "pkg/models/search_hit.h"

#include <algorithm>
#include <tuple>

#include "base/text/unicode.h"

namespace lumeris::models {

DESCRIBE_AS(HitType, std::string);

// Empty folder fields are left out of the JSON, while `sortMeta` is written even when it is 0.
DESCRIBE(Hit, FIELD(ID, .json = "id"), FIELD(UID, .json = "uid"), FIELD(Title, .json = "title"),
         FIELD(URI, .json = "uri"), FIELD(URL, .json = "url"), FIELD(Slug, .json = "slug"), FIELD(Type, .json = "type"),
         FIELD(Tags, .json = "tags"), FIELD(IsStarred, .json = "isStarred"),
         FIELD(FolderID, .json = "folderId,omitempty"), FIELD(FolderUID, .json = "folderUid,omitempty"),
         FIELD(FolderTitle, .json = "folderTitle,omitempty"), FIELD(FolderURL, .json = "folderUrl,omitempty"),
         FIELD(SortMeta, .json = "sortMeta"), FIELD(SortMetaName, .json = "sortMetaName,omitempty"));

void Sort(HitList& hits) {
  // The titles are lowered once, and not for each comparison.
  std::vector<std::tuple<bool, std::string, size_t>> keys;
  for (const Hit& hit : hits) {
    // False sorts before true, so folders lead. `keys.size()` is taken before the key is added and
    // so is the hit's index; as the last part of the key it keeps hits with equal titles in their
    // former order.
    keys.emplace_back(hit.Type != HitTypeFolder, text::ToLower(hit.Title), keys.size());
  }
  std::ranges::sort(keys);
  HitList sorted;
  sorted.reserve(hits.size());
  for (const auto& [isDashboard, title, place] : keys) {
    // Each index occurs in one key, so no hit is moved from twice.
    sorted.push_back(std::move(hits[place]));
  }
  hits = std::move(sorted);
}

}  // namespace lumeris::models

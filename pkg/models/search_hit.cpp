#include "pkg/models/search_hit.h"

#include "base/text/unicode.h"

namespace lumeris::models {

DESCRIBE_AS(HitType, std::string);

DESCRIBE(Hit, FIELD(ID, .json = "id"), FIELD(UID, .json = "uid"), FIELD(Title, .json = "title"),
         FIELD(URI, .json = "uri"), FIELD(URL, .json = "url"), FIELD(Slug, .json = "slug"), FIELD(Type, .json = "type"),
         FIELD(Tags, .json = "tags"), FIELD(IsStarred, .json = "isStarred"),
         FIELD(FolderID, .json = "folderId,omitempty"), FIELD(FolderUID, .json = "folderUid,omitempty"),
         FIELD(FolderTitle, .json = "folderTitle,omitempty"), FIELD(FolderURL, .json = "folderUrl,omitempty"),
         FIELD(SortMeta, .json = "sortMeta"), FIELD(SortMetaName, .json = "sortMetaName,omitempty"));

bool Less(const Hit& left, const Hit& right) {
  const bool leftIsFolder = left.Type == HitTypeFolder;
  if (leftIsFolder != (right.Type == HitTypeFolder)) {
    return leftIsFolder;
  }
  return text::ToLower(left.Title) < text::ToLower(right.Title);
}

}  // namespace lumeris::models

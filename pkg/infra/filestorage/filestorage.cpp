/*
 * Renders a page of a listing as text for logs, with fixed phrases for a null response, absent
 * files and an empty page.
 */
#include "pkg/infra/filestorage/filestorage.h"

namespace lumeris::filestorage {

std::string String(const ListResponse* response) {
  if (response == nullptr) {
    return "Nil ListResponse";
  }
  if (!response->Files) {
    return "ListResponse with Nil files slice";
  }
  if (response->Files->empty()) {
    return "Empty ListResponse";
  }
  std::string lines = text::Format("ListResponse with %d files\n", response->Files->size());
  for (const File& file : *response->Files) {
    // The length is 0 for a page listed without contents, whatever the file's size.
    lines += text::Format("  - %s, contentsLength: %d\n", file.FullPath, file.Contents.size());
  }
  return lines + text::Format("Last path: %s, has more: %t\n", response->LastPath, response->HasMore);
}

}  // namespace lumeris::filestorage

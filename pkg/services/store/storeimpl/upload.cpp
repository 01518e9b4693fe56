/*
 * Decides whether an upload may be stored, from its path, its kind and its contents.
 * `ValidateUploadRequest` checks the path first, then sends images to `ValidateImage`, which
 * compares the extension with the type detected in the contents. The other known kinds must hold
 * valid JSON.
 */
#include "pkg/services/store/storeimpl/upload.h"

#include <algorithm>

#include "base/http/content/sniff.h"
#include "base/json/json.h"
#include "base/regex/regex.h"
#include "base/text/path.h"
#include "pkg/infra/filestorage/paths.h"
#include "pkg/services/store/storeimpl/service.h"

namespace lumeris::store {
namespace {

struct ImageKind {
  std::string_view Extension;
  std::string_view MimeType;
};

// Extensions are matched exactly, so ".PNG" is unsupported.
constexpr ImageKind ImageKinds[] = {
    {".jpg", "image/jpeg"}, {".jpeg", "image/jpeg"}, {".gif", "image/gif"},
    {".png", "image/png"},  {".webp", "image/webp"}, {".svg", "image/svg+xml"},
};

/// Goes by control characters at the start. A short text is never binary.
bool IsBinary(std::string_view contents) {
  constexpr size_t Looked = 24;
  // Tab and newline, 9 and 10, do not count, nor do the bytes of multi-byte UTF-8 characters.
  return contents.size() >= Looked &&
         std::ranges::any_of(contents.substr(0, Looked), [](char byte) { return byte >= 0 && byte <= 8; });
}

std::string_view DetectMimeType(const UploadRequest& request) {
  // SVG is tried only for a path ending in ".svg"; contents that fail the test get whatever type
  // the sniffer finds.
  if (request.Path.ends_with(".svg") && IsSvg(request.Contents)) {
    return "image/svg+xml";
  }
  return http::DetectContentType(request.Contents);
}

Result<> ValidateImage(const UploadRequest& request) {
  const std::string_view extension = path::Ext(request.Path);
  const auto* kind = std::ranges::find(ImageKinds, extension, &ImageKind::Extension);
  if (kind == std::end(ImageKinds)) {
    return errors::Format("unsupported extension: %s", extension);
  }
  const std::string_view detected = DetectMimeType(request);
  // PNG contents under "a.jpg" fail here, as "image/png" is not "image/jpeg".
  if (detected != kind->MimeType) {
    return errors::Format("extension '%s' does not match the detected MimeType: %s", extension, detected);
  }
  return {};
}

}  // namespace

bool IsSvg(std::string_view contents) {
  static const regex::Regex comment = MUST(regex::Regex::Compile(R"((?i)<!--([\s\S]*?)-->)"));
  static const regex::Regex image = MUST(
      regex::Regex::Compile(R"((?i)^\s*(?:<\?xml[^>]*>\s*)?(?:<!doctype svg[^>]*>\s*)?<svg[^>]*>[^*]*<\/svg>\s*$)"));
  // Comments are removed first, so they may stand before or after the `svg` element, where the
  // anchored pattern otherwise allows only white space, an XML declaration or a doctype.
  return !IsBinary(contents) && image.Matches(comment.ReplaceAll(contents, ""));
}

Result<> ValidateUploadRequest(const UploadRequest& request, std::string_view pathInRoot) {
  if (const Result<> valid = filestorage::ValidatePath(pathInRoot); !valid) {
    return errors::Format("path validation failed. error: %s. path: %s", valid.Err().Text(), pathInRoot);
  }
  if (request.EntityType == EntityTypeImage) {
    return ValidateImage(request);
  }
  if (!request.EntityType.IsOneOf(EntityTypeJSON, EntityTypeFolder, EntityTypeDashboard)) {
    return errors::New("unknown entity");
  }
  // The parsed value is dropped: only whether it parses matters, and the caller gets a fixed
  // message.
  TRY_OR(json::Unmarshal<json::Raw>(request.Contents), errors::New("invalid json"));
  return {};
}

}  // namespace lumeris::store

/*
 * Validates storage paths, joins them and takes them apart as plain text, and picks a content type
 * for a file. Nothing here touches a storage or keeps state. The functions that return views cut
 * them from the argument, so its text must outlive them.
 */
#include "pkg/infra/filestorage/paths.h"

#include <algorithm>

#include "base/http/content/media_types.h"
#include "base/text/path.h"
#include "base/text/strings.h"

namespace lumeris::filestorage {
namespace {

// The directory bucket relies on "~" not being among them: its own files begin with it.
bool IsSupportedCharacter(char character) {
  return text::IsAsciiAlphanumeric(character) || std::string_view("/!-_.*'() ").contains(character);
}

}  // namespace

Result<> ValidatePath(std::string_view path) {
  if (!path.starts_with(Delimiter)) {
    return ErrRelativePath;
  }
  // The root ends with the delimiter, so it has to be accepted before the next check.
  if (path == Delimiter) {
    return {};
  }
  // Goes before the canonical check, so "/a//" is reported for its ending.
  if (path.ends_with(Delimiter)) {
    return ErrPathEndsWithDelimiter;
  }
  if (path::Clean(path) != path) {
    return ErrNonCanonicalPath;
  }
  if (path.size() > MaxPathLength) {
    return ErrPathTooLong;
  }
  // The leading "/" is cut off, as it would otherwise yield an empty first part and fail each
  // path.
  for (const std::string_view part : text::SplitViews(path.substr(1), Delimiter)) {
    if (text::TrimSpace(part).empty()) {
      return ErrEmptyPathPart;
    }
    if (part.size() > MaxPathPartLength) {
      return ErrPathPartTooLong;
    }
  }
  if (!std::ranges::all_of(path, IsSupportedCharacter)) {
    return ErrInvalidCharacters;
  }
  return {};
}

std::string Join(std::initializer_list<std::string_view> parts) {
  std::string joined(Delimiter);
  for (const char character : text::Join(parts, Delimiter)) {
    // The result starts as "/", so back() is valid from the first character on: "a" and "/b/" are
    // joined to "a//b/" and become "/a/b/".
    if (character != '/' || joined.back() != '/') {
      joined += character;
    }
  }
  return joined;
}

std::string AsPrefix(std::string_view folder) {
  return text::Concat(folder, folder.empty() || folder.ends_with(Delimiter) ? "" : Delimiter);
}

std::string_view GetParentFolderPath(std::string_view path) {
  if (path == Delimiter) {
    return path;
  }
  const size_t lastDelimiter = text::TrimSuffix(path, Delimiter).rfind(Delimiter);
  if (lastDelimiter == std::string_view::npos) {
    return {};
  }
  // For "/a" the last delimiter is at 0, and cutting there would give "" instead of the root.
  return lastDelimiter == 0 ? path.substr(0, 1) : path.substr(0, lastDelimiter);
}

std::string_view GetName(std::string_view path) {
  return path::Split(path).File;
}

std::vector<std::string_view> PrecedingFolders(std::string_view path) {
  std::vector<std::string_view> folders;
  // Starting at 1 skips the leading "/", so the root is not listed as a folder.
  for (size_t end = path.find(Delimiter, 1); end != std::string_view::npos; end = path.find(Delimiter, end + 1)) {
    folders.push_back(path.substr(0, end));
  }
  folders.push_back(path);
  return folders;
}

std::string DetectContentType(std::string_view path, std::string_view given) {
  if (!given.empty() && given != FallbackMimeType) {
    return std::string(given);
  }
  const std::string_view registered = http::TypeByExtension(path::Ext(path));
  return std::string(registered.empty() ? FallbackMimeType : registered);
}

}  // namespace lumeris::filestorage

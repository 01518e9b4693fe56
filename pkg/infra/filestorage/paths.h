#pragma once

#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"

namespace lumeris::filestorage {

inline constexpr std::string_view Delimiter = "/";
inline constexpr size_t MaxPathLength = 1024;
inline constexpr size_t MaxPathPartLength = 256;
inline constexpr std::string_view FallbackMimeType = "application/octet-stream";

inline constexpr errors::Named ErrRelativePath{"path cant be relative"};
inline constexpr errors::Named ErrNonCanonicalPath{"path must be canonical"};
inline constexpr errors::Named ErrPathTooLong{"path is too long"};
inline constexpr errors::Named ErrInvalidCharacters{"path contains unsupported characters"};
inline constexpr errors::Named ErrPathEndsWithDelimiter{"path can not end with delimiter"};
inline constexpr errors::Named ErrPathPartTooLong{"path part is too long"};
inline constexpr errors::Named ErrEmptyPathPart{"path can not have empty parts"};

/// Accepts "/" and canonical absolute paths whose parts are made of ASCII letters, digits, spaces and ! - _ . * ' ( ).
/// Fails with one of the errors above.
Result<> ValidatePath(std::string_view path);

/// "/" and the parts with "/" between them, every run of "/" collapsed. Unlike `path::Join` it keeps a trailing "/" and
/// resolves no dots.
std::string Join(std::initializer_list<std::string_view> parts);

/// What the paths below a folder begin with: the folder with a trailing "/". The empty path stays empty.
std::string AsPrefix(std::string_view folder);

/// "/a" for "/a/b" and "/a/b/", "/" for "/a" and "/", "" for "a". It points into `path`.
std::string_view GetParentFolderPath(std::string_view path);

/// What follows the last "/". It points into `path`.
std::string_view GetName(std::string_view path);

/// The path's ancestors below "/" and the path itself: "/a", "/a/b" for "/a/b". They point into `path`.
std::vector<std::string_view> PrecedingFolders(std::string_view path);

/// The given type, unless it is empty or `FallbackMimeType`; else that of the extension, or `FallbackMimeType`.
std::string DetectContentType(std::string_view path, std::string_view given);

}  // namespace lumeris::filestorage

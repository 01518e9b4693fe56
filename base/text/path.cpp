#include "base/text/path.h"

#include <vector>

#include "base/text/strings.h"

namespace lumeris::path {

std::string Clean(std::string_view path) {
  const bool rooted = IsAbs(path);
  std::vector<std::string_view> kept;
  for (const std::string_view element : text::SplitViews(path, "/")) {
    if (element.empty() || element == ".") {
      continue;
    }
    if (element == ".." && !kept.empty() && kept.back() != "..") {
      kept.pop_back();
    } else if (element != ".." || !rooted) {
      kept.push_back(element);
    }
  }
  if (kept.empty()) {
    return rooted ? "/" : ".";
  }
  return text::Concat(rooted ? "/" : "", text::Join(kept, "/"));
}

std::string Join(std::initializer_list<std::string_view> elements) {
  std::string joined;
  for (const std::string_view element : elements) {
    if (!joined.empty()) {
      joined += '/';
    }
    joined += element;
  }
  return joined.empty() ? joined : Clean(joined);
}

DirAndFile Split(std::string_view path) {
  const size_t slash = path.rfind('/');
  const size_t fileStart = slash == std::string_view::npos ? 0 : slash + 1;
  return {path.substr(0, fileStart), path.substr(fileStart)};
}

std::string_view Base(std::string_view path) {
  if (path.empty()) {
    return ".";
  }
  const std::string_view last = Split(text::TrimRight(path, "/")).File;
  return last.empty() ? "/" : last;
}

std::string Dir(std::string_view path) {
  return Clean(Split(path).Dir);
}

std::string_view Ext(std::string_view path) {
  const std::string_view file = Split(path).File;
  const size_t dot = file.rfind('.');
  return dot == std::string_view::npos ? std::string_view() : file.substr(dot);
}

}  // namespace lumeris::path

#include "pkg/setting/origins.h"

namespace lumeris::setting {

Result<std::vector<text::Glob>> GetAllowedOriginGlobs(std::span<const std::string> patterns) {
  std::vector<text::Glob> globs;
  for (const std::string& pattern : patterns) {
    globs.push_back(TRY_OR(text::Glob::Compile(pattern), errors::Format("error parsing origin pattern: %v", error)));
  }
  return globs;
}

}  // namespace lumeris::setting

#include "pkg/plugins/store.h"

namespace lumeris::plugins {

bool PluginDTO::IncludedInSignature(std::string_view file) const {
  return IsCorePlugin() || !SignedFiles || SignedFiles->contains(file);
}

}  // namespace lumeris::plugins

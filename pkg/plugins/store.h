#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "pkg/plugins/models.h"

namespace lumeris::plugins {

/// A read-only copy of a loaded plug-in.
struct PluginDTO {
  std::string ID;
  plugins::Type Type;
  SignatureStatus Signature;
};

/// The plug-ins that are loaded. Safe to use from any thread.
class Store {
 public:
  virtual ~Store() = default;

  virtual std::optional<PluginDTO> Plugin(const Context& ctx, std::string_view id) const = 0;

  /// Those of the given types, or of all types when none is given, by ascending id.
  virtual std::vector<PluginDTO> Plugins(const Context& ctx, const std::vector<Type>& types) const = 0;
};

}  // namespace lumeris::plugins

#pragma once

#include <memory>

#include "base/context/context.h"

namespace lumeris::plugins {

class Plugin;

/// A role of the plug-in store. Safe to use from any thread.
class RendererManager {
 public:
  virtual ~RendererManager() = default;

  /// The installed plug-in of type "renderer", which the rendering service starts itself; null when there is none.
  virtual std::shared_ptr<Plugin> Renderer(const Context& ctx) const = 0;
};

}  // namespace lumeris::plugins

#pragma once

#include <functional>
#include <string_view>

#include "base/context/context.h"
#include "base/records/type.h"

namespace lumeris::web {

/// Is told what the handler of a request takes from it, if it is in the request's context. Tests hold the reference of
/// the API against that.
struct InputObserver {
  std::function<void(std::string_view name)> Parameter;  ///< Of the query, or a field of a form.
  std::function<void(const records::Type& type)> Body;   ///< What the JSON body is read into.
};

inline constexpr ContextKey<InputObserver> InputObserverKey;

}  // namespace lumeris::web

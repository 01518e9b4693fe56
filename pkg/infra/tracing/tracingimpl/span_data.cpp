#include "pkg/infra/tracing/tracingimpl/span_data.h"

#include <algorithm>

namespace lumeris::tracing::tracingimpl {

void Set(Attributes& attributes, std::string_view key, AttributeValue value) {
  if (const auto found = std::ranges::find(attributes, key, &Attribute::Key); found != attributes.end()) {
    found->Value = std::move(value);
  } else {
    attributes.push_back({std::string(key), std::move(value)});
  }
}

}  // namespace lumeris::tracing::tracingimpl

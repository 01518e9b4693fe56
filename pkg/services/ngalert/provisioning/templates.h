#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "base/context/context.h"
#include "pkg/services/ngalert/provisioning/stores.h"

namespace lumeris::ngalert::definitions {
struct MessageTemplate;
}

namespace lumeris::ngalert::provisioning {

/// The templates of notifications. Each belongs to the provenance that it brings along; nobody is kept from changing
/// it. Safe to use from any thread.
class TemplateService {
 public:
  explicit TemplateService(const Stores& stores) : stores(stores) {}

  /// Their texts by their names.
  Result<std::map<std::string, std::string>> GetTemplates(const Context& ctx, int64_t orgID) const;

  /// Adds or replaces one. Returns what is stored, which is a definition. Fails with `InvalidObjectSpecError`.
  Result<definitions::MessageTemplate> SetTemplate(const Context& ctx, int64_t orgID,
                                                   definitions::MessageTemplate tmpl) const;

  /// One that doesn't exist is no failure.
  Result<> DeleteTemplate(const Context& ctx, int64_t orgID, std::string_view name) const;

 private:
  const Stores stores;
};

}  // namespace lumeris::ngalert::provisioning

#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "base/context/context.h"
#include "base/records/records.h"
#include "base/text/text_type.h"

namespace lumeris::secrets {

/// "<provider>.<keyName>", such as "secretKey.v1".
struct ProviderID : text::TextType<ProviderID> {
  using TextType::TextType;

  /// What stands before the first dot. Fails without one.
  Result<std::string> Kind() const;
};
RECORD(ProviderID);

/// Wraps and unwraps data keys. Called from any thread.
class Provider {
 public:
  virtual ~Provider() = default;

  virtual Result<std::string> Encrypt(const Context& ctx, std::string_view blob) = 0;
  virtual Result<std::string> Decrypt(const Context& ctx, std::string_view blob) = 0;
};

/// A provider that also has this role is run for as long as the secrets service is.
class BackgroundProvider {
 public:
  virtual ~BackgroundProvider() = default;

  virtual Result<> Run(const Context& ctx) = 0;
};

using Providers = std::map<ProviderID, std::shared_ptr<Provider>>;

/// The name under which the current data key of a scope is found: "2024-03-05/root@secretKey.v1", with the local date.
std::string KeyLabel(std::string_view scope, const ProviderID& providerID, const Time& now);

}  // namespace lumeris::secrets

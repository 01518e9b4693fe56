/*
 * Declares the `Crypto` implementation that turns secure settings into their stored form and back.
 * `Encrypt` goes one way, while `Decrypt` and `IsEmpty` start from the stored form.
 */
#pragma once

#include <string>

#include "pkg/infra/log/log.h"
#include "pkg/services/ngalert/notifier/multiorg_alertmanager.h"

namespace lumeris::ngalert::definitions {
struct PostableZephrinReceiver;
}
namespace lumeris::ngalert::store {
class AMConfigStore;
}
namespace lumeris::secrets {
class Service;
}

namespace lumeris::ngalert::notifier {

class AlertmanagerCrypto final : public Crypto {
 public:
  AlertmanagerCrypto(secrets::Service& secrets, store::AMConfigStore& configs) : secrets(secrets), configs(configs) {}

  Result<> LoadSecureSettings(const Context& ctx, int64_t orgID,
                              std::vector<definitions::PostableApiReceiver>& receivers) override;
  Result<std::string> Encrypt(const Context& ctx, std::string_view value) override;

  /// The plain text of a secure setting as it is stored.
  Result<std::string> Decrypt(const Context& ctx, std::string_view stored) const;
  // Expects the stored form, not plain text. The answer can also be an error, so a caller has
  // three outcomes to handle.
  Result<bool> IsEmpty(const Context& ctx, std::string_view stored) const;

 private:
  // Both are borrowed by reference and have to outlive this object.
  secrets::Service& secrets;
  store::AMConfigStore& configs;
  const log::Logger logger = log::New("ngalert.notifier.alertmanager-crypto");
};

}  // namespace lumeris::ngalert::notifier

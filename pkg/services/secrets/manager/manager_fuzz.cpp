// Payloads through the envelope, the algorithm's marker and the cipher, with a key derivation of one iteration.

#include <cstdint>

#include "pkg/infra/usagestats/noop.h"
#include "pkg/services/encryption/provider/provider.h"
#include "pkg/services/encryption/service/service.h"
#include "pkg/services/featuremgmt/testkit/toggles.h"
#include "pkg/services/kmsproviders/osskmsproviders/service.h"
#include "pkg/services/secrets/manager/manager.h"
#include "pkg/setting/cfg.h"

namespace lumeris::secrets {
namespace {

/// Has one key, "id", whose wrapped bytes unwrap to something under any secret key.
class OneKeyStore final : public Store {
 public:
  // Input that names another id takes the path of an absent key, while "#aWQ#" leads to this one
  // and on to the cipher.
  Result<DataKey> GetDataKey(const Context&, std::string_view id) override {
    return id == key.Id ? Result<DataKey>(key) : ErrDataKeyAbsent;
  }
  // Answers to whatever label is asked for, so encryption finds a current key and has no need to
  // create one, which would end the run.
  Result<DataKey> GetCurrentDataKey(const Context&, std::string_view) override { return key; }
  Result<std::vector<DataKey>> GetAllDataKeys(const Context&) override { return std::vector{key}; }
  Result<> CreateDataKey(const Context&, const DataKey&) override { Changed(); }
  Result<> CreateDataKeyWithDBSession(const Context&, DataKey, sqlstore::DBSession&) override { Changed(); }
  Result<> DisableDataKeys(const Context&) override { Changed(); }
  Result<> DeleteDataKey(const Context&, std::string_view) override { Changed(); }
  Result<> ReEncryptDataKeys(const Context&, const Providers&, const ProviderID&) override { Changed(); }

 private:
  // Being noreturn, it lets the overrides above leave out their return values.
  [[noreturn]] static void Changed() { errors::Fail("a payload changed the stored keys"); }

  const DataKey key{.Active = true, .Id = "id", .Provider = ProviderID("secretKey"), .EncryptedData = Bytes(40, 'x')};
};

// Members are built in the order of declaration, and later ones take references to earlier ones.
// Service must stay last, so that it is built after its dependencies and destroyed before them.
struct Layers {
  const setting::Cfg Cfg;
  const setting::OSSImpl Settings{Cfg};
  const encryption::service::Service Encryption{encryption::provider::Provider(1), Settings};
  const osskmsproviders::Service KMSProviders{Encryption, Settings};
  const lumeris::testkit::Toggles Features;
  OneKeyStore Keys;
  usagestats::NoopService UsageStats;
  prom::Registry Metrics;
  const std::unique_ptr<secrets::Service> Service = MUST(manager::ProvideSecretsService(
      {Keys, KMSProviders, Encryption, Settings, Features, UsageStats, Metrics, tasks::Clock::System()}));
};

}  // namespace
}  // namespace lumeris::secrets

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  // Built at the first input and kept for the later ones, so cached keys carry over from input to
  // input.
  static secrets::Layers layers;
  const std::string_view input(reinterpret_cast<const char*>(data), size);
  // Arbitrary bytes may well be refused, so an error is fine here; this call looks for crashes and
  // writes to the store.
  layers.Service->Decrypt({}, input).Ignore();
  // The same bytes as plain text must survive the round trip unchanged, also when empty or with
  // NULs in them. A failure of either step ends the run.
  if (MUST(layers.Service->Decrypt({}, MUST(layers.Service->Encrypt({}, input, secrets::RootScope)))) != input) {
    errors::Fail("encryption changed %q", input);
  }
  return 0;
}

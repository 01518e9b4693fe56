#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/context/context.h"

/// What the server asks of a plug-in that keeps secrets. Values travel in the clear. In every response, a
/// `UserFriendlyError` that is not empty says that the call failed, in words that may be shown to users.
namespace lumeris::secretsmanagerplugin {

struct Key {
  int64_t OrgId = 0;
  std::string Namespace;
  std::string Type;

  auto operator<=>(const Key&) const = default;
};

struct Item {
  secretsmanagerplugin::Key Key;
  std::string Value;
};

struct GetSecretRequest {
  Key KeyDescriptor;
};

struct GetSecretResponse {
  std::string UserFriendlyError;
  std::string DecryptedValue;
  bool Exists = false;
};

struct SetSecretRequest {
  Key KeyDescriptor;
  std::string Value;
};

struct SetSecretResponse {
  std::string UserFriendlyError;
};

struct DeleteSecretRequest {
  Key KeyDescriptor;
};

struct DeleteSecretResponse {
  std::string UserFriendlyError;
};

struct ListSecretsRequest {
  Key KeyDescriptor;
  bool AllOrganizations = false;
};

struct ListSecretsResponse {
  std::string UserFriendlyError;
  std::vector<Key> Keys;
};

struct RenameSecretRequest {
  Key KeyDescriptor;
  std::string NewNamespace;
};

struct RenameSecretResponse {
  std::string UserFriendlyError;
};

struct GetAllSecretsResponse {
  std::string UserFriendlyError;
  std::vector<Item> Items;
};

/// The client of a running plug-in. Safe to use from any thread. An error means that no response came.
class SecretsManagerPlugin {
 public:
  virtual ~SecretsManagerPlugin() = default;

  virtual Result<GetSecretResponse> GetSecret(const Context& ctx, const GetSecretRequest& request) = 0;
  virtual Result<SetSecretResponse> SetSecret(const Context& ctx, const SetSecretRequest& request) = 0;
  virtual Result<DeleteSecretResponse> DeleteSecret(const Context& ctx, const DeleteSecretRequest& request) = 0;
  virtual Result<ListSecretsResponse> ListSecrets(const Context& ctx, const ListSecretsRequest& request) = 0;
  virtual Result<RenameSecretResponse> RenameSecret(const Context& ctx, const RenameSecretRequest& request) = 0;
  virtual Result<GetAllSecretsResponse> GetAllSecrets(const Context& ctx) = 0;
};

}  // namespace lumeris::secretsmanagerplugin

#pragma once

#include <memory>

#include "pkg/plugins/backendplugin/secretsmanagerplugin/secretsmanager.h"

namespace lumeris::grpc {
class Channel;
}

namespace lumeris::secretsmanagerplugin {

/// Asks the process of a secrets manager. Its errors are gRPC statuses.
class SecretsManagerGRPCClient final : public SecretsManagerPlugin {
 public:
  explicit SecretsManagerGRPCClient(std::shared_ptr<grpc::Channel> channel) : channel(std::move(channel)) {}

  Result<GetSecretResponse> GetSecret(const Context& ctx, const GetSecretRequest& request) override;
  Result<SetSecretResponse> SetSecret(const Context& ctx, const SetSecretRequest& request) override;
  Result<DeleteSecretResponse> DeleteSecret(const Context& ctx, const DeleteSecretRequest& request) override;
  Result<ListSecretsResponse> ListSecrets(const Context& ctx, const ListSecretsRequest& request) override;
  Result<RenameSecretResponse> RenameSecret(const Context& ctx, const RenameSecretRequest& request) override;
  Result<GetAllSecretsResponse> GetAllSecrets(const Context& ctx) override;

 private:
  const std::shared_ptr<grpc::Channel> channel;
};

}  // namespace lumeris::secretsmanagerplugin

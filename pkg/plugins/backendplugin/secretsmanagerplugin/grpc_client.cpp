#include "pkg/plugins/backendplugin/secretsmanagerplugin/grpc_client.h"

#include "base/grpc/channel.h"
#include "pkg/plugins/backendplugin/secretsmanagerplugin/secretsmanager.pb.h"

namespace lumeris::secretsmanagerplugin {
namespace {

namespace wire = ::secretsmanagerplugin;

template <class Message>
Message RequestFor(const Key& key) {
  Message message;
  wire::Key& descriptor = *message.mutable_keydescriptor();
  descriptor.set_orgid(key.OrgId);
  descriptor.set_namespace_(key.Namespace);
  descriptor.set_type(key.Type);
  return message;
}

Key KeyOf(const wire::Key& key) {
  return {.OrgId = key.orgid(), .Namespace = key.namespace_(), .Type = key.type()};
}

}  // namespace

Result<GetSecretResponse> SecretsManagerGRPCClient::GetSecret(const Context& ctx, const GetSecretRequest& request) {
  const auto message = RequestFor<wire::GetSecretRequest>(request.KeyDescriptor);
  const auto response =
      TRY(channel->Unary<wire::GetSecretResponse>(ctx, "/secretsmanagerplugin.SecretsManager/GetSecret", message));
  return GetSecretResponse{.UserFriendlyError = response.userfriendlyerror(),
                           .DecryptedValue = response.decryptedvalue(),
                           .Exists = response.exists()};
}

Result<SetSecretResponse> SecretsManagerGRPCClient::SetSecret(const Context& ctx, const SetSecretRequest& request) {
  auto message = RequestFor<wire::SetSecretRequest>(request.KeyDescriptor);
  message.set_value(request.Value);
  const auto response =
      TRY(channel->Unary<wire::SetSecretResponse>(ctx, "/secretsmanagerplugin.SecretsManager/SetSecret", message));
  return SetSecretResponse{.UserFriendlyError = response.userfriendlyerror()};
}

Result<DeleteSecretResponse> SecretsManagerGRPCClient::DeleteSecret(const Context& ctx,
                                                                    const DeleteSecretRequest& request) {
  const auto message = RequestFor<wire::DeleteSecretRequest>(request.KeyDescriptor);
  const auto response = TRY(
      channel->Unary<wire::DeleteSecretResponse>(ctx, "/secretsmanagerplugin.SecretsManager/DeleteSecret", message));
  return DeleteSecretResponse{.UserFriendlyError = response.userfriendlyerror()};
}

Result<ListSecretsResponse> SecretsManagerGRPCClient::ListSecrets(const Context& ctx,
                                                                  const ListSecretsRequest& request) {
  auto message = RequestFor<wire::ListSecretsRequest>(request.KeyDescriptor);
  message.set_allorganizations(request.AllOrganizations);
  const auto response =
      TRY(channel->Unary<wire::ListSecretsResponse>(ctx, "/secretsmanagerplugin.SecretsManager/ListSecrets", message));
  ListSecretsResponse answer{.UserFriendlyError = response.userfriendlyerror(), .Keys = {}};
  for (const wire::Key& key : response.keys()) {
    answer.Keys.push_back(KeyOf(key));
  }
  return answer;
}

Result<RenameSecretResponse> SecretsManagerGRPCClient::RenameSecret(const Context& ctx,
                                                                    const RenameSecretRequest& request) {
  auto message = RequestFor<wire::RenameSecretRequest>(request.KeyDescriptor);
  message.set_newnamespace(request.NewNamespace);
  const auto response = TRY(
      channel->Unary<wire::RenameSecretResponse>(ctx, "/secretsmanagerplugin.SecretsManager/RenameSecret", message));
  return RenameSecretResponse{.UserFriendlyError = response.userfriendlyerror()};
}

Result<GetAllSecretsResponse> SecretsManagerGRPCClient::GetAllSecrets(const Context& ctx) {
  const auto response = TRY(channel->Unary<wire::GetAllSecretsResponse>(
      ctx, "/secretsmanagerplugin.SecretsManager/GetAllSecrets", wire::GetAllSecretsRequest()));
  GetAllSecretsResponse answer{.UserFriendlyError = response.userfriendlyerror(), .Items = {}};
  for (const wire::Item& item : response.items()) {
    answer.Items.push_back({.Key = KeyOf(item.key()), .Value = item.value()});
  }
  return answer;
}

}  // namespace lumeris::secretsmanagerplugin

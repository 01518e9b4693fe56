/*
 * Fakes the secrets plug-in for tests: one object plays the manager, the plug-in and its client,
 * and keeps the secrets in a map. Tests steer it through its public fields, and each client call
 * passes through `Answer`, which may refuse it before the map is touched. `Restart` rebuilds the
 * server's side around the same plug-in and stored values.
 */
#include "pkg/services/secrets/kvstore/testkit/fixture.h"

namespace lumeris::secrets::kvstore::testkit {
namespace {

/// The test owns the plug-in, and outlasts all who hold it.
std::shared_ptr<MemoryPlugin> Borrowed(const MemoryPlugin* plugin) {
  // The aliasing constructor with an empty owner: nothing is counted or deleted, and a null
  // `plugin` gives a pointer that tests as false. The cast is needed because const getters hand
  // out a mutable interface.
  return {std::shared_ptr<void>(), const_cast<MemoryPlugin*>(plugin)};
}

}  // namespace

std::shared_ptr<plugins::SecretsPlugin> MemoryPlugin::SecretsManager(const Context&) const {
  return Borrowed(Installed ? this : nullptr);
}

std::shared_ptr<protocol::SecretsManagerPlugin> MemoryPlugin::SecretsManager() const {
  return Borrowed(Running ? this : nullptr);
}

Result<> MemoryPlugin::Start(const Context&) {
  Starts++;
  // `Run` sets `Running` and succeeds, `Fail` returns an error, and `GiveNoClient` succeeds with
  // `Running` false, so that the client is null.
  Running = Starting == OnStart::Run;
  return Starting == OnStart::Fail ? errors::New("no such executable") : Result<>();
}

Result<> MemoryPlugin::Stop(const Context&) {
  Running = false;
  return {};
}

template <class Response, class Work>
Result<Response> MemoryPlugin::Answer(const Context& ctx, std::string_view call, const Work& work) {
  // Noted before the objection, so refused calls leave their deadline too.
  Deadlines.insert(ctx.Deadline());
  Response response;
  // An error from `Objection` fails the call itself; a text makes a successful answer that carries
  // it, and `work` is skipped.
  response.UserFriendlyError = TRY(Objection(call));
  if (response.UserFriendlyError.empty()) {
    work(response);
  }
  return response;
}

Result<protocol::GetSecretResponse> MemoryPlugin::GetSecret(const Context& ctx,
                                                            const protocol::GetSecretRequest& request) {
  return Answer<protocol::GetSecretResponse>(ctx, "GetSecret", [&](auto& response) {
    response.Exists = Held.contains(request.KeyDescriptor);
    response.DecryptedValue = response.Exists ? Held.at(request.KeyDescriptor) : "";
  });
}

Result<protocol::SetSecretResponse> MemoryPlugin::SetSecret(const Context& ctx,
                                                            const protocol::SetSecretRequest& request) {
  return Answer<protocol::SetSecretResponse>(ctx, "SetSecret",
                                             [&](auto&) { Held[request.KeyDescriptor] = request.Value; });
}

Result<protocol::DeleteSecretResponse> MemoryPlugin::DeleteSecret(const Context& ctx,
                                                                  const protocol::DeleteSecretRequest& request) {
  return Answer<protocol::DeleteSecretResponse>(ctx, "DeleteSecret", [&](auto&) { Held.erase(request.KeyDescriptor); });
}

Result<protocol::ListSecretsResponse> MemoryPlugin::ListSecrets(const Context& ctx,
                                                                const protocol::ListSecretsRequest& request) {
  const protocol::Key& wanted = request.KeyDescriptor;
  return Answer<protocol::ListSecretsResponse>(ctx, "ListSecrets", [&](auto& response) {
    for (const auto& [key, value] : Held) {
      // With `AllOrganizations` the key's own `OrgId` is compared with itself, so only namespace
      // and type decide.
      if (key == protocol::Key{request.AllOrganizations ? key.OrgId : wanted.OrgId, wanted.Namespace, wanted.Type}) {
        response.Keys.push_back(key);
      }
    }
  });
}

Result<protocol::RenameSecretResponse> MemoryPlugin::RenameSecret(const Context& ctx,
                                                                  const protocol::RenameSecretRequest& request) {
  return Answer<protocol::RenameSecretResponse>(ctx, "RenameSecret", [&](auto&) {
    // Taken out before it is put back, so a rename to the same namespace keeps the secret. An
    // unknown key isn't an error, and a secret already at the new address is overwritten.
    if (const auto moved = Held.extract(request.KeyDescriptor)) {
      Held[{moved.key().OrgId, request.NewNamespace, moved.key().Type}] = moved.mapped();
    }
  });
}

Result<protocol::GetAllSecretsResponse> MemoryPlugin::GetAllSecrets(const Context& ctx) {
  return Answer<protocol::GetAllSecretsResponse>(ctx, "GetAllSecrets", [&](auto& response) {
    for (const auto& [key, value] : Held) {
      response.Items.push_back({key, value});
    }
  });
}

Result<> SecretsStoreTest::Restart() {
  // Dropped first because it was built on `*remote`, which `emplace` destroys. The new
  // `RemotePlugin` begins with an unused latch, while `Held` and `Starts` carry over.
  served.reset();
  plugin.Running = false;
  remote.emplace(around.Cfg, &plugin, *values);
  served = TRY(ProvideService(store, *secrets.Service, *remote, features, around.Clock));
  return {};
}

}  // namespace lumeris::secrets::kvstore::testkit

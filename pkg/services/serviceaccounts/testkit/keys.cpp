/*
 * Creates accounts, tokens and plain keys for tests through the console's real stores. For a key
 * or token, a secret is generated first, only its hash is stored, and the secret is returned
 * beside the id of the new row. Any failure ends in `MUST`.
 */
#include "pkg/services/serviceaccounts/testkit/keys.h"

#include "pkg/components/apikeygenprefixed/apikeygenprefixed.h"
#include "pkg/services/serviceaccounts/store.h"

namespace lumeris::testkit {

// Leaves `IsDisabled` absent. The empty context carries no deadline or transaction of the caller.
int64_t NewServiceAccount(const Console& console, const std::string& name, std::string_view role, int64_t orgID) {
  const serviceaccounts::CreateServiceAccountForm form{.Name = name, .Role = roletype::RoleType(role)};
  return MUST(console.Services().ServiceAccountStore->CreateServiceAccount({}, orgID, form)).Id;
}

IssuedKey NewToken(const Console& console, int64_t serviceAccountID, const std::string& name, int64_t secondsToLive,
                   int64_t orgID) {
  const apikeygen::GeneratedKey generated = apikeygenprefixed::New("sa");
  const apikey::APIKey row = MUST(console.Services().ServiceAccountStore->AddServiceAccountToken(
      {}, serviceAccountID,
      {.Name = name, .OrgId = orgID, .Key = generated.HashedKey, .SecondsToLive = secondsToLive}));
  // The secret must be handed on here, as the row has only the hash.
  return {row.Id, generated.ClientSecret};
}

IssuedKey NewPlainKey(const Console& console, const std::string& name, std::string_view role, int64_t secondsToLive,
                      int64_t orgID) {
  // The organisation and name go into the generated key as well as into the row below, so both
  // places must get the same values.
  const apikeygen::GeneratedKey generated = apikeygen::New(orgID, name);
  const apikey::APIKey row = MUST(console.Services().APIKeys->AddAPIKey({}, {.Name = name,
                                                                             .Role = roletype::RoleType(role),
                                                                             .OrgId = orgID,
                                                                             .Key = generated.HashedKey,
                                                                             .SecondsToLive = secondsToLive}));
  return {row.Id, generated.ClientSecret};
}

}  // namespace lumeris::testkit

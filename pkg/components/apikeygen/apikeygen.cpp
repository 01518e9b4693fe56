#include "pkg/components/apikeygen/apikeygen.h"

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/json/json.h"
#include "pkg/util/encoding.h"

namespace lumeris::apikeygen {
namespace {

constexpr size_t KeyLength = 32;

std::string Hash(const ApiKeyJson& key) {
  return util::EncodePassword(key.Key, key.Name);
}

}  // namespace

DESCRIBE(ApiKeyJson, FIELD(Key, .json = "k"), FIELD(Name, .json = "n"), FIELD(OrgId, .json = "id"));

GeneratedKey New(int64_t orgId, std::string_view name) {
  const ApiKeyJson key{.Key = util::GetRandomString(KeyLength), .Name = std::string(name), .OrgId = orgId};
  const std::string text = MUST(json::Marshal(key));
  return {.HashedKey = Hash(key), .ClientSecret = crypto::Base64Encode(text)};
}

Result<ApiKeyJson> Decode(std::string_view clientSecret) {
  const std::string text = TRY_OR(crypto::Base64Decode(clientSecret), ErrInvalidApiKey);
  return TRY_OR(json::Unmarshal<ApiKeyJson>(text), ErrInvalidApiKey);
}

bool IsValid(const ApiKeyJson& key, std::string_view hashedKey) {
  return crypto::ConstantTimeEqual(Hash(key), hashedKey);
}

}  // namespace lumeris::apikeygen

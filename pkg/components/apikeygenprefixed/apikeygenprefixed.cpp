#include "pkg/components/apikeygenprefixed/apikeygenprefixed.h"

#include <bit>

#include "base/crypto/hash.h"
#include "base/text/strings.h"
#include "pkg/util/encoding.h"

namespace lumeris::apikeygenprefixed {
namespace {

constexpr size_t SecretLength = 32;

}  // namespace

std::string PrefixedKey::CalculateChecksum() const {
  const uint32_t checksum = crypto::Crc32(text::Concat(Prefix, ServiceID, "_", Secret));
  return text::Format("%08x", std::byteswap(checksum));  // The lowest byte comes first.
}

std::string PrefixedKey::Hash() const {
  return util::EncodePassword(Secret, Checksum);
}

std::string PrefixedKey::String() const {
  return text::Concat(Prefix, ServiceID, "_", Secret, "_", Checksum);
}

apikeygen::GeneratedKey New(std::string_view serviceID) {
  PrefixedKey key{.ServiceID = std::string(serviceID), .Secret = util::GetRandomString(SecretLength)};
  key.Checksum = key.CalculateChecksum();
  return {.HashedKey = key.Hash(), .ClientSecret = key.String()};
}

Result<PrefixedKey> Decode(std::string_view token) {
  if (!text::ConsumePrefix(token, Prefix) || text::Count(token, "_") != 2) {
    return errors::Of(ErrInvalidApiKey{});
  }
  const std::vector<std::string> parts = text::Split(token, "_");
  PrefixedKey key{.ServiceID = parts[0], .Secret = parts[1], .Checksum = parts[2]};
  if (key.Checksum != key.CalculateChecksum()) {
    return errors::Of(ErrInvalidApiKey{});
  }
  return key;
}

}  // namespace lumeris::apikeygenprefixed

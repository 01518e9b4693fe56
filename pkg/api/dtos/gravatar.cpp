#include "pkg/api/dtos/gravatar.h"

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/text/ascii.h"
#include "base/text/unicode.h"
#include "pkg/setting/cfg.h"

namespace lumeris::dtos {

std::string GetGravatarUrl(const setting::Cfg& cfg, std::string_view email) {
  if (cfg.DisableGravatar) {
    return cfg.AppSubURL + "/public/img/user_profile.png";
  }
  const std::optional<std::string> hash = GetGravatarHash(email);
  return hash ? cfg.AppSubURL + "/avatar/" + crypto::HexEncode(*hash) : "";
}

std::string GetGravatarUrlWithDefault(const setting::Cfg& cfg, std::string_view email, std::string_view name) {
  if (!email.empty()) {
    return GetGravatarUrl(cfg, email);
  }
  std::string mailbox(name);
  std::erase_if(mailbox, std::not_fn(text::IsAsciiAlphanumeric));
  return GetGravatarUrl(cfg, mailbox + "@localhost");
}

std::optional<std::string> GetGravatarHash(std::string_view email) {
  if (email.empty()) {
    return std::nullopt;
  }
  return crypto::Digest(crypto::Algorithm::Md5, text::ToLower(email));
}

}  // namespace lumeris::dtos

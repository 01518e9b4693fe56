/*
 * Joins a request's path to a base address in percent form, so an escaped slash in the base stays
 * escaped, and carries the raw query over.
 */
#include "proxy/forwarding/target_url.h"

#include "base/text/strings.h"

namespace lumeris::forwarding {

Result<url::URL> TargetURL(std::string_view base, std::string_view path, std::string_view rawQuery) {
  url::URL target = TRY(url::Parse(base));
  const std::string basePath = target.EscapedPath();
  // A slash is added only where the base lacks one: "/b" and "/b/" both turn "c" into "/b/c".
  TRY(target.SetEscapedPath(
      text::Concat(basePath, basePath.ends_with('/') ? "" : "/", url::Escape(path, url::Component::Path))));
  target.RawQuery = rawQuery;
  return target;
}

}  // namespace lumeris::forwarding

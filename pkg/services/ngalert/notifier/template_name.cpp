/*
 * Accepts only names that are a single path element, so that joining one to a folder gives an
 * entry directly inside it.
 */
#include "pkg/services/ngalert/notifier/template_name.h"

#include "base/text/path.h"

namespace lumeris::ngalert::notifier {

Result<> CheckTemplateName(std::string_view name) {
  constexpr size_t LongestName = 255;
  const bool isOneElement = !name.empty() && name != "/" && name == path::Base(name);
  // The limit counts bytes, not characters: 128 letters of two bytes each make 256 and are
  // refused.
  if (!isOneElement || name == "." || name == ".." || name.size() > LongestName || name.contains('\0')) {
    return errors::Format("template file name '%s' is not valid", name);
  }
  return {};
}

}  // namespace lumeris::ngalert::notifier

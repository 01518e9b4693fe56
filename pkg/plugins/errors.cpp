/*
 * Puts the payloads of plug-in errors into words, and the status of a signature into a code.
 */
#include "pkg/plugins/errors.h"

#include "base/text/format.h"

namespace lumeris::plugins {

std::string NotFoundError::Text() const {
  return text::Format("plugin with ID '%s' not found", PluginID);
}

std::string DuplicateError::Text() const {
  return text::Format("plugin with ID '%s' already exists in '%s'", PluginID, ExistingPluginDir);
}

std::string SignatureError::Text() const {
  if (SignatureStatus == SignatureInvalid) {
    return text::Format("plugin '%s' has an invalid signature", PluginID);
  }
  if (SignatureStatus == SignatureModified) {
    return text::Format("plugin '%s' has an modified signature", PluginID);
  }
  if (SignatureStatus == SignatureUnsigned) {
    return text::Format("plugin '%s' has no signature", PluginID);
  }
  // A valid or internal signature is no failure and has no text. A status that no branch knows
  // still gets one, below.
  if (SignatureStatus.IsValid() || SignatureStatus.IsInternal()) {
    return "";
  }
  return text::Format("plugin '%s' has an unknown signature state", PluginID);
}

// Unlike `Text`, this doesn't single out an unknown status: it gives "" just as for a valid one.
std::string SignatureError::AsErrorCode() const {
  if (SignatureStatus == SignatureInvalid) {
    return "signatureInvalid";
  }
  if (SignatureStatus == SignatureModified) {
    return "signatureModified";
  }
  return SignatureStatus == SignatureUnsigned ? "signatureMissing" : "";
}

}  // namespace lumeris::plugins

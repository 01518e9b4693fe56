#pragma once

#include <string_view>
#include <vector>

namespace lumeris::net {

/// One block of a PEM text (RFC 7468). The views point into that text.
struct PEMBlock {
  std::string_view Type;    ///< "CERTIFICATE", "PRIVATE KEY".
  bool HasHeaders = false;  ///< Lines such as "Proc-Type: 4,ENCRYPTED" before the content.
  std::string_view Text;    ///< From "-----BEGIN" to the end of the closing line.
};

/// The blocks in order, whatever they hold. Text outside of them, and a block without its closing line, is skipped.
std::vector<PEMBlock> SplitPEM(std::string_view text);

}  // namespace lumeris::net

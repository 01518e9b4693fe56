#pragma once

#include <string>
#include <string_view>

namespace lumeris::text {

/// Characters above U+FFFF become two units; each byte that is no UTF-8 becomes U+FFFD.
std::string ToUTF16LE(std::string_view text);

/// An unpaired surrogate becomes U+FFFD. A last byte without its other half is left out.
std::string FromUTF16LE(std::string_view bytes);
/// Adds to `out`, so that its memory can be used again.
void AppendFromUTF16LE(std::string_view bytes, std::string& out);

}  // namespace lumeris::text

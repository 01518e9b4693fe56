#pragma once

#include <string>
#include <string_view>

namespace lumeris::text {

/// Makes a text safe as the content of an HTML element or of a quoted attribute: & < > " ' become &amp; &lt; &gt;
/// &#34; &#39;. That is not enough inside a script, a style or a URL.
std::string EscapeHtml(std::string_view text);
void AppendEscapedHtml(std::string& out, std::string_view text);

}  // namespace lumeris::text

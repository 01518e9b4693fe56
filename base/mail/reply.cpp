/*
 * Cuts SMTP replies, of one or more lines, off the front of the bytes received so far. It keeps no
 * state between calls: an incomplete reply is read again from its start once more bytes are there.
 */
#include "base/mail/reply.h"

#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::mail {
namespace {

constexpr size_t CodeLength = 3;

/// 0 for a line that does not begin as those of a reply do.
int CodeOf(std::string_view line) {
  // `substr` shortens itself at the end of the line, so "25" fails by its size. "250" alone is
  // well formed, "2500" is not, and "000" counts as malformed too.
  const std::string_view digits = line.substr(0, CodeLength);
  const std::string_view separator = line.substr(digits.size(), 1);
  const bool wellFormed = digits.size() == CodeLength && text::IsAsciiDigits(digits) &&
                          (separator.empty() || separator == " " || separator == "-");
  return wellFormed ? static_cast<int>(text::ParseIntClamped(digits)) : 0;
}

}  // namespace

std::string Reply::Text() const {
  return text::Format("%d %s", Code, text::Join(Lines, " "));
}

Result<std::optional<Reply>> TakeReply(std::string_view& input) {
  Reply reply;
  const std::string_view allowed = input.substr(0, MaxReplySize);
  for (size_t start = 0, end = 0; (end = allowed.find('\n', start)) != std::string_view::npos; start = end + 1) {
    const std::string_view line = text::TrimSuffix(allowed.substr(start, end - start), "\r");
    const int code = CodeOf(line);
    if (code == 0 || (!reply.Lines.empty() && code != reply.Code)) {
      return errors::Format("smtp: invalid reply %q", line.substr(0, 100));
    }
    reply.Code = code;
    const std::string_view rest = line.substr(CodeLength);
    reply.Lines.emplace_back(rest.empty() ? rest : rest.substr(1));
    // A '-' after the code announces another line. "250-a\r\n250 b\r\n" gives the lines "a" and
    // "b" and takes 14 bytes; until the last line is found, `input` stays untouched.
    if (!rest.starts_with('-')) {
      input.remove_prefix(end + 1);
      return reply;
    }
  }
  // A reply that ends on the last allowed byte has been returned above. Here the limit is used up
  // without an end.
  if (allowed.size() == MaxReplySize) {
    return errors::New("smtp: the reply is too long");
  }
  return std::nullopt;
}

}  // namespace lumeris::mail

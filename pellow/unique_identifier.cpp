/*
 * Turns a column value into the 16 bytes of an identifier, and those bytes into text. The array
 * holds the bytes in the order in which String prints them, so Scan reorders what a server sends
 * but takes the digits of a text as they stand. Each check comes before the first write, so a
 * failed Scan leaves the earlier value in place.
 */
#include "pellow/unique_identifier.h"

#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/text/ascii.h"
#include "base/text/strings.h"

namespace lumeris::pellow {

Result<> UniqueIdentifier::Scan(const sql::Value& column) {
  const std::string& content = column.Text();
  if (column.Kind() == sql::Kind::Bytes) {
    if (content.size() != GuidSize) {
      return errors::New("mssql: invalid UniqueIdentifier length");
    }
    std::ranges::copy(content, bytes.begin());
    // The groups are 4, 2 and 2 bytes long: 33 22 11 44 becomes 44 11 22 33. The last eight bytes
    // stay as sent.
    std::reverse(bytes.begin(), bytes.begin() + 4);
    std::reverse(bytes.begin() + 4, bytes.begin() + 6);
    std::reverse(bytes.begin() + 6, bytes.begin() + 8);
    return {};
  }
  if (column.Kind() == sql::Kind::Text) {
    // String gives 36 characters whatever the bytes are: 32 digits and four dashes.
    if (content.size() != String().size()) {
      return errors::New("mssql: invalid UniqueIdentifier string length");
    }
    const Result<std::string> decoded = crypto::HexDecode(text::ReplaceAll(content, "-", ""));
    // Digits alone can fill the 36 characters and would decode to 18 bytes, too many for the
    // array, so the decoded size is checked as well.
    if (!decoded.Ok() || decoded->size() != GuidSize) {
      return errors::New("mssql: invalid UniqueIdentifier text");
    }
    std::ranges::copy(*decoded, bytes.begin());
    return {};
  }
  return errors::Format("mssql: cannot convert %s to UniqueIdentifier", sql::KindName(column.Kind()));
}

std::string UniqueIdentifier::String() const {
  std::string text;
  for (size_t i = 0; i < bytes.size(); ++i) {
    // Dashes before these bytes give groups of 8, 4, 4, 4 and 12 digits.
    if (i == 4 || i == 6 || i == 8 || i == 10) {
      text += '-';
    }
    text += text::UpperHexDigit(bytes[i] >> 4U);
    text += text::UpperHexDigit(bytes[i]);
  }
  return text;
}

}  // namespace lumeris::pellow

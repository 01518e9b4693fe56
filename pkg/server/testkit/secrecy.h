#pragma once

#include <string>
#include <vector>

namespace lumeris::testkit {

class Console;
class LogCapture;

/// Fails the test when one of the texts is in the log or anywhere in the database: as it is, escaped for a URL, in
/// base64 or in hexadecimal digits.
void ExpectKeptSecret(const std::vector<std::string>& secrets, const Console& console, const LogCapture& log);

}  // namespace lumeris::testkit

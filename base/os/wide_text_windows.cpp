/*
 * Converts between UTF-8 and UTF-16 with two calls each: one without a buffer, which tells the
 * length, and one that fills a string of that length.
 */
#include <windows.h>

#include "base/os/wide_text.h"

namespace lumeris::os {

std::wstring ToWide(std::string_view text) {
  // With the length given, no terminating null is counted.
  const int size = static_cast<int>(text.size());
  std::wstring wide(MultiByteToWideChar(CP_UTF8, 0, text.data(), size, nullptr, 0), L'\0');
  MultiByteToWideChar(CP_UTF8, 0, text.data(), size, wide.data(), static_cast<int>(wide.size()));
  return wide;
}

std::string FromWide(std::wstring_view text) {
  const int size = static_cast<int>(text.size());
  std::string narrow(WideCharToMultiByte(CP_UTF8, 0, text.data(), size, nullptr, 0, nullptr, nullptr), '\0');
  WideCharToMultiByte(CP_UTF8, 0, text.data(), size, narrow.data(), static_cast<int>(narrow.size()), nullptr, nullptr);
  return narrow;
}

}  // namespace lumeris::os

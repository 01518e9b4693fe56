#pragma once

#include <string>
#include <string_view>

/// What a "User-Agent" field says, by the rules of uap-core, which are built into the program. Each function compiles
/// its rules when it is first called, in a fraction of a second, and keeps them. Safe to use from any thread.
namespace lumeris::useragent {

/// The family of whatever no rule recognises.
inline constexpr std::string_view Other = "Other";

/// A part of the version that is not known is empty.
struct Product {
  std::string Family;
  std::string Major;
  std::string Minor;
};

Product ParseBrowser(std::string_view userAgent);
Product ParseOS(std::string_view userAgent);

/// The device's family, such as "iPhone".
std::string ParseDevice(std::string_view userAgent);

}  // namespace lumeris::useragent

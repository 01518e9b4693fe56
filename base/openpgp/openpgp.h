#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/errors/result.h"

/// Signed texts in the OpenPGP format (RFC 4880).
namespace lumeris::openpgp {

inline constexpr errors::Named ErrNoMessage{"no clear-signed message"};

/// Public keys that signatures are checked with. Safe to use from any thread.
class Keyring {
 public:
  /// Of an armoured text, which holds one key or more.
  static Result<Keyring> Read(std::string_view armoured);

  Keyring(Keyring&&) noexcept;
  Keyring& operator=(Keyring&&) noexcept;
  ~Keyring();

  /// The text of the first clear-signed message in a document, if one of the keys has signed it, without spaces at the
  /// ends of lines. What is wrong with a damaged message the library also writes to standard error.
  Result<std::string> Verify(std::string_view document) const;

 private:
  struct State;

  explicit Keyring(std::unique_ptr<State> state);

  std::unique_ptr<State> state;
};

}  // namespace lumeris::openpgp

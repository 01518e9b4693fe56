/*
 * Builds and words the error of a failed network operation, and recognises errors that mean time
 * ran out.
 */
#include "base/net/errors.h"

#include "base/context/context.h"
#include "base/net/shown_address.h"

namespace lumeris::net {

std::string OpError::Text() const {
  return text::Format("%s %s%s%s: %s", Op, Net, Addr.empty() ? "" : " ", Addr, Err.Text());
}

Error NewOpError(std::string_view operation, std::string_view network, std::string_view address, Error cause) {
  // The prefix covers "unixgram" too; socket paths stay as given.
  if (!network.starts_with("unix")) {
    address = ShownAddress(address);
  }
  return errors::Of(OpError{std::string(operation), std::string(network), std::string(address), std::move(cause)});
}

bool IsTimeout(const Error& error) {
  return error.Is(ErrTimeout) || error.Is(ErrDeadlineExceeded);
}

}  // namespace lumeris::net

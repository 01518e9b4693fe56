#pragma once

#include <string_view>

#include "base/errors/error.h"

namespace lumeris::wiring {

/// A pointer to a service that an earlier step of the wiring has built. Using it before that throws with the
/// service's name; only a test for `bool` is allowed then.
template <class Service>
class Slot {
 public:
  explicit constexpr Slot(std::string_view name) : name(name) {}

  Slot& operator=(Service* built) {
    service = built;
    return *this;
  }

  explicit operator bool() const { return service != nullptr; }
  operator Service*() const { return Built(); }  // NOLINT(google-explicit-constructor): used like a pointer.
  Service* operator->() const { return Built(); }
  Service& operator*() const { return *Built(); }

 private:
  Service* Built() const {
    if (!service) {
      errors::Fail("the wiring uses %s, which no step before has built", name);
    }
    return service;
  }

  std::string_view name;
  Service* service = nullptr;
};

}  // namespace lumeris::wiring

/// Declares a slot as a member, empty at first: SERVICE(team::Service, Teams);
#define SERVICE(type, name)            \
  ::lumeris::wiring::Slot<type> name { \
    #name                              \
  }

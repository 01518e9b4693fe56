#pragma once

#include "base/errors/result.h"

// Libraries that the program isn't linked with: they and those behind them would cost every start milliseconds and
// every process megabytes, and hardly any process needs them.

/// Gives a struct a member for each function that a macro lists.
///
///   #define FUNCTIONS(Each) Each(cos) Each(sin)
///   struct Library {
///     LIBRARY_FUNCTIONS(FUNCTIONS)
///   };
///   const Library& library = *TRY(os::FunctionsOf<Library>("libm.so.6"));
///   library.cos(1);
#define LIBRARY_FUNCTIONS(list)                                        \
  ::lumeris::Result<> FindAll(const char* file) {                      \
    const auto loaded = TRY(::lumeris::os::SharedLibrary::Load(file)); \
    list(FIND_LIBRARY_FUNCTION);                                       \
    return {};                                                         \
  }                                                                    \
  list(LIBRARY_FUNCTION)
#define LIBRARY_FUNCTION(name) decltype(&::name) name = nullptr;
#define FIND_LIBRARY_FUNCTION(name) TRY(loaded.Find(#name, name));

namespace lumeris::os {

/// A library that has been loaded, and stays.
class SharedLibrary {
 public:
  static Result<SharedLibrary> Load(const char* file);

  template <class Function>
  Result<> Find(const char* name, Function*& function) const {
    function = reinterpret_cast<Function*>(TRY(AddressOf(name)));
    return {};
  }

 private:
  explicit SharedLibrary(void* handle) : handle(handle) {}

  Result<void*> AddressOf(const char* name) const;

  void* handle;
};

/// The first call loads the library, and calls `prepare`.
template <class Functions>
Result<const Functions*> FunctionsOf(const char* file, Result<> (Functions::*prepare)() const = nullptr) {
  static const Result<Functions> loaded = [&]() -> Result<Functions> {
    Functions functions;
    TRY(functions.FindAll(file));
    if (prepare != nullptr) {
      TRY((functions.*prepare)());
    }
    return functions;
  }();
  if (!loaded) {
    return loaded.Err();
  }
  return &*loaded;
}

}  // namespace lumeris::os

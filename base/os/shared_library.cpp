#include "base/os/shared_library.h"

#include <dlfcn.h>

namespace lumeris::os {

Result<SharedLibrary> SharedLibrary::Load(const char* file) {
  void* handle = dlopen(file, RTLD_NOW | RTLD_LOCAL);
  if (handle == nullptr) {
    return errors::New(dlerror());
  }
  return SharedLibrary(handle);
}

Result<void*> SharedLibrary::AddressOf(const char* name) const {
  void* address = dlsym(handle, name);
  if (address == nullptr) {
    return errors::New(dlerror());
  }
  return address;
}

}  // namespace lumeris::os

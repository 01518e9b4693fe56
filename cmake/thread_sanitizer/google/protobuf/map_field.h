#pragma once

// Stands before the library's header of this name when SAN=thread. That one adds a member to map fields under the
// sanitizer, and messages would then have another layout than the system's libprotobuf was compiled with.

#include <version>  // The standard library must still learn of the sanitizer.

#pragma push_macro("__SANITIZE_THREAD__")
#undef __SANITIZE_THREAD__
#include_next <google/protobuf/map_field.h>
#pragma pop_macro("__SANITIZE_THREAD__")

#pragma once

#include <string>

#include "base/errors/result.h"

namespace lumeris::alertmanager::cluster {
class State;
}

namespace lumeris::alertmanager::replica {

// Where a state has no file, its path is empty.

/// What was written last; empty if that has not happened yet.
Result<std::string> ReadSnapshot(const std::string& path);

/// Replaces the file at once and whole, and returns its size.
Result<size_t> WriteSnapshot(const std::string& path, const cluster::State& state);

}  // namespace lumeris::alertmanager::replica

#pragma once

#include <map>
#include <set>
#include <string>

namespace lumeris::cue::testkit {

/// What an independent evaluator says of a package: the top-level fields of "main.cue" that are faulty, not merely
/// incomplete. The files are those of its module, by their paths.
std::set<std::string> FaultyFields(const std::map<std::string, std::string>& module);

}  // namespace lumeris::cue::testkit

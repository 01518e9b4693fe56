#pragma once

#include <cstdint>
#include <vector>

#include "base/errors/result.h"

// clang-format off
namespace lumeris {
namespace hub { class Node; }
namespace managedstream { struct ManagedChannel; class Runner; }
}  // namespace lumeris
// clang-format on

/// What the servers of a cluster ask each other.
namespace lumeris::survey {

/// Puts the managed channels of all servers together. Safe to use from any thread.
class Caller {
 public:
  Caller(managedstream::Runner& managedStreamRunner, hub::Node& node)
      : managedStreamRunner(managedStreamRunner), node(node) {}

  /// Lets this server answer. Once, as `hub::Node::AnswerSurveys`.
  Result<> SetupHandlers();

  /// In the order of their names. Fails when a server hasn't answered after a second.
  Result<std::vector<managedstream::ManagedChannel>> CallManagedStreams(int64_t orgID);

 private:
  managedstream::Runner& managedStreamRunner;
  hub::Node& node;
};

}  // namespace lumeris::survey

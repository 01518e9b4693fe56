#include "pkg/expr/graph.h"

#include <algorithm>
#include <map>
#include <queue>

#include "base/json/value.h"

namespace lumeris::expr {
namespace {

/// From each node to those that read its values.
using Edges = std::vector<std::vector<size_t>>;

bool IsClassic(const Node& node) {
  const auto* command = std::get_if<CMDNode>(&node.Kind);
  return command != nullptr && command->CMDType == CommandType::ClassicConditions;
}

Result<> CheckEdge(const Node& needed, const Node& reader) {
  if (&needed == &reader) {
    return errors::Format("expression '%v' cannot reference itself. Must be query or another expression", reader.RefID);
  }
  if (IsClassic(reader) && !std::holds_alternative<DSNode>(needed.Kind)) {
    return errors::Format("only data source queries may be inputs to a classic condition, %v is a %v", needed.RefID,
                          "Expression");
  }
  if (IsClassic(needed)) {
    return errors::Format("classic conditions may not be the input for other expressions, but %v is the input for %v",
                          needed.RefID, reader.RefID);
  }
  return {};
}

Result<Edges> BuildGraphEdges(const std::vector<Node>& nodes) {
  std::map<std::string_view, size_t> registry;
  for (size_t i = 0; i < nodes.size(); ++i) {
    registry[nodes[i].RefID] = i;
  }
  Edges edges(nodes.size());
  for (size_t i = 0; i < nodes.size(); ++i) {
    const auto* command = std::get_if<CMDNode>(&nodes[i].Kind);
    if (command == nullptr) {
      continue;
    }
    for (const std::string& refID : command->Command->NeedsVars()) {
      const auto needed = registry.find(refID);
      if (needed == registry.end()) {
        return errors::Format("unable to find dependent node '%v'", refID);
      }
      TRY(CheckEdge(nodes[needed->second], nodes[i]));
      edges[needed->second].push_back(i);
    }
  }
  return edges;
}

/// Appends all that can be reached from `start` and was not visited before, each node after those to which it leads.
void Visit(const Edges& edges, size_t start, std::vector<bool>& visited, std::vector<size_t>& order) {
  struct Step {
    size_t Node;
    size_t Next;
  };
  std::vector<Step> path;
  const auto enter = [&](size_t node) {
    if (!visited[node]) {
      visited[node] = true;
      path.push_back({node, 0});
    }
  };
  enter(start);
  while (!path.empty()) {
    Step& step = path.back();
    if (step.Next < edges[step.Node].size()) {
      enter(edges[step.Node][step.Next++]);
    } else {
      order.push_back(step.Node);
      path.pop_back();
    }
  }
}

/// The groups of nodes that all need each other.
std::vector<std::vector<size_t>> CyclicComponents(const Edges& edges) {
  std::vector<bool> visited(edges.size());
  std::vector<size_t> order;
  Edges reversed(edges.size());
  for (size_t i = 0; i < edges.size(); ++i) {
    Visit(edges, i, visited, order);
    for (const size_t next : edges[i]) {
      reversed[next].push_back(i);
    }
  }
  visited.assign(edges.size(), false);
  std::vector<std::vector<size_t>> components;
  for (auto node = order.rbegin(); node != order.rend(); ++node) {
    std::vector<size_t> component;
    Visit(reversed, *node, visited, component);
    if (component.size() > 1) {
      std::ranges::sort(component);
      components.push_back(std::move(component));
    }
  }
  std::ranges::sort(components);
  return components;
}

Error CycleError(const std::vector<Node>& nodes, const Edges& edges) {
  size_t count = 0;
  std::vector<std::vector<std::string>> components;
  for (const std::vector<size_t>& component : CyclicComponents(edges)) {
    count += component.size();
    std::vector<std::string>& refIDs = components.emplace_back();
    std::ranges::transform(component, std::back_inserter(refIDs), [&](size_t node) { return nodes[node].RefID; });
  }
  if (count > 10) {
    return errors::Format("topo: no topological ordering: %d nodes in %d cyclic components", count, components.size());
  }
  return errors::Format("topo: no topological ordering: cyclic components: %v", json::Value(components).String());
}

Result<DataPipeline> BuildExecutionOrder(std::vector<Node> nodes, const Edges& edges) {
  std::vector<size_t> missing(nodes.size());
  for (const std::vector<size_t>& readers : edges) {
    for (const size_t reader : readers) {
      ++missing[reader];
    }
  }
  std::priority_queue<size_t, std::vector<size_t>, std::greater<>> ready;
  for (size_t i = 0; i < nodes.size(); ++i) {
    if (missing[i] == 0) {
      ready.push(i);
    }
  }
  std::vector<size_t> order;
  while (!ready.empty()) {
    const size_t node = ready.top();
    ready.pop();
    order.push_back(node);
    for (const size_t reader : edges[node]) {
      if (--missing[reader] == 0) {
        ready.push(reader);
      }
    }
  }
  if (order.size() < nodes.size()) {
    return CycleError(nodes, edges);
  }
  DataPipeline pipeline;
  for (const size_t node : order) {
    pipeline.push_back(std::move(nodes[node]));
  }
  return pipeline;
}

/// The nodes of all queries but those whose reference id a later query has.
Result<std::vector<Node>> BuildNodes(const Request& request) {
  std::map<std::string_view, const Query*> latest;
  for (const Query& query : request.Queries) {
    latest[query.RefID] = &query;
  }
  std::vector<Node> nodes;
  for (const Query& query : request.Queries) {
    Node node = TRY(BuildNode(request, query));
    if (latest[query.RefID] == &query) {
      nodes.push_back(std::move(node));
    }
  }
  return nodes;
}

}  // namespace

Result<DataPipeline> BuildPipeline(const Request& request) {
  std::vector<Node> nodes = TRY(BuildNodes(request));
  const Edges edges = TRY(BuildGraphEdges(nodes));
  return BuildExecutionOrder(std::move(nodes), edges);
}

}  // namespace lumeris::expr

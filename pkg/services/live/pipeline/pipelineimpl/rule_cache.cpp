/*
 * Keeps one finished rule tree for each organisation in a map that lookups and the background
 * update share. A lookup copies the tree's pointer under a shared lock and searches after letting
 * go of it; on a miss it builds the tree itself. The update rebuilds the organisations in the map
 * one after another, and a lookup that holds a replaced tree finishes with that one.
 */
#include "pkg/services/live/pipeline/pipelineimpl/rule_cache.h"

#include <mutex>

#include "base/errors/guard.h"
#include "base/text/strings.h"

namespace lumeris::pipeline {
namespace {

constexpr Duration UpdatePause = 20s;
constexpr Duration FillTimeout = 5s;

}  // namespace

Result<RuleTree> RuleTree::New(LiveRules rules) {
  RuleTree tree;
  for (size_t i = 0; i < rules.size(); ++i) {
    // The route carries the rule's index, which `Find` uses on `rules`, so their order must stay
    // as it is here.
    TRY(tree.root.AddRoute("/" + rules[i]->Pattern, i));
  }
  tree.rules = std::move(rules);
  return tree;
}

std::shared_ptr<const LiveChannelRule> RuleTree::Find(std::string_view channel) const {
  const tree::NodeValue found = root.GetValue(text::Concat("/", channel), /*unescape=*/true);
  return found.Handler ? rules[*found.Handler] : nullptr;
}

CacheSegmentedTree::CacheSegmentedTree(RuleBuilder& ruleBuilder, tasks::Clock& clock)
    : ruleBuilder(ruleBuilder), updates(clock, [this](const Context& ctx) {
        // The pause starts when the update is over, so a slow one is never overtaken by the next.
        Update(ctx);
        updates.WakeAfter(UpdatePause);
      }) {
  updates.WakeAfter(UpdatePause);
}

Result<std::shared_ptr<const LiveChannelRule>> CacheSegmentedTree::Get(int64_t orgID, std::string_view channel) {
  std::shared_ptr<const RuleTree> rules = FindOrg(orgID);
  if (!rules) {
    // Nothing is stored on failure, so the next call builds again. Calls that miss at the same
    // time each build, and the last to finish stays.
    rules = TRY_OR(FillOrg({}, orgID), errors::Format("error filling org: %w", error));
  }
  return rules->Find(channel);
}

std::shared_ptr<const RuleTree> CacheSegmentedTree::FindOrg(int64_t orgID) const {
  const std::shared_lock lock(radixMu);
  const auto found = radix.find(orgID);
  return found != radix.end() ? found->second : nullptr;
}

Result<std::shared_ptr<const RuleTree>> CacheSegmentedTree::FillOrg(const Context& ctx, int64_t orgID) {
  const CancelScope limited = ctx.WithTimeout(FillTimeout);
  // Built without the lock, so lookups go on meanwhile. A failure returns here, before the map is
  // touched.
  const auto filled = std::make_shared<const RuleTree>(TRY(RuleTree::New(TRY(ruleBuilder.BuildRules(limited, orgID)))));
  // Declared before the lock, and so destroyed after it: a replaced tree is freed when others can
  // read again.
  std::shared_ptr<const RuleTree> replaced = filled;
  const std::unique_lock lock(radixMu);
  radix[orgID].swap(replaced);
  return filled;
}

void CacheSegmentedTree::Update(const Context& ctx) {
  // The IDs are copied because `FillOrg` locks `radixMu` exclusively, which would deadlock under
  // the shared lock of this loop.
  std::vector<int64_t> orgIDs;
  {
    const std::shared_lock lock(radixMu);
    for (const auto& [orgID, rules] : radix) {
      orgIDs.push_back(orgID);
    }
  }
  for (const int64_t orgID : orgIDs) {
    const Result<> filled = errors::Guard([&]() -> Result<> {
      TRY(FillOrg(ctx, orgID));
      return {};
    });
    if (!filled && ctx.Check()) {
      logger.Error("error filling orgId", "error", filled.Err(), "orgId", orgID);
    }
  }
}

}  // namespace lumeris::pipeline

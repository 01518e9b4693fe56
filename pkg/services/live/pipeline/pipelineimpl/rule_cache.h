#pragma once

#include <map>

#include "base/tasks/sleeper.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/live/pipeline/pipelineimpl/rule_builder.h"
#include "pkg/services/live/pipeline/tree/tree.h"

namespace lumeris::pipeline {

/// The rules of an organisation, found by channel. It never changes.
class RuleTree {
 public:
  /// Fails when two rules are for the same channels.
  static Result<RuleTree> New(LiveRules rules);

  /// Null when no rule matches.
  std::shared_ptr<const LiveChannelRule> Find(std::string_view channel) const;

 private:
  LiveRules rules;
  tree::Node root;
};

/// Builds the rules of an organisation when they are first asked for, and from then on anew every 20 seconds. Old rules
/// stay in force while the new ones can't be built.
class CacheSegmentedTree final : public ChannelRuleGetter {
 public:
  CacheSegmentedTree(RuleBuilder& ruleBuilder, tasks::Clock& clock);

  Result<std::shared_ptr<const LiveChannelRule>> Get(int64_t orgID, std::string_view channel) override;

 private:
  std::shared_ptr<const RuleTree> FindOrg(int64_t orgID) const;
  Result<std::shared_ptr<const RuleTree>> FillOrg(const Context& ctx, int64_t orgID);
  void Update(const Context& ctx);

  const log::Logger logger = log::New("live.pipeline");
  RuleBuilder& ruleBuilder;
  mutable std::shared_mutex radixMu;
  std::map<int64_t, std::shared_ptr<const RuleTree>> radix;
  tasks::Sleeper updates;
};

}  // namespace lumeris::pipeline

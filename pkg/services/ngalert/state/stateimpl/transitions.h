#pragma once

#include "pkg/infra/log/log.h"
#include "pkg/services/ngalert/state/stateimpl/change_log.h"
#include "pkg/services/ngalert/state/stateimpl/descriptions.h"
#include "pkg/services/ngalert/state/stateimpl/peer_states.h"

// clang-format off
namespace lumeris::image { class ImageService; }
// clang-format on

namespace lumeris::ngalert::state {

/// The picture of a rule's panel, taken for the first alert that wants it. A renderer that hangs costs an evaluation
/// its time limit once, not once for each alert.
class Screenshot {
 public:
  Screenshot(image::ImageService& images, const Context& ctx, const models::AlertRule& rule, const log::Logger& logger)
      : images(images), ctx(ctx), rule(rule), logger(logger) {}

  /// Null when there is none.
  std::shared_ptr<const models::Image> Take();

 private:
  image::ImageService& images;
  const Context& ctx;
  const models::AlertRule& rule;
  const log::Logger& logger;
  bool tried = false;
  std::shared_ptr<const models::Image> image;
};

/// What an evaluation says of an alert.
struct Finding {
  StatesByID::value_type* Alert;  ///< Its state is null if the alert is new.
  const eval::Result* Result;
  models::InstanceLabels Labels;
  models::LabelMap Annotations;
};

/// Returns which result decides on each alert, in the order of the results, and adds new alerts to `states`. Labels of
/// the rule may replace those that tell its series apart. Such series share an alert, and the result that counts most
/// decides on it; of equal ones the last. Returns nothing once the context has ended, for the labels may then be wrong.
std::optional<std::vector<Finding>> ChooseResults(const Context& ctx, const eval::Results& results,
                                                  const models::AlertRule& rule, const PeerStates& peers,
                                                  Descriptions& descriptions, StatesByID& states);

/// Whether its series has been missing for two intervals. Before `evaluatingSince`, nobody could see it.
bool IsStale(const State& state, const Time& now, const models::AlertRule& rule, const Time& evaluatingSince);

/// Gives the alerts of a rule the states that follow on one evaluation.
class Transitions {
 public:
  /// All that it is given must outlive it.
  Transitions(const models::AlertRulePtr& rule, const Time& evaluatedAt, const PeerStates& peers, bool hasPeers,
              Screenshot& screenshot, ChangeLog& changes)
      : rule(rule),
        evaluatedAt(evaluatedAt),
        peers(peers),
        hasPeers(hasPeers),
        screenshot(screenshot),
        changes(changes) {}

  /// Gives the alert the state that follows on the result.
  void Apply(Finding finding);

  /// Keeps alerts that no result names, though their series may be there all the same. Called after `Apply`, with all
  /// states of the rule.
  void ContinueUnseen(const eval::Results& results, StatesByID& states);

  /// Ends an alert whose series has vanished. Returns whether its last state is among `Saves`; otherwise what is stored
  /// of it can be deleted.
  bool Resolve(const State& state);

  std::vector<StatePtr> Processed;  ///< May have to be sent, in this order.
  std::vector<models::SaveAlertInstanceCommand> Saves;

 private:
  void NoteChange(const InstanceStateAndReason& previous, const State& next);

  const models::AlertRulePtr& rule;
  const Time& evaluatedAt;
  const PeerStates& peers;
  const bool hasPeers;  ///< They learn from the rows when a series was last there.
  Screenshot& screenshot;
  ChangeLog& changes;
};

}  // namespace lumeris::ngalert::state

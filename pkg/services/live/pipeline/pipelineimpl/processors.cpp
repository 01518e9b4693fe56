/*
 * Changes or tests frames on their way through a channel rule: processors return a new frame with
 * fewer fields, and conditions answer whether a frame qualifies. The two factory functions at the
 * end choose an implementation by the type string and pass themselves to BuildAll for "multiple",
 * so chains and conditions can be nested. Incoming frames are never altered. The components hold
 * nothing but their settings, inner components and a logger, so no frame affects the next.
 */
#include <algorithm>

#include "pkg/infra/log/log.h"
#include "pkg/services/live/pipeline/pipelineimpl/components.h"
#include "pkg/services/live/pipeline/pipelineimpl/required.h"

namespace lumeris::pipeline {
namespace {

using FieldNames = std::optional<std::vector<std::string>>;

// Keeps the fields whose being listed equals `areNamed`, in their old order. With the fields time,
// a and b and the list {a}, true gives a, and false gives time and b. An absent list names
// nothing, just like an empty one: true then gives no fields and false gives all. The fields
// themselves are shared with the old frame, not copied.
data::Frame FieldsWhere(const data::Frame& frame, const FieldNames& names, bool areNamed) {
  data::Frame chosen;
  chosen.Name = frame.Name;
  std::ranges::copy_if(frame.Fields, std::back_inserter(chosen.Fields), [&](const data::FieldPtr& field) {
    return (names && std::ranges::find(*names, field->Name) != names->end()) == areNamed;
  });
  return chosen;
}

class KeepFieldsFrameProcessor final : public FrameProcessor {
 public:
  explicit KeepFieldsFrameProcessor(KeepFieldsFrameProcessorConfig config) : config(std::move(config)) {}

  std::string_view Type() const override { return "keepFields"; }

  Result<FramePtr> ProcessFrame(const Context& /*ctx*/, const Vars& /*vars*/, const FramePtr& frame) override {
    return std::make_shared<const data::Frame>(FieldsWhere(*frame, config.FieldNames, true));
  }

 private:
  const KeepFieldsFrameProcessorConfig config;
};

class DropFieldsFrameProcessor final : public FrameProcessor {
 public:
  explicit DropFieldsFrameProcessor(DropFieldsFrameProcessorConfig config) : config(std::move(config)) {}

  std::string_view Type() const override { return "dropFields"; }

  Result<FramePtr> ProcessFrame(const Context& /*ctx*/, const Vars& /*vars*/, const FramePtr& frame) override {
    data::Frame rest = FieldsWhere(*frame, config.FieldNames, false);
    // FieldsWhere carries over only the name and the fields, so the rest is added here.
    rest.RefID = frame->RefID;
    rest.Meta = frame->Meta;
    return std::make_shared<const data::Frame>(std::move(rest));
  }

 private:
  const DropFieldsFrameProcessorConfig config;
};

// Runs processors as a chain, each on the result of the one before. Without processors the frame
// comes back as it was.
class MultipleFrameProcessor final : public FrameProcessor {
 public:
  explicit MultipleFrameProcessor(std::vector<std::unique_ptr<FrameProcessor>> processors)
      : processors(std::move(processors)) {}

  std::string_view Type() const override { return "multiple"; }

  Result<FramePtr> ProcessFrame(const Context& ctx, const Vars& vars, const FramePtr& frame) override {
    FramePtr processed = frame;
    // A processor may answer with a null frame. That ends the chain, since the next one would
    // dereference it, and the null is returned as a success.
    for (size_t i = 0; processed && i < processors.size(); ++i) {
      Result<FramePtr> next = processors[i]->ProcessFrame(ctx, vars, processed);
      if (!next) {
        logger.Error("Error processing frame", "error", next.Err());
        return next;
      }
      processed = *std::move(next);
    }
    return processed;
  }

 private:
  const std::vector<std::unique_ptr<FrameProcessor>> processors;
  const log::Logger logger = log::New("live.pipeline");
};

// Compares the first row of one numeric field with a configured number. A missing field, one
// without rows or a null cell makes the condition false under every operator, "ne" included.
class FrameNumberCompareCondition final : public FrameConditionChecker {
 public:
  explicit FrameNumberCompareCondition(NumberCompareFrameConditionConfig config) : config(std::move(config)) {}

  std::string_view Type() const override { return "numberCompare"; }

  Result<bool> CheckFrameCondition(const Context& /*ctx*/, const data::Frame& frame) override {
    // Name and type must both match, so a field of that name with another type is passed over in
    // favour of a later one that fits.
    const auto field = std::ranges::find_if(frame.Fields, [&](const data::FieldPtr& one) {
      return one->Name == config.FieldName && one->Type() == data::types::NullableFloat64;
    });
    const double* value = field != frame.Fields.end() && (*field)->Len() > 0 ? (*field)->Find<double>(0) : nullptr;
    return value != nullptr ? Compare(*value) : false;
  }

 private:
  // With a configured value of 10, a cell of 10 holds for "eq", "gte" and "lte" but not for "ne",
  // "gt" or "lt". For NaN only "ne" holds. The operator is read at each comparison, so an unknown
  // one becomes an error when a value is there to compare.
  Result<bool> Compare(double value) const {
    if (config.Op == "eq") {
      return value == config.Value;
    }
    if (config.Op == "ne") {
      return value != config.Value;
    }
    if (config.Op == "gt") {
      return value > config.Value;
    }
    if (config.Op == "gte") {
      return value >= config.Value;
    }
    if (config.Op == "lt") {
      return value < config.Value;
    }
    if (config.Op == "lte") {
      return value <= config.Value;
    }
    return errors::Format("unknown comparison operator: %s", config.Op);
  }

  const NumberCompareFrameConditionConfig config;
};

// Joins conditions by "any" or "all", which is what the member `type` holds; Type() names the
// component instead.
class MultipleFrameConditionChecker final : public FrameConditionChecker {
 public:
  MultipleFrameConditionChecker(std::string type, std::vector<std::unique_ptr<FrameConditionChecker>> conditions)
      : type(std::move(type)), conditions(std::move(conditions)) {}

  std::string_view Type() const override { return "multiple"; }

  Result<bool> CheckFrameCondition(const Context& ctx, const data::Frame& frame) override {
    for (const std::unique_ptr<FrameConditionChecker>& condition : conditions) {
      const bool holds = TRY(condition->CheckFrameCondition(ctx, frame));
      // The answer is settled here: one that holds is enough for "any", and one that doesn't is
      // enough against "all". Later conditions aren't checked, so they can't fail either.
      if ((type == "any" && holds) || (type == "all" && !holds)) {
        return holds;
      }
    }
    // Reached when no condition settled it. An empty list therefore holds for "all" and not for
    // "any".
    return type != "any";
  }

 private:
  const std::string type;
  const std::vector<std::unique_ptr<FrameConditionChecker>> conditions;
};

}  // namespace

// An entry without a type is refused like an unknown one. That includes entries in the list of a
// "multiple" processor, which go to BuildAll as they stand.
Result<std::unique_ptr<FrameProcessor>> NewFrameProcessor(const FrameProcessorConfig& config) {
  if (config.Type == "dropFields") {
    DropFieldsFrameProcessorConfig settings = TRY(Required(config.DropFieldsProcessorConfig, config.Type));
    return std::make_unique<DropFieldsFrameProcessor>(std::move(settings));
  }
  if (config.Type == "keepFields") {
    KeepFieldsFrameProcessorConfig settings = TRY(Required(config.KeepFieldsProcessorConfig, config.Type));
    return std::make_unique<KeepFieldsFrameProcessor>(std::move(settings));
  }
  if (config.Type == "multiple") {
    const MultipleFrameProcessorConfig settings = TRY(Required(config.MultipleProcessorConfig, config.Type));
    auto processors = TRY(BuildAll<FrameProcessor>(settings.Processors, NewFrameProcessor));
    return std::make_unique<MultipleFrameProcessor>(std::move(processors));
  }
  return errors::Format("unknown processor type: %s", config.Type);
}

Result<std::unique_ptr<FrameConditionChecker>> NewFrameConditionChecker(const FrameConditionCheckerConfig& config) {
  if (config.Type == "multiple") {
    const MultipleFrameConditionCheckerConfig settings =
        TRY(Required(config.MultipleConditionCheckerConfig, config.Type));
    auto conditions = TRY(BuildAll<FrameConditionChecker>(settings.Conditions, NewFrameConditionChecker));
    return std::make_unique<MultipleFrameConditionChecker>(settings.ConditionType, std::move(conditions));
  }
  if (config.Type == "numberCompare") {
    NumberCompareFrameConditionConfig settings = TRY(Required(config.NumberCompareConditionConfig, config.Type));
    return std::make_unique<FrameNumberCompareCondition>(std::move(settings));
  }
  return errors::Format("unknown condition type: %s", config.Type);
}

}  // namespace lumeris::pipeline

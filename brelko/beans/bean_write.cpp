/*
 * Accompanies a bean through an insert, update or delete. `Before` runs the steps that precede the
 * statement, `Bind` turns fields into arguments and notes which ones receive a generated time or
 * version, `WriteBack` stores those in the bean, and `After` runs the closing steps or leaves them
 * to the transaction. `WriteBack` has an effect only for fields that were bound before, and these
 * must still exist then.
 */
#include "brelko/beans/bean_write.h"

#include <array>

#include "brelko/beans/bean_access.h"
#include "brelko/beans/convert.h"
#include "brelko/beans/field_value.h"
#include "brelko/beans/processors.h"
#include "brelko/beans/zero.h"
#include "brelko/engine.h"

namespace lumeris::brelko {
namespace {

using records::Ref;

// Pointers to members, so that the same code serves all three verbs.
struct StepsOfVerb {
  Processors::Step Processors::* Before;
  Processors::Step Processors::* After;
  OpenTransaction::Steps OpenTransaction::* Queue;
};

const StepsOfVerb& StepsOf(BeanWrite::Verb verb) {
  // Indexed by the verb's number, so the rows must keep the order of the enumeration.
  static constexpr std::array<StepsOfVerb, 3> ByVerb{{
      {&Processors::BeforeInsert, &Processors::AfterInsert, &OpenTransaction::AfterInserts},
      {&Processors::BeforeUpdate, &Processors::AfterUpdate, &OpenTransaction::AfterUpdates},
      {&Processors::BeforeDelete, &Processors::AfterDelete, &OpenTransaction::AfterDeletes},
  }};
  return ByVerb.at(static_cast<size_t>(verb));
}

// Closures run before the type's own processor, which is null where the type has none.
void RunSteps(const std::vector<BeanClosure>& closures, Processors::Step processor, Ref bean) {
  for (const BeanClosure& closure : closures) {
    closure(bean);
  }
  if (processor != nullptr) {
    processor(bean.value);
  }
}

template <class T>
bool BindIf(sql::Values& args, Ref field) {
  // Compares the addresses of type descriptions, so only exactly this type matches; an optional of
  // it does not.
  const bool matches = field.type == &records::TypeOf<T>();
  if (matches) {
    args.emplace_back(*static_cast<const T*>(field.value));
  }
  return matches;
}

/// A short cut for the commonest fields, which are stored as they are whatever their column.
bool BindBuiltIn(sql::Values& args, Ref field) {
  // Stops at the first match, so at most one argument is added. On false none was, and the caller
  // has to add it.
  return BindIf<std::string>(args, field) || BindIf<int64_t>(args, field) || BindIf<bool>(args, field) ||
         BindIf<int32_t>(args, field) || BindIf<double>(args, field);
}

}  // namespace

// Takes the closures out of the session, leaving it empty, so that they do not run again for the
// next operation.
BeanWrite::BeanWrite(Operation& operation, Verb verb)
    : operation(operation),
      verb(verb),
      beforeClosures(std::exchange(operation.State().BeforeClosures, {})),
      afterClosures(std::exchange(operation.State().AfterClosures, {})) {}

void BeanWrite::Before(Ref given) const {
  const Ref bean = Pointee(given);
  RunSteps(beforeClosures, Processors::Of(*bean.type).*StepsOf(verb).Before, bean);
}

sql::Value BeanWrite::Now(const Column& column, Ref field) {
  Engine::Now now = operation.GetEngine().NowTime(column);
  // The bean is not touched yet: the time meant for it is only noted, while the form for the
  // database is returned.
  times.emplace_back(field, now.Shown);
  return std::move(now.Stored);
}

// The order of the cases decides: a generated time comes before a version, and both before the
// check for zero. Without automatic times, a created or updated column is bound like any other.
// Each success adds exactly one argument.
Result<> BeanWrite::Bind(sql::Values& args, const Column& column, Ref field, bool zeroAsNull) {
  if ((column.IsCreated || column.IsUpdated) && operation.Statement.UseAutoTime) {
    args.push_back(Now(column, field));
  } else if (column.IsVersion) {
    // The statement gets 1 whatever the field holds, and `WriteBack` later sets the field to
    // match.
    versions.push_back(field);
    args.emplace_back(1);
  } else if (zeroAsNull && brelko::IsZeroValue(field)) {
    args.emplace_back(nullptr);
  } else if (!BindBuiltIn(args, field)) {
    args.push_back(TRY(Value2Interface(operation.GetEngine(), column, field)));
  }
  return {};
}

void BeanWrite::WriteBack() const {
  for (const auto& [field, time] : times) {
    SetColumnTime(field, time);
  }
  for (const Ref& field : versions) {
    // Fails only for a field that is no integer, which is left alone.
    Int64ToIntValue(1, field).Ignore();
  }
}

void BeanWrite::After(Ref given) const {
  const Ref bean = Pointee(given);
  const Processors::Step processor = Processors::Of(*bean.type).*StepsOf(verb).After;
  const SessionState& state = operation.State();
  // Outside a transaction the steps run at once; within one they wait in the queue for this verb.
  if (!state.InTransaction()) {
    if (verb == Verb::Update && processor != nullptr) {
      state.Engine.Logger().Debug("[event]", operation.Statement.TableName(), " has after update processor");
    }
    RunSteps(afterClosures, processor, bean);
  } else if (processor != nullptr || !afterClosures.empty()) {
    // The caller's bean may be gone by the commit. The copy of a shared pointer keeps that very bean alive.
    (*state.Transaction.*StepsOf(verb).Queue)
        .push_back([closures = afterClosures, processor, owned = ShallowCopy(given)] {
          // Opened only now: a copied smart pointer leads to the caller's own bean, while a bean
          // given by value is seen as it was when queued.
          RunSteps(closures, processor, Pointee(owned->Get()));
        });
  }
}

}  // namespace lumeris::brelko

/*
 * Holds the options, functions and parsed trees of a template set, and leaves the running of a
 * template to `Execution`. Parsing asks `FindFunction` whether a word is a function, so functions
 * have to be added before a text that uses them is parsed. Functions and trees are shared between
 * copies of a set; a change builds a new map and swaps the pointer, so other copies keep the old
 * one.
 */
#include "base/tmpl/template.h"

#include "base/tmpl/builtins.h"
#include "base/tmpl/execution.h"
#include "base/tmpl/tree.h"

namespace lumeris::tmpl {

Set::Set(Options options, FuncMap functions)
    : options(std::move(options)),
      functions(std::make_shared<FuncMap>(std::move(functions))),
      trees(std::make_shared<Trees>()) {
  if (this->options.LeftDelimiter.empty() || this->options.RightDelimiter.empty()) {
    errors::Fail("template delimiters must not be empty");
  }
}

void Set::AddFunctions(const FuncMap& added) {
  // `insert` skips names that are present, so starting from `added` lets the new functions win
  // over the old.
  auto combined = std::make_shared<FuncMap>(added);
  combined->insert(functions->begin(), functions->end());
  functions = std::move(combined);
}

const Function* Set::FindFunction(std::string_view name) const {
  for (const FuncMap* map : {functions.get(), &BuiltInFunctions()}) {
    if (const auto found = map->find(name); found != map->end()) {
      return &found->second;
    }
  }
  return nullptr;
}

Result<> Set::Parse(std::string_view name, std::string_view text) {
  const auto isFunction = [this](std::string_view word) {
    return word == "and" || word == "or" || FindFunction(word) != nullptr;
  };
  std::vector<Tree> parsed = TRY(ParseTrees(name, text, {options.LeftDelimiter, options.RightDelimiter, isFunction}));

  // Clones share the table, so it is replaced, never changed.
  auto extended = std::make_shared<Trees>(*trees);
  for (Tree& tree : parsed) {
    std::shared_ptr<const Tree>& slot = (*extended)[tree.Name];
    // A blank tree still fills an empty slot, so its name is defined.
    if (slot == nullptr || slot->IsBlank || !tree.IsBlank) {
      slot = std::make_shared<Tree>(std::move(tree));
    }
  }
  trees = std::move(extended);
  return {};
}

Result<> Set::Execute(const Context& ctx, std::string_view name, const Value& data, std::string& out) const {
  return Execution(ctx, *this, out).Run(name, data);
}

Result<std::string> Set::Render(std::string_view name, const Value& data) const {
  std::string out;
  TRY(Execute({}, name, data, out));
  return out;
}

}  // namespace lumeris::tmpl

/*
 * Builds errors and searches them. An error refers either to a named constant or to a shared node,
 * and wrapping puts the inner errors into a new node's causes, so errors form a tree. `Is` and
 * `FindPayload` walk that tree from the outside in, while equality and `OwnPayload` look at one
 * error alone.
 */
#include "base/errors/error.h"

#include <algorithm>

#include "base/errors/stack.h"

namespace lumeris {

std::string_view Error::Text() const {
  return named != nullptr ? named->Text : std::string_view(node->Text);
}

std::span<const Error> Error::Causes() const {
  return node ? std::span<const Error>(node->Causes) : std::span<const Error>();
}

// Two named errors are equal only if they are the same constant, whatever their texts. Separate
// nodes are equal only if the payload of this one says so.
bool Error::operator==(const Error& other) const {
  return (named == other.named && node == other.node) || (node && node->Equals(other));
}

bool Error::Is(const Error& target) const {
  if (*this == target || (node && node->Accepts(target))) {
    return true;
  }
  return std::ranges::any_of(Causes(), [&](const Error& cause) { return cause.Is(target); });
}

std::string Error::TypeName() const {
  const errors::Node* shared = node.get();
  return errors::Demangle(shared != nullptr ? typeid(*shared).name() : typeid(errors::Named).name());
}

const void* Error::OwnPayload(const std::type_info& type) const {
  return node ? node->Payload(type) : nullptr;
}

// The error's own payload comes first, then each cause with everything below it, so an outer
// payload hides an inner one of the same type.
const void* Error::FindPayload(const std::type_info& type) const {
  if (const void* payload = OwnPayload(type)) {
    return payload;
  }
  for (const Error& cause : Causes()) {
    if (const void* payload = cause.FindPayload(type)) {
      return payload;
    }
  }
  return nullptr;
}

namespace errors {
namespace {

Error MakeNode(std::string text, std::vector<Error> causes) {
  auto node = std::make_shared<Node>();
  node->Text = std::move(text);
  node->Causes = std::move(causes);
  return Error(std::move(node));
}

// Steps through verbs and arguments together, since a verb's position tells its argument. In "%d:
// %w" the "%d" uses up the first argument, so "%w" gets the second.
std::vector<Error> WrappedArguments(std::string_view format, std::span<const text::Arg> args) {
  std::vector<Error> causes;
  size_t next = 0;
  for (size_t at = format.find('%'); at != std::string_view::npos; at = format.find('%', at + 1)) {
    // Skips flags, width and precision, so that `at` stands on the verb's letter.
    at = format.find_first_not_of("-+# .0123456789", at + 1);
    if (at == std::string_view::npos || next == args.size()) {
      break;
    }
    // "%%" prints a percent sign and takes no argument, so `next` stays.
    if (format[at] == '%') {
      continue;
    }
    const text::Arg& arg = args[next++];
    if (format[at] == 'w' && arg.GetKind() == text::Arg::Kind::Error) {
      causes.push_back(arg.AsError());
    } else if (format[at] == 'w' && arg.GetKind() == text::Arg::Kind::Named) {
      causes.emplace_back(arg.AsNamed());
    }
  }
  return causes;
}

}  // namespace

Error New(std::string text) {
  return MakeNode(std::move(text), {});
}

Error New(std::string text, Error cause) {
  return MakeNode(std::move(text), {std::move(cause)});
}

Error FormatList(std::string_view format, std::span<const text::Arg> args) {
  return MakeNode(text::FormatList(format, args), WrappedArguments(format, args));
}

Error Join(std::vector<Error> all) {
  std::string message = all.size() == 1 ? "1 error occurred:\n" : text::Format("%d errors occurred:\n", all.size());
  for (const Error& error : all) {
    message += text::Format("\t* %v\n", error);
  }
  return MakeNode(message + "\n", std::move(all));
}

void Fail(Error error) {
  throw HardFailure(std::move(error));
}

}  // namespace errors
}  // namespace lumeris

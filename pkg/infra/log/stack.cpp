#include "pkg/infra/log/stack.h"

#include <algorithm>
#include <span>

#include "base/errors/stack.h"
#include "base/text/format.h"
#include "base/text/path.h"
#include "base/text/strings.h"

namespace lumeris::log {
namespace {

/// Frames of our own code have a path from the repository's root; those of the run time have another or none.
bool IsOurs(const errors::Frame& frame) {
  return !frame.File.empty() && !frame.File.starts_with('/') && !frame.File.starts_with("..");
}

/// Whether a frame lies between the call that writes a record and the printing of its values.
bool IsMachinery(const errors::Frame& frame) {
  return frame.File.starts_with("base/") ||
         (frame.File.starts_with("pkg/infra/log/") && !frame.File.ends_with("_test.cpp"));
}

std::string Render(std::span<const errors::Frame> frames) {
  std::vector<std::string> calls;
  for (const errors::Frame& frame : frames) {
    if (IsOurs(frame)) {
      calls.push_back(text::Format("%s:%d", path::Base(frame.File), frame.Line));
    }
  }
  return text::Concat("[", text::Join(calls, " "), "]");
}

}  // namespace

[[gnu::noinline]] std::string Stack(int skip) {
  return Render(errors::CurrentStack(skip));
}

std::string StackCaller::String() const {
  const auto passesOn = [this](const errors::Frame& frame) {
    const auto isIn = [&frame](std::string_view start) { return frame.File.starts_with(start); };
    return !IsOurs(frame) || IsMachinery(frame) || std::any_of(Intermediaries.begin(), Intermediaries.end(), isIn);
  };
  const std::vector<errors::Frame> frames = errors::CurrentStack();
  return Render({std::find_if_not(frames.begin(), frames.end(), passesOn), frames.end()});
}

}  // namespace lumeris::log

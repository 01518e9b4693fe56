#include "pkg/infra/log/stack.h"

#include <algorithm>
#include <span>

#include "base/errors/stack.h"
#include "base/text/format.h"
#include "base/text/path.h"
#include "base/text/strings.h"

namespace lumeris::log {
namespace {

/// Without the calls inside libraries, and without those of the run time that starts a program or thread.
std::vector<errors::Frame> OwnFrames(std::vector<errors::Frame> frames) {
  std::erase_if(frames, [](const errors::Frame& frame) { return frame.File.empty() || path::IsAbs(frame.File); });
  while (!frames.empty() && !frames.back().File.ends_with(".cpp")) {
    frames.pop_back();
  }
  return frames;
}

/// Whether a frame lies between the call that writes a record and the printing of its values.
bool IsMachinery(const errors::Frame& frame) {
  return frame.File.starts_with("base/") ||
         (frame.File.starts_with("pkg/infra/log/") && !frame.File.ends_with("_test.cpp"));
}

std::string Render(std::span<const errors::Frame> frames) {
  const auto call = [](const errors::Frame& frame) {
    return text::Format("%s:%d", path::Base(frame.File), frame.Line);
  };
  return text::Concat("[", text::Join(frames, " ", call), "]");
}

}  // namespace

[[gnu::noinline]] std::string Stack(int skip) {
  return Render(OwnFrames(errors::CurrentStack(skip)));
}

std::string StackCaller::String() const {
  const auto passesOn = [this](const errors::Frame& frame) {
    const auto isIn = [&frame](std::string_view start) { return frame.File.starts_with(start); };
    return IsMachinery(frame) || std::any_of(Intermediaries.begin(), Intermediaries.end(), isIn);
  };
  const std::vector<errors::Frame> frames = OwnFrames(errors::CurrentStack());
  return Render({std::find_if_not(frames.begin(), frames.end(), passesOn), frames.end()});
}

}  // namespace lumeris::log

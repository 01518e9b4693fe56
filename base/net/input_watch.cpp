/*
 * Runs a plain function on the client event loop whenever a socket has input, and ends that from
 * outside by having the watcher itself let go of the loop.
 */
#include "base/net/input_watch.h"

#include "base/errors/guard.h"
#include "base/net/event_loops.h"
#include "base/tasks/signal.h"
#include "base/tasks/thread.h"

namespace lumeris::net {

class InputWatch::Function final : public Watcher {
 public:
  explicit Function(std::function<void()> onInput) : onInput(std::move(onInput)) {}

  void End() {
    // Set before `Wake`, so that the `Advance` it causes sees it. `onInput` must not call this, as
    // that `Advance` can't start until the current one returns.
    isEnding = true;
    Wake();
    ended.Wait({}).Ignore();  // Nothing ends this wait early.
  }

 private:
  void Advance() override {
    if (isEnding) {
      StopWatching();
      ended.Set();
    } else {
      // An exception that got out would stop the watching, and `End` would then wait forever.
      tasks::LogIfCaught("Socket failed hard", errors::Guard(onInput));
    }
  }

  const std::function<void()> onInput;
  std::atomic<bool> isEnding = false;
  tasks::Signal ended;
};

Result<std::unique_ptr<InputWatch>> InputWatch::Start(int descriptor, std::function<void()> onInput) {
  EventLoops* loops = TRY(EventLoops::ForClients());
  auto function = std::make_shared<Function>(std::move(onInput));
  TRY(loops->Add(descriptor, function));
  return std::unique_ptr<InputWatch>(new InputWatch(std::move(function)));
}

void InputWatch::Wake() {
  function->Wake();
}

void InputWatch::Stop() {
  function->End();
}

}  // namespace lumeris::net

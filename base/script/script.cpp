/*
 * Runs scripts in Duktape, with memory, time and fatal errors under control. Whatever may allocate
 * or run script code goes through Engine::Guard, which sets a jump target for the thread; the time
 * check, the allocator and the fatal handler leave through it by longjmp. After such a jump the
 * heap may be half changed, so the outcome sticks and Guard enters the engine no more. Texts
 * become the engine's units on the way in and UTF-8 again on the way out.
 */
#include "base/script/script.h"

#include <duktape.h>

#include <csetjmp>
#include <cstdlib>

#include "base/text/strings.h"
#include "base/text/utf8.h"

namespace lumeris::script {
namespace {

constexpr Duration TimeLimit = 100ms;

// Writes the three-byte form by hand, as surrogates have no valid UTF-8. Holds for units from
// 0x800 up: 0xD83D becomes ED A0 BD.
void AppendUnit(std::string& out, char32_t unit) {
  out += static_cast<char>(0xE0U | unit >> 12U);
  out += static_cast<char>(0x80U | (unit >> 6U & 0x3FU));
  out += static_cast<char>(0x80U | (unit & 0x3FU));
}

/// To scripts a text is UTF-16, of which the engine holds each unit as if it were a character.
std::string ToUnits(std::string_view text) {
  if (text::IsAscii(text)) {
    return std::string(text);
  }
  std::string units;
  units.reserve(text.size());
  for (const char32_t rune : text::Runes(text)) {
    if (rune > 0xFFFF) {
      // 0xD7C0 is 0xD800 less 0x10000 >> 10, which spares a subtraction: U+1F600 gives 0xD7C0 +
      // 0x7D = 0xD83D, then 0xDC00 | 0x200 = 0xDE00.
      AppendUnit(units, 0xD7C0 + (rune >> 10U));
      AppendUnit(units, 0xDC00 | (rune & 0x3FFU));
    } else {
      text::AppendRune(units, rune);
    }
  }
  return units;
}

/// The surrogate at the beginning of the units, or 0.
char32_t SurrogateIn(std::string_view units) {
  // After ED, a second byte below A0 belongs to the ordinary characters U+D000 to U+D7FF.
  const bool isSurrogate = units.size() >= 3 && units[0] == '\xED' && static_cast<unsigned char>(units[1]) >= 0xA0;
  return isSurrogate ? 0xD000 | (units[1] & 0x3FU) << 6U | (units[2] & 0x3FU) : 0;
}

std::string FromUnits(std::string_view units) {
  std::string text;
  while (!units.empty()) {
    const char32_t first = SurrogateIn(units);
    const char32_t second = first != 0 ? SurrogateIn(units.substr(3)) : 0;
    if (first >= 0xD800 && first < 0xDC00 && second >= 0xDC00) {
      text::AppendRune(text, 0x10000 + ((first & 0x3FFU) << 10U) + (second & 0x3FFU));
      units.remove_prefix(6);
    } else {
      text::AppendRune(text, text::DecodeRune(units).Rune);
      // A lone surrogate goes as a whole, three bytes for one character. What follows it is looked
      // at afresh, for it may begin a pair.
      units.remove_prefix(first != 0 ? 3 : text::DecodeRune(units).Size);
    }
  }
  return text;
}

/// A call of the engine on this thread, and the way out of it.
struct Call {
  const Context* Limit;
  std::jmp_buf Exit;
};
// Null unless Guard is running a function on this thread; AbortIfTimedOut then does nothing.
thread_local Call* running = nullptr;

// Done must stay 0, which setjmp gives on its first return; the others are handed to longjmp.
enum Outcome { Done, Late, Fatal };

}  // namespace

/// The engine asks for this (engine_options.h).
void AbortIfTimedOut();
void AbortIfTimedOut() {
  if (running != nullptr && running->Limit->IsDone()) {
    std::longjmp(running->Exit, Late);
  }
}

/// The engine's own clean-up would run code of the scripts. So its memory is given back block by block, which also lets
/// a script be left in the midst of anything.
class Runtime::Engine {
 public:
  Engine() {
    Guard({}, [this] { heap = duk_create_heap(Allocate, Reallocate, Free, this, FailFatally); }).Take();
  }
  // The ring of blocks and the heap both hold this object's address, so it must stay where it is.
  Engine(const Engine&) = delete;
  Engine& operator=(const Engine&) = delete;
  ~Engine() {
    while (blocks.Next != &blocks) {
      Free(this, blocks.Next + 1);
    }
  }

  duk_context* Heap() const { return heap; }

  /// Calls the engine. The function must own nothing, for it may never return; then no other call works any more.
  template <class Function>
  Result<> Guard(const Context& ctx, Function function) {
    if (outcome == Done) {
      Call call{&ctx, {}};
      running = &call;
      // Returns a second time, with Late or Fatal, after a jump. The language allows setjmp only
      // in a few places, such as directly in a switch.
      switch (setjmp(call.Exit)) {
        case Done:
          function();
          break;
        case Late:
          outcome = Late;
          break;
        default:
          outcome = Fatal;
      }
      running = nullptr;
    }
    return outcome == Done ? Result<>() : outcome == Late ? ErrTimeout : errors::New("out of memory");
  }

 private:
  // Stands before each piece of memory and keeps its size, which Free is not told. The alignment
  // makes the memory behind it fit for ordinary types.
  struct alignas(std::max_align_t) Block {
    Block* Previous;
    Block* Next;
    size_t Size;
  };

  static void* Allocate(void* self, duk_size_t size) { return Reallocate(self, nullptr, size); }

  static void* Reallocate(void* self, void* old, duk_size_t size) {
    // Comes before any change, so that a jump leaves the ring and the count intact.
    AbortIfTimedOut();
    Engine& engine = *static_cast<Engine*>(self);
    if (size == 0) {
      Free(self, old);
      return nullptr;
    }
    Block* const oldBlock = old != nullptr ? static_cast<Block*>(old) - 1 : nullptr;
    const size_t oldSize = oldBlock != nullptr ? oldBlock->Size : 0;
    // The first test keeps the sum in the second from wrapping around. Headers are not counted.
    if (size > MaxMemory || engine.used - oldSize + size > MaxMemory) {
      return nullptr;
    }
    auto* const block = static_cast<Block*>(std::realloc(oldBlock, sizeof(Block) + size));
    if (block == nullptr) {
      return nullptr;
    }
    if (oldBlock == nullptr) {
      block->Previous = &engine.blocks;
      block->Next = engine.blocks.Next;
    }
    // realloc may have moved the block, so its neighbours need the address again even when it is
    // an old one.
    block->Previous->Next = block;
    block->Next->Previous = block;
    block->Size = size;
    engine.used += size - oldSize;
    return block + 1;
  }

  static void Free(void* self, void* memory) {
    if (memory != nullptr) {
      Block* const block = static_cast<Block*>(memory) - 1;
      block->Previous->Next = block->Next;
      block->Next->Previous = block->Previous;
      static_cast<Engine*>(self)->used -= block->Size;
      std::free(block);
    }
  }

  // The engine cannot go on after this, so it must not return. `running` has to be set, hence the
  // need for Guard.
  static void FailFatally(void* /*self*/, const char* /*message*/) { std::longjmp(running->Exit, Fatal); }

  Block blocks{&blocks, &blocks, 0};
  size_t used = 0;
  duk_context* heap = nullptr;
  Outcome outcome = Done;
};

Runtime::Runtime() : engine(std::make_unique<Engine>()) {}

Runtime::~Runtime() = default;

Result<> Runtime::SetText(std::string_view name, std::string_view text) {
  // Converted outside Guard, because a jump would skip the destructor of a string made inside.
  const std::string units = ToUnits(text);
  return engine->Guard({}, [&] {
    duk_push_lstring(engine->Heap(), units.data(), units.size());
    duk_put_global_lstring(engine->Heap(), name.data(), name.size());
  });
}

Result<json::Value> Runtime::Run(const Context& ctx, std::string_view script) {
  const CancelScope limited = ctx.WithTimeout(TimeLimit);
  const std::string units = ToUnits(script);
  duk_context* const heap = engine->Heap();
  bool hasThrown = false;
  const Result<> ended = engine->Guard(limited, [&] {
    duk_set_top(heap, 0);
    hasThrown = duk_peval_lstring(heap, units.data(), units.size()) != 0;
    if (hasThrown) {
      // May call a toString of the script, which can run forever, so it is guarded too.
      duk_safe_to_string(heap, 0);
    }
  });
  // The caller's context comes first: its end also ends `limited`, and must not pass for a
  // timeout. The last check catches a script that ended late without being interrupted.
  TRY(ctx.Check());
  TRY(ended);
  TRY_OR(limited.Check(), ErrTimeout);
  size_t length = 0;
  const char* text = duk_get_lstring(heap, 0, &length);
  if (hasThrown) {
    return errors::New(FromUnits({text, length}));
  }
  switch (duk_get_type(heap, 0)) {
    case DUK_TYPE_BOOLEAN:
      return json::Value(duk_get_boolean(heap, 0) != 0);
    case DUK_TYPE_NUMBER:
      return json::Value(duk_get_number(heap, 0));
    case DUK_TYPE_STRING:
      return json::Value(FromUnits({text, length}));
    case DUK_TYPE_OBJECT:
      return json::Value::Object();
    default:
      return json::Value();
  }
}

}  // namespace lumeris::script

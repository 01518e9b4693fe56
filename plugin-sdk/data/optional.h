#pragma once

#include <atomic>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <new>
#include <string>
#include <utility>

namespace lumeris::data {

namespace detail {

/// One allocation that holds boxes. It is freed when the last of them has been given back.
class Block {
 public:
  /// The boxes follow the block itself.
  static Block* New(size_t boxes, size_t boxSize) {
    return new (::operator new(sizeof(Block) + boxes * boxSize)) Block(boxes);
  }

  void GiveBack(size_t boxes) {
    if (outstanding.fetch_sub(boxes, std::memory_order_acq_rel) == boxes) {
      ::operator delete(this);
    }
  }

 private:
  explicit Block(size_t boxes) : outstanding(boxes) {}

  std::atomic<size_t> outstanding;
};

template <class T>
struct Box {
  static Box* New(Block* block, size_t index, T&& value) {
    static_assert(alignof(Box) <= sizeof(Block));
    const auto offset = static_cast<uint32_t>(sizeof(Block) + index * sizeof(Box));
    return new (reinterpret_cast<char*>(block) + offset) Box{1, offset, std::move(value)};
  }

  void Retain() { Holders.fetch_add(1, std::memory_order_relaxed); }

  void Release() {
    // Nobody can copy a cell that has a single holder, which spares most cells the locked instruction.
    if (Holders.load(std::memory_order_acquire) == 1 || Holders.fetch_sub(1, std::memory_order_acq_rel) == 1) {
      auto* block = reinterpret_cast<Block*>(reinterpret_cast<char*>(this) - OffsetInBlock);
      this->~Box();
      block->GiveBack(1);
    }
  }

  std::atomic<uint32_t> Holders;
  uint32_t OffsetInBlock;
  T Content;
};

template <class T>
class BoxSupply;

}  // namespace detail

/// The cell of a nullable field: null, or a reference to a value. Copies refer to the same value, so a change through
/// one is seen through all, and the value lives as long as any of them. It is one pointer wide. Any number of tasks may
/// read and copy one cell at a time.
template <class T>
class Optional {
 public:
  Optional() = default;
  Optional(std::nullptr_t) {}
  /// Refers to a new value.
  Optional(T value) : box(Box::New(detail::Block::New(1, sizeof(Box)), 0, std::move(value))) {}
  Optional(const char* text)
    requires std::same_as<T, std::string>
      : Optional(std::string(text)) {}

  Optional(const Optional& other) noexcept : box(other.box) {
    if (box != nullptr) {
      box->Retain();
    }
  }
  Optional(Optional&& other) noexcept : box(std::exchange(other.box, nullptr)) {}
  Optional& operator=(Optional other) noexcept {
    std::swap(box, other.box);
    return *this;
  }
  ~Optional() {
    if (box != nullptr) {
      box->Release();
    }
  }

  /// The value, or null.
  T* Get() const { return box != nullptr ? &box->Content : nullptr; }

  explicit operator bool() const { return box != nullptr; }
  T& operator*() const { return box->Content; }
  T* operator->() const { return &box->Content; }

  /// Both null, or equal values.
  friend bool operator==(const Optional& left, const Optional& right) {
    return left && right ? *left == *right : left.box == right.box;
  }

 private:
  using Box = detail::Box<T>;
  friend class detail::BoxSupply<T>;

  Box* box = nullptr;
};

namespace detail {

/// Makes the values of one vector side by side in blocks: an allocation for each would cost more than the value.
template <class T>
class BoxSupply {
 public:
  BoxSupply() = default;
  BoxSupply(const BoxSupply&) = delete;
  BoxSupply& operator=(const BoxSupply&) = delete;
  ~BoxSupply() {
    if (used < capacity) {
      block->GiveBack(capacity - used);
    }
  }

  /// `expected` is how many values may be asked for from now on, this one included.
  Optional<T> Make(T&& value, size_t expected) {
    if (used == capacity) {
      const size_t boxes = expected < 1 ? 1 : expected > MaxBoxes ? MaxBoxes : expected;
      block = Block::New(boxes, sizeof(Box<T>));
      capacity = static_cast<uint32_t>(boxes);
      used = 0;
    }
    Optional<T> cell;
    cell.box = Box<T>::New(block, used++, std::move(value));
    return cell;
  }

 private:
  // A cell that outlives its vector keeps its whole block, so blocks stay small.
  static constexpr size_t MaxBoxes = 1024;

  Block* block = nullptr;
  uint32_t capacity = 0;
  uint32_t used = 0;
};

}  // namespace detail
}  // namespace lumeris::data

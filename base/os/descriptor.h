#pragma once

#include <utility>

namespace lumeris::os {

/// Owns a file descriptor and closes it.
class Descriptor {
 public:
  Descriptor() = default;
  explicit Descriptor(int number) : number(number) {}
  Descriptor(Descriptor&& other) noexcept : number(other.Release()) {}
  Descriptor& operator=(Descriptor&& other) noexcept;
  ~Descriptor();

  explicit operator bool() const { return number >= 0; }
  int Get() const { return number; }

  /// Gives up ownership.
  int Release() { return std::exchange(number, -1); }

 private:
  int number = -1;
};

}  // namespace lumeris::os

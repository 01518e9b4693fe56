#pragma once

// What a command says to the person who started it. Each call is flushed, so it keeps its place among log lines.

#include <cstdio>

#include "base/text/format.h"

namespace lumeris::os {

template <class... Args>
void PrintTo(std::FILE* stream, text::FormatFor<Args...> format, const Args&... args) {
  const std::string message = text::Format(format, args...);
  std::fwrite(message.data(), 1, message.size(), stream);
  std::fflush(stream);
}

template <class... Args>
void Print(text::FormatFor<Args...> format, const Args&... args) {
  PrintTo(stdout, format, args...);
}

template <class... Args>
void PrintError(text::FormatFor<Args...> format, const Args&... args) {
  PrintTo(stderr, format, args...);
}

}  // namespace lumeris::os

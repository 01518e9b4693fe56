#pragma once

#include <sqlite3.h>

#include "base/context/context.h"

namespace lumeris::sql::sqlite {

/// Keeps the write-ahead log of one database short. The log only starts over at a moment when no reader is using it,
/// and SQLite's own checkpoints wait for none, so under constant readers it would grow without end. Only for the
/// driver, and only for the writer whose turn it is.
class Checkpoints {
 public:
  /// Comes after a commit that has left `logPages` pages in the log. The commit stands whatever becomes of this.
  void AfterCommit(const Context& ctx, sqlite3* handle, int logPages);

 private:
  int pagesAtLastFailure = 0;
};

}  // namespace lumeris::sql::sqlite

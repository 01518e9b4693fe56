/*
 * Writes or deletes a fixed set of dashboard files round after round, and then asks each server in
 * turn until its answer matches. All files of a round are changed before the first is looked for,
 * so the servers meet the changes together. The flag is read only between rounds, so a round that
 * has begun is finished.
 */
#pragma once

#include <atomic>

#include "base/os/staged_file.h"
#include "bench/endurance/visitor.h"

namespace lumeris::endurance {

/// Dashboards that come, change and go with their files. Each change must reach every server.
inline void ChangeFiles(const Fleet& fleet, Report& report, const std::atomic<bool>& isOver) {
  constexpr int Files = 20;
  constexpr Duration Patience = 2min;
  tasks::Clock& clock = tasks::Clock::System();
  std::vector<Visitor> admins;
  for (size_t server = 0; server < fleet.Size(); ++server) {
    admins.emplace_back(fleet, server, report).SignIn("admin", "admin");
  }
  for (int round = 1; !isOver; ++round) {
    // Rounds 1 to 4 write the files with their round inside, round 5 deletes them and waits for a
    // 404, and round 6 makes them anew.
    const bool exists = round % 5 != 0;
    for (int file = 0; file < Files; ++file) {
      const std::string path = text::Format("%s/%d.json", fleet.Boards(), file);
      if (exists) {
        MUST(os::ReplaceFile(path, text::Format(R"({"uid":"file-%d","title":"File %d","tags":["file"],"round":%d})",
                                                file, file, round)));
      } else {
        MUST(os::Remove(path));
      }
    }
    for (int file = 0; file < Files; ++file) {
      for (Visitor& admin : admins) {
        const Instant start = clock.Monotonic();
        const auto hasArrived = [&] {
          const auto answer = admin.Ask("GET", text::Format("/api/dashboards/uid/file-%d", file));
          return answer && (exists ? answer->Status == 200 && answer->Json()["dashboard"]["round"].AsInt64() == round
                                   : answer->Status == 404);
        };
        while (!hasArrived()) {
          // Time is measured for each file and server apart. An outage of anything that ended less
          // than two minutes ago, or goes on, puts the fault off, so the wait can last longer than
          // Patience.
          if (clock.Since(start) > Patience && !fleet.WasOut(clock.Monotonic() - Patience)) {
            report.Fault(text::Format("round %d of file %d never comes", round, file));
            break;
          }
          tasks::Sleep({}, 1s).Ignore();
        }
      }
    }
    report.Count("rounds of dashboards in files");
  }
}

}  // namespace lumeris::endurance

/*
 * Drives the batcher with a manual clock and an exporter that the test steers. Each export puts
 * the joined names of its spans into `begun`, then waits for a value from `outcomes`, where true
 * means success. A test can therefore fill the queue while an export is held up. The limits are
 * small, five queued spans and two in a batch, so that a few letters reach them.
 */
#include "pkg/infra/tracing/tracingimpl/batcher.h"

#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/text/strings.h"

namespace lumeris::tracing::tracingimpl {
namespace {

/// Each span is named by one letter. An export lasts until the test gives its outcome.
class BatcherTest : public testing::Test {
 protected:
  struct SteeredExporter final : Exporter {
    explicit SteeredExporter(BatcherTest& test) : test(test) {}

    Result<> Export(const Context& ctx, std::span<const SpanData> spans) override {
      test.begun.Offer(text::Join(spans, "", [](const SpanData& span) { return span.Name; }));
      return TRY(test.outcomes.Receive(ctx)) ? Result<>() : errors::New("refused");
    }

    BatcherTest& test;
  };

  void Add(std::string_view names) {
    for (const char name : names) {
      batcher.Add({.Name = std::string(1, name)});
    }
  }

  std::string NextExport() { return MUST(begun.Receive(Context())); }
  std::string NextError() { return MUST(failures.Receive(Context())); }

  void Succeed(int exports) {
    for (int i = 0; i < exports; ++i) {
      outcomes.Offer(true);
    }
  }

  lumeris::testkit::ManualClock clock;
  tasks::Queue<std::string> begun{10};
  tasks::Queue<bool> outcomes{10};
  tasks::Queue<std::string> failures{10};
  // Declared last and so destroyed first, while the clock and the queues that its worker uses
  // still exist.
  Batcher batcher{std::make_unique<SteeredExporter>(*this),
                  {.MaxQueueSize = 5, .MaxBatchSize = 2, .Delay = 5s, .ExportTimeout = 1h},
                  [this](const Error& error) { failures.Offer(std::string(error.Text())); },
                  clock};
};

TEST_F(BatcherTest, ExportsWhenABatchIsFullOrDue) {
  Succeed(2);
  Add("abc");
  EXPECT_EQ(NextExport(), "ab");
  clock.Advance(5s);
  EXPECT_EQ(NextExport(), "c");
}

TEST_F(BatcherTest, DropsWhatDoesNotFitAndFlushesTheRestAtShutdown) {
  Add("ab");
  EXPECT_EQ(NextExport(), "ab");
  // The batch "ab" has left the queue but its export still waits, so five places are free: "c" to
  // "g" take them, "h" and "i" are dropped.
  Add("cdefghi");
  outcomes.Offer(false);
  EXPECT_EQ(NextError(), "refused");
  EXPECT_EQ(NextError(), "the queue was full: 2 spans were dropped");

  Succeed(3);
  EXPECT_OK(batcher.Shutdown(Context()));
  // The queue is closed by now, so these two must not show up in a further export.
  Add("yz");
  for (const char* batch : {"cd", "ef", "g"}) {
    EXPECT_EQ(begun.Poll(), batch);
  }
  EXPECT_EQ(begun.Poll(), std::nullopt);
}

TEST_F(BatcherTest, GivesUpOnAPeerThatHangs) {
  Add("abc");
  EXPECT_EQ(NextExport(), "ab");
  // No outcome was offered, so the flush cannot finish and the expired context decides.
  EXPECT_FAILS(batcher.Shutdown(Context().WithTimeout(0s)), ErrDeadlineExceeded);
}

}  // namespace
}  // namespace lumeris::tracing::tracingimpl

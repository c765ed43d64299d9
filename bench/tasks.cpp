// A task to another thread and its reply back, against two bare libuv loops that wake each other.
// Links: platform_base uv
#include <uv.h>

#include <semaphore>

#include "bench/support.h"
#include "platform/base/thread.h"

namespace {

// A trip is one task there and one wake or reply back, so the times of a run are divided by this
// number.
constexpr int kTrips = 5'000;

class OurThreads {
 public:
  explicit OurThreads(platform::Thread::Kind kind) : there_("there", kind) {
    here_.Start();
    there_.Start();
  }
  void Run() {
    // Set before the first task is posted; until done_ is released, only Go() touches it.
    left_ = kTrips;
    here_.runner()->Post([this] { Go(); });
    done_.acquire();
  }

 private:
  // Each reply calls this again, so one trip is under way at a time. With 5,000 trips it runs
  // 5,001 times: the last call finds 0 and releases Run().
  void Go() {
    if (left_-- == 0) return done_.release();
    there_.runner()->PostAndReply([] {}, [this] { Go(); });
  }

  std::binary_semaphore done_{0};
  int left_ = 0;
  platform::Thread here_{"here", platform::Thread::kIo}, there_;
};

class BareLoops {
 public:
  BareLoops() {
    // Owner and data are set before the thread starts, because the callback reads both.
    for (Side* side : {&here_, &there_}) {
      side->owner = this;
      uv_loop_init(&side->loop);
      uv_async_init(&side->loop, &side->wake, [](uv_async_t* wake) {
        auto* side = static_cast<Side*>(wake->data);
        side->owner->Woken(side);
      });
      side->wake.data = side;
      // The open async handle keeps uv_run() from returning while nothing happens.
      side->thread = std::thread([side] { uv_run(&side->loop, UV_RUN_DEFAULT); });
    }
  }
  ~BareLoops() {
    // Set before the wakes, so that each loop closes its handle on its own thread: of libuv's
    // calls here only uv_async_send() may come from another one. Then uv_run() returns and the
    // thread can be joined.
    stop_ = true;
    for (Side* side : {&here_, &there_}) {
      uv_async_send(&side->wake);
      side->thread.join();
      uv_loop_close(&side->loop);
    }
  }
  void Run() {
    left_ = kTrips;
    uv_async_send(&here_.wake);
    done_.acquire();
  }

 private:
  struct Side {
    BareLoops* owner;
    uv_loop_t loop;
    uv_async_t wake;
    std::thread thread;
  };
  // Runs on the thread of `side`: there_ only sends the wake back, here_ counts. libuv may merge
  // several sends into one callback, but with one wake under way none is lost.
  void Woken(Side* side) {
    if (stop_) {
      uv_close(reinterpret_cast<uv_handle_t*>(&side->wake), nullptr);
    } else if (side == &there_) {
      uv_async_send(&here_.wake);
    } else if (left_-- == 0) {
      done_.release();
    } else {
      uv_async_send(&there_.wake);
    }
  }

  std::binary_semaphore done_{0};
  std::atomic<bool> stop_ = false;
  int left_ = 0;
  Side here_, there_;
};

}  // namespace

int main() {
  BareLoops bare;
  OurThreads queue(platform::Thread::kQueue), io(platform::Thread::kIo);
  const auto queue_times = bench::Compare(
      41, [&] { queue.Run(); }, [&] { bare.Run(); });
  printf("to a thread without libuv: ours %.1f µs, compared with %.1f µs\n", queue_times.ours / kTrips * 1e6,
         queue_times.other / kTrips * 1e6);
  const auto times = bench::Compare(
      41, [&] { io.Run(); }, [&] { bare.Run(); });
  bench::Report("tasks", 1.3, times, 1e6 / kTrips, "µs");
}

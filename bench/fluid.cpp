// How long the UI thread keeps others waiting while somebody works in a list of 100,000 mails: the longest task of each
// thing that he does. Above 16 ms a picture is missed. On a busy machine only its processor time says something.
// Links: window_support
#include <pthread.h>
#include <time.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "bench/list_page.h"
#include "engine/uplink/changes_in_parts.h"
#include "shared/thread_manager.h"
#include "ui/framework/rich_edit.h"
#include "ui/mail_commands/mail_menu_handler.h"
#include "ui/mail_commands/mail_operation.h"

namespace {

// Works through a mail page with key presses and commands while a second thread keeps posting
// small tasks to the UI thread; the time until such a task runs is how long anybody else would
// have waited. The steps build on each other: what one selects, adds or deletes is what the next
// one works on, so their order matters. Each step is measured on its own, from a quiet start until
// its late effects are over, and the worst values of all steps make the last line.
constexpr double kGoalMs = 16;

// Ends the process at the first failure, since the later steps would measure a list in the wrong
// state.
void Expect(bool right, const char* what) {
  if (right) return;
  fprintf(stderr, "%s has failed\n", what);
  exit(1);
}

struct Wait {
  double ms = 0, processor_ms = 0;
};

// Asks the UI thread, which makes this, all the time when it is free.
class Waits {
 public:
  // Must run on the UI thread, because the clock taken here is that of the calling thread. It is
  // set before the asking thread starts and reads it.
  Waits() {
    pthread_getcpuclockid(pthread_self(), &processor_);
    thread_ = std::jthread([this](const std::stop_token& stop) { Ask(stop); });
  }
  // The asking thread may be blocked until its task has run on this very thread. Joining it at
  // once would then wait forever, so the loop runs on until the thread has left Ask.
  ~Waits() {  // its last question needs an answer
    thread_.request_stop();
    test::RunUntil([this] { return ended_.load(); }, 10'000);
  }
  // Returns the worst values and starts again from zero. Call it on the UI thread: the answers
  // write there too, so no lock is needed.
  Wait TakeLongest() { return std::exchange(longest_, {}); }

 private:
  // Reads the UI thread's clock from either thread. 2 s and 345,678,901 ns give 2,345,678 µs.
  int64_t GetProcessorUs() const {
    timespec used;
    clock_gettime(processor_, &used);
    return used.tv_sec * 1'000'000 + used.tv_nsec / 1000;
  }
  void Ask(const std::stop_token& stop) {
    while (!stop.stop_requested()) {
      const auto begin = std::chrono::steady_clock::now();
      const int64_t used = GetProcessorUs();
      // The task refers to this flag and to the locals above, so the loop may not go on before it
      // has run.
      std::atomic<bool> free = false;
      // It notes the time itself: this thread may wake up when the next thing is measured already.
      const auto answer = [&, this] {
        const double ms = std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - begin).count();
        const double processor_ms = static_cast<double>(GetProcessorUs() - used) / 1000;
        // Both maxima are kept apart and may come from different tasks: 40 ms with 5 ms of
        // processor time, then 20 ms with 18, give 40 and 18.
        longest_ = {std::max(longest_.ms, ms), std::max(longest_.processor_ms, processor_ms)};
        free = true, free.notify_one();
      };
      if (!shared::PostTaskToMain(answer)) break;
      free.wait(false);
      // Leaves the UI thread free between questions. A task that begins in this pause is seen too
      // short by up to about half a millisecond.
      std::this_thread::sleep_for(std::chrono::microseconds(500));
    }
    ended_ = true;
  }

  clockid_t processor_ = 0;
  Wait longest_;  // of the UI thread
  std::atomic<bool> ended_ = false;
  // Declared last, so it is destroyed and joined first, while the members that it uses still
  // exist.
  std::jthread thread_;
};

class FluidBench : public bench::ListPage {
  void TestBody() override {
    const char* const count = getenv("MAILS");
    mails_ = count ? atoi(count) : 100'000;
    // The database gets the same mails as the list, so that starring and deleting have something
    // to act on.
    Store(mails_);
    Fill(mails_);
    {
      Waits waits;
      waits_ = &waits;
      Work();
    }
    printf("fluid: the longest task of all took %.0f ms, the busiest %.0f ms of the processor (goal at most %g ms)\n",
           longest_.ms, longest_.processor_ms, kGoalMs);
  }

  void Work() {
    ui::MailList* const list = page_->GetMailList();
    ui::MailOperationScheduler* const operations = ui::MailOperationScheduler::GetInstance();
    Measure("arrow keys", [] {
      for (int i = 0; i < 30; ++i) test::act::Press(platform::kKeyDown);
    });
    Measure("page keys", [] {
      // Of ten keys seven go down and three up, so twenty of them end eight pages further down if
      // no end is reached.
      for (int i = 0; i < 20; ++i) test::act::Press(i % 10 < 7 ? platform::kKeyPageDown : platform::kKeyPageUp);
    });
    Measure("end and home", [] { test::act::Press(platform::kKeyEnd), test::act::Press(platform::kKeyHome); });
    Measure("scroll bar", [&] {
      for (int i = 0; i <= 50; ++i) {
        // Jumps between far places instead of gliding: with a height of 5000 the positions are
        // 5000, 100, 4800, 300 and so on. The product is made in 64 bits, as a long list could
        // exceed an int.
        list->SetScrollPosY(static_cast<int>(int64_t{list->GetScrollRange().height} * (i % 2 ? i : 50 - i) / 50));
        test::act::Settle();
      }
      list->SetScrollPosY(0);
    });
    Measure("new mails", [&] {
      for (int i = 1; i <= 10; ++i) Arrive(mails_ + i);
    });
    Measure("select all", [] { test::act::Press('A', {.ctrl = true}); });
    Measure("new mail while all are selected", [&] { Arrive(mails_ + 11); });
    Measure("star all", [&] {
      Expect(ui::MailMenuHandler::MarkRows(list->GetSelectedRows(), ui::MailMenuHandler::kToolbarMenu,
                                           ui::MailMenuHandler::kFlag),
             "starring");
    });
    // The last mail came after the first Ctrl+A, and the deletion below has to empty the whole
    // list.
    test::act::Press('A', {.ctrl = true});
    Measure("menu of all", [&] { page_->GetMailController()->ShowListMenu(); });
    test::act::Press(platform::kKeyEscape);
    page_->TakeFocus();
    Measure("delete", [] { test::act::Press(platform::kKeyDelete); });
    Expect(Count() == 0, "deleting");
    Measure("undo", [&] { operations->Undo(); });
    // The eleven mails that arrived above count too: 100,011 with the default number.
    Expect(test::RunUntil([&] { return Count() == mails_ + 11; }, 60'000), "undo");
    Measure("delete again", [] { test::act::Press(platform::kKeyDelete); });
    // The first deletion was undone; the second one stands, so that there is something to carry
    // out.
    Measure("carrying it out", [&] { operations->Flush(); });
    Fill(mails_);
    Measure("typing a search", [&] {
      page_->FocusSearch();
      test::act::Type("min");
      // The change to the search list belongs to the measured work, not just the typing.
      test::RunUntil([&] { return page_->GetMailController()->GetListKey().mode == ui::MailListKey::kSearch; }, 10'000);
    });
  }

  // Hands over a mail as if the server had just sent it and waits until the model has it. The
  // number becomes its id, so it must be above those in the list.
  void Arrive(int number) {
    const std::shared_ptr<entity::MailMeta> meta = bench::StoredMails().Make(number)->meta;
    meta->account_id = account_;
    meta->account_kind = entity::kImap;
    meta->LocalId = number;
    meta->RemoteId = std::to_string(number);
    meta->Mailbox = cache::GetMailboxByType(account_, entity::kInbox).Id;
    page_->GetMailController()->OnNewMails(account_, {meta});
    Expect(test::RunUntil([&] { return page_->GetMailController()->GetModel()->Contains(meta->key()); }, 5000),
           "a new mail");
  }

  // The first 300 ms let earlier work run out, and its waits are thrown away. The last 700 ms
  // catch tasks that come late: they count for the longest wait but not for the seconds printed.
  void Measure(const char* name, const std::function<void()>& work) {
    test::RunUntil([] { return false; }, 300);
    waits_->TakeLongest();
    const auto begin = std::chrono::steady_clock::now();
    work();
    // What it leaves behind belongs to it.
    test::RunUntil([] { return qx::ChangesInParts::GetInstance()->is_idle(); }, 60'000);
    const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
    test::RunUntil([] { return false; }, 700);
    const Wait wait = waits_->TakeLongest();
    printf("%-32s %6.1f ms, processor %6.1f ms, until all is done %.1f s\n", name, wait.ms, wait.processor_ms, seconds);
    fflush(stdout);
    longest_ = {std::max(longest_.ms, wait.ms), std::max(longest_.processor_ms, wait.processor_ms)};
  }

  int mails_ = 0;
  // Points into the inner block of TestBody, so Measure may only be called from there.
  Waits* waits_ = nullptr;
  Wait longest_;
};

}  // namespace

int main(int argc, char** argv) {
  return bench::RunInWindows<FluidBench>(argc, argv);
}

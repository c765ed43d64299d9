// How long the UI thread keeps others waiting while somebody works in a list of 100,000 mails: the longest task of each
// thing that he does. Above 16 ms a picture is missed.
// Links: window_support
#include <atomic>
#include <chrono>
#include <thread>

#include "bench/list_page.h"
#include "engine/uplink/changes_in_parts.h"
#include "engine/uplink/sync_mail.h"
#include "shared/thread_manager.h"
#include "ui/framework/rich_edit.h"
#include "ui/mail_page/mail_operation.h"

namespace {

constexpr double kGoalMs = 16;

void Expect(bool right, const char* what) {
  if (right) return;
  fprintf(stderr, "%s has failed\n", what);
  exit(1);
}

// Asks the UI thread all the time when it is free.
class Waits {
 public:
  Waits() : thread_([this](const std::stop_token& stop) { Ask(stop); }) {}
  ~Waits() {  // its last question needs an answer
    thread_.request_stop();
    test::RunUntil([this] { return ended_.load(); }, 10'000);
  }
  double TakeLongestMs() { return static_cast<double>(longest_us_.exchange(0)) / 1000; }

 private:
  void Ask(const std::stop_token& stop) {
    while (!stop.stop_requested()) {
      const auto begin = std::chrono::steady_clock::now();
      std::atomic<bool> free = false;
      if (!shared::PostTaskToMain([&free] { free = true, free.notify_one(); })) break;
      free.wait(false);
      const int64_t us =
          std::chrono::duration_cast<std::chrono::microseconds>(std::chrono::steady_clock::now() - begin).count();
      if (us > longest_us_) longest_us_ = us;
      std::this_thread::sleep_for(std::chrono::microseconds(500));
    }
    ended_ = true;
  }

  std::atomic<int64_t> longest_us_ = 0;
  std::atomic<bool> ended_ = false;
  std::jthread thread_;
};

class FluidBench : public bench::ListPage {
  void TestBody() override {
    const char* const count = getenv("MAILS");
    mails_ = count ? atoi(count) : 100'000;
    Fill(mails_);
    {
      Waits waits;
      waits_ = &waits;
      Work();
    }
    printf("fluid: the longest task of all took %.0f ms (goal at most %g ms)\n", longest_, kGoalMs);
  }

  void Work() {
    ui::MailList* const list = page_->GetMailList();
    ui::MailOperationScheduler* const operations = ui::MailOperationScheduler::GetInstance();
    Measure("arrow keys", [] {
      for (int i = 0; i < 30; ++i) test::act::Press(platform::kKeyDown);
    });
    Measure("page keys", [] {
      for (int i = 0; i < 20; ++i) test::act::Press(i % 10 < 7 ? platform::kKeyPageDown : platform::kKeyPageUp);
    });
    Measure("end and home", [] { test::act::Press(platform::kKeyEnd), test::act::Press(platform::kKeyHome); });
    Measure("scroll bar", [&] {
      for (int i = 0; i <= 50; ++i) {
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
    Measure("star all", [&] { qx::SyncMail::MarkFlagged(list->GetSelectedMetas()); });
    test::act::Press('A', {.ctrl = true});
    Measure("delete", [] { test::act::Press(platform::kKeyDelete); });
    Expect(Count() == 0, "deleting");
    Measure("undo", [&] { operations->Undo(); });
    Expect(test::RunUntil([&] { return Count() == mails_ + 11; }, 60'000), "undo");
    Measure("delete again", [] { test::act::Press(platform::kKeyDelete); });
    Measure("carrying it out", [&] { operations->Flush(); });
    Fill(mails_);
    Measure("typing a search", [&] {
      page_->FocusSearch();
      test::act::Type("min");
      test::RunUntil([&] { return page_->GetMailController()->GetListKey().mode == ui::MailListKey::kSearch; }, 10'000);
    });
  }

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

  void Measure(const char* name, const std::function<void()>& work) {
    test::RunUntil([] { return false; }, 300);
    waits_->TakeLongestMs();
    work();
    // What it leaves behind belongs to it.
    bool done = false;
    qx::ChangesInParts::GetInstance()->RunBehind([&] { done = true; });
    test::RunUntil([&] { return done; }, 60'000);
    test::RunUntil([] { return false; }, 700);
    const double ms = waits_->TakeLongestMs();
    printf("%-32s %6.1f ms\n", name, ms);
    fflush(stdout);
    longest_ = std::max(longest_, ms);
  }

  int mails_ = 0;
  Waits* waits_ = nullptr;
  double longest_ = 0;
};

}  // namespace

int main(int argc, char** argv) {
  return bench::RunInWindows<FluidBench>(argc, argv);
}

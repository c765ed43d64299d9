// From the last letter in the search box until the found mails are painted, in a mailbox of 100,000 mails, against
// `notmuch search` over the same mails. The pause for typing is left out.
// Links: window_support
#include "bench/list_page.h"
#include "bench/notmuch.h"
#include "bench/support.h"
#include "engine/search/search_account.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/save_mail.h"
#include "storage/mail/search_provider.h"
#include "ui/framework/rich_edit.h"

namespace {

// Fills the inbox with generated mails, waits until the search index has caught up with them, then
// types five words, from frequent to rare, into the search box of the real window. Every search
// takes turns with the same one in notmuch. The medians of the words are added up after the pause
// is taken off ours, so a measured 0.26 s counts as 60 ms. The index has to be done before the
// first search, or its work would weigh on both sides.
constexpr int kMails = 100'000, kBatch = 1000, kRounds = 5;
constexpr double kPause = 0.2, kGoal = 0.5;

class SearchBench : public bench::ListPage {
  void TestBody() override {
    Store();
    bench::PrepareNotmuch(kMails);
    bench::Times sum;
    using Mails = bench::StoredMails;
    for (const std::string& word : {Mails::GetWord(10), Mails::GetWord(400), Mails::GetWord(20'000),
                                    Mails::GetChineseWord(10), Mails::GetChineseWord(900)}) {
      const bench::Times times = bench::Compare(
          kRounds, [&] { Search(word); },
          [&] {
            bench::RunNotmuch({"search", word});
          });
      printf("%-10s %7.1f ms  notmuch %7.1f ms\n", word.c_str(), (times.ours - kPause) * 1e3, times.other * 1e3);
      sum.ours += times.ours - kPause;
      sum.other += times.other;
    }
    bench::Report("search-ui", kGoal, sum, 1e3, "ms");
  }

  void Store() {
    bench::StoredMails maker;
    const std::string inbox = cache::GetMailboxByType(account_, entity::kInbox).Id;
    // The step is in the inner loop, which takes mails 1 to 1000, then 1001 to 2000, one
    // transaction per batch. kMails has to be a multiple of kBatch, or the last batch would run
    // past it.
    for (int number = 1; number <= kMails;) {
      const bool saved = client_.OnDb([&] {
        storage::AccountStorage* const storage = storage::GetAccountStorage(account_);
        return storage->ExecuteInTransaction([&] {
          std::vector<entity::MailPtr> mails;
          for (const int end = number + kBatch; number < end; ++number) {
            const std::shared_ptr<entity::Mail> mail = maker.Make(number);
            mail->meta->account_id = account_;
            mail->meta->account_kind = entity::kImap;
            mail->meta->Mailbox = inbox;
            mail->meta->RemoteId = std::to_string(number);
            if (!storage::SaveMail(storage, mail)) return false;
            mails.push_back(mail);
          }
          return storage->search_provider()->IndexMails(mails);
        });
      });
      bench::Expect(saved, "storing");
    }
    const double seconds = bench::Measure([this] {
      bool behind = true;
      while (behind) {
        bool answered = false;
        // The callback writes to locals of this round. The wait below either sees the answer or
        // ends the program, so they are still there when it comes.
        qx::AreIndexesBehind({account_}, [&](bool answer) { behind = answer, answered = true; });
        bench::Expect(test::RunUntil([&] { return answered; }, 60'000), "asking the index");
        test::RunUntil([] { return false; }, 200);  // not to be in its way
      }
    });
    printf("The index has learnt them %.0f s later\n", seconds);
    fflush(stdout);
  }

  // Until the first found mails are on the screen; then back to the folder.
  void Search(const std::string& word) {
    auto* const box = window_->FindControl<ui::RichEdit>("re_search_mail");
    page_->FocusSearch();
    box->SetText(word);
    // Rows alone prove nothing, since the list may still show the folder's own mails: it must have
    // changed to search mode too.
    const auto shown = [this] {
      return page_->GetMailController()->GetListKey().mode == ui::MailListKey::kSearch && Count() > 0;
    };
    bench::Expect(test::RunUntil(shown, 60'000), word);
    test::act::Settle();
    page_->ClosePopups(), page_->ClosePopups();
  }
};

}  // namespace

int main(int argc, char** argv) {
  return bench::RunInWindows<SearchBench>(argc, argv);
}

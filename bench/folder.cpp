// A click on a folder of 100,000 mails until its first rows are painted, against a folder of 100 mails.
// Links: window_support
#include "bench/stored_mails.h"
#include "bench/support.h"
#include "bench/window_bench.h"
#include "model/lookup/mailbox_cache_util.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "tests/ui/support/window_test.h"
#include "ui/mail_page/mail_controller.h"
#include "ui/mail_page/mail_page.h"
#include "ui/main_window/main_window.h"

namespace {

// Fills two folders of one account, opens the main window and compares how long each folder takes
// from the call that shows it until its rows are painted. The folders are stored before the window
// exists, and each is shown once before the clock runs. Both measurements go through Show, which
// itself waits for the list to change.
constexpr int kRounds = 25, kMany = 100'000, kFew = 100;
// The first is for the comparison of the two folders, the second for the large one alone.
constexpr double kGoal = 1.5, kLimit = 0.05;  // seconds

class FolderBench : public test::WindowTest {
 protected:
  void TestBody() override {
    // Set before the main window is made, so that the page it creates is kept in page_ for Show.
    ui::GetWindowHooks().make_mail_page = [this] { return page_ = new ui::MailPage; };
    const entity::Mailbox many = AddFolder("Many", kMany), few = AddFolder("Few", kFew);
    ui::MainWindow* const window = ui::GetOrCreateMainWindow();
    window->ShowMainWindow();
    window->SetPos({0, 0, 1350, 790});
    test::act::Settle();
    Show(many), Show(few);  // the first rows of all are made

    const bench::Times times = bench::Compare(
        kRounds, [&] { Show(many); }, [&] { Show(few); });
    printf("folder: %.1f ms (goal at most %.0f ms)\n", times.ours * 1e3, kLimit * 1e3);
    bench::Report("folder", kGoal, times, 1e3, "ms");
  }

 private:
  // Adds the folder to those the account has already, since the update takes the whole list, and
  // then stores its mails on the database's side. Remote ids begin at 1 and are unique only within
  // the folder.
  entity::Mailbox AddFolder(const std::string& id, int count) {
    const entity::Mailbox folder{.account_id = account_,
                                 .account_kind = entity::kImap,
                                 .Id = id,
                                 .DisplayName = id,
                                 .Type = entity::kUserFolder,
                                 .SyncState = entity::kOnServer};
    entity::Mailboxes folders = cache::GetMailboxes(account_);
    folders.push_back(folder);
    cache::UpdateMailboxes(account_, folders);
    const bool stored = client_.OnDb([&] {
      bench::StoredMails mails;
      std::vector<std::shared_ptr<entity::MailMeta>> metas;
      for (int i = 0; i < count; ++i) {
        metas.push_back(mails.Make(i)->meta);
        metas.back()->Mailbox = id;
        metas.back()->RemoteId = std::to_string(i + 1);
        metas.back()->Summary =
            std::make_shared<const std::string>("请查收附件中的会议纪要, the minutes of the meeting");
      }
      return storage::GetAccountStorage(account_)->mailmeta_provider()->InsertMailMetas(metas);
    });
    bench::Expect(stored, "Storing mails");
    return folder;
  }

  // Waits until the first row belongs to the folder. If it is listed already, that is true at
  // once, so a measurement means something only when the folders take turns.
  void Show(const entity::Mailbox& folder) {
    page_->ShowMailbox(folder);
    // The rows of the last folder stay until then.
    const ui::MailModel& model = *page_->GetMailController()->GetModel();
    const bool listed = test::RunUntil([&] {
      // There may be no first row while the list is changing, hence the test for null.
      const entity::MailMetaPtr first = model.GetMeta(model.GetKey(0));
      return first && first->Mailbox == folder.Id;
    });
    bench::Expect(listed, "Listing a folder");
    test::act::Settle();  // what has changed is painted
  }

  const int64_t account_ = AddAccount("lin@shanque.example");
  ui::MailPage* page_ = nullptr;
};

}  // namespace

int main(int argc, char** argv) {
  return bench::RunInWindows<FolderBench>(argc, argv);
}

#pragma once

#include <memory>

#include "bench/stored_mails.h"
#include "bench/support.h"
#include "bench/window_bench.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/window/canvas.h"
#include "storage/mail/mail_meta_provider.h"
#include "tests/ui/support/window_test.h"
#include "ui/mail_commands/mail_list_cache_util.h"
#include "ui/mail_page/mail_list.h"
#include "ui/mail_page/mail_page.h"
#include "ui/main_window/main_window.h"

namespace bench {

// The main window with the mail tab, whose list can hold any number of mails.
class ListPage : public test::WindowTest {
 protected:
  ListPage() {
    ui::GetWindowHooks().make_mail_page = [this] { return page_ = new ui::MailPage; };
    entity::Mailboxes mailboxes = cache::GetMailboxes(account_);
    std::erase_if(mailboxes, [](const entity::Mailbox& mailbox) { return mailbox.Type != entity::kInbox; });
    mailboxes.push_back({.account_id = account_,
                         .account_kind = entity::kImap,
                         .Id = "Trash",
                         .DisplayName = "Trash",
                         .Type = entity::kDeletedItems,
                         .SyncState = entity::kOnServer});
    cache::UpdateMailboxes(account_, mailboxes);
    window_ = ui::GetOrCreateMainWindow();
    window_->ShowMainWindow();
    window_->SetPos({0, 0, 1350, 790});
    // The empty folder has been listed, here and on the server that is not there.
    test::RunUntil([] { return false; }, 3000);
  }
  std::vector<std::shared_ptr<entity::MailMeta>> MakeMails(int count) const {
    StoredMails maker;
    std::vector<std::shared_ptr<entity::MailMeta>> mails;
    const std::string inbox = cache::GetMailboxByType(account_, entity::kInbox).Id;
    for (int i = 1; i <= count; ++i) {
      const std::shared_ptr<entity::MailMeta> meta = maker.Make(i)->meta;
      meta->account_id = account_;
      meta->account_kind = entity::kImap;
      meta->LocalId = i;
      meta->RemoteId = std::to_string(i);
      meta->Mailbox = inbox;
      meta->Unread = false;
      meta->Summary = std::make_shared<const std::string>("请查收附件中的会议纪要, the minutes of the meeting");
      mails.push_back(meta);
    }
    return mails;
  }
  // The same ones as in the list: for what is done to them.
  void Store(int count) {
    std::vector<std::shared_ptr<entity::MailMeta>> mails = MakeMails(count);
    for (const auto& mail : mails) mail->LocalId = 0;
    const bool stored = client_.OnDb([&] { return storage::GetMailMetaProvider(account_)->InsertMailMetas(mails); });
    Expect(stored && mails.back()->LocalId == count, "Storing mails");
  }
  // Conversations of one mail each, as a user would have them after scrolling all the way down.
  void Fill(int count) {
    const auto made = MakeMails(count);
    const entity::MailMetas mails(made.begin(), made.end());
    ui::MailModel* const model = page_->GetMailController()->GetModel().get();
    model->Clear();
    ui::MailListCacheUtil::ClearAll();
    ui::MailListCacheUtil::AddMails(mails);
    model->AddMails(mails);
    page_->GetMailList()->ClearSelectionAndReset();
    page_->TakeFocus();
    test::act::Settle();
    test::act::Press(platform::kKeyDown);
    Expect(Count() == count && page_->GetMailList()->GetSelectedRows().size() == 1, "A key in the list");
  }
  int Count() const { return page_->GetListState().count; }
  void PaintList() {  // at once: windows without a display take their time
    static_cast<ui::WindowEx*>(window_)->OnPaint(&canvas_, page_->GetListState().rect);
  }

  const int64_t account_ = AddAccount("li.wei@example.com");
  platform::Canvas canvas_{platform::Image::Make(1350, 790)};
  ui::MainWindow* window_ = nullptr;
  ui::MailPage* page_ = nullptr;
};

}  // namespace bench

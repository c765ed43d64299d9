#pragma once

#include <stdlib.h>
#include <unistd.h>

#include <string>

#include "bench/stored_mails.h"
#include "platform/base/exit_manager.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/paths.h"
#include "storage/account/account_storage.h"
#include "storage/app/main_storage.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/save_mail.h"
#include "storage/search/search_storage.h"

namespace bench {

// A user with three accounts of 50,000 mails each in their inbox, and the program that he starts.
class Profile {
 public:
  Profile() {
    setenv("QT_QPA_PLATFORM", "offscreen", 0);
    if (getuid() == 0) setenv("QTWEBENGINE_DISABLE_SANDBOX", "1", 1);
    setenv("XDG_DATA_HOME", home_.c_str(), 1);
    setenv("XDG_RUNTIME_DIR", home_.c_str(), 1);
    const platform::ExitManager exit_manager;
    shared::RegisterPathProvider("");
    storage::MainStorage* main = storage::MainStorage::GetInstance();
    if (!main->Initialize()) Fail("The profile cannot be made");
    const std::string first = AddAccount(main, 1);
    FillAccount(main->GetAccountStorage(1));
    main->CloseAccountStorage(1);
    for (const int number : {2, 3}) {
      const std::string folder = AddAccount(main, number);
      main->CloseAccountStorage(number);
      const bool copied = platform::DeletePath(folder, true) && platform::CopyPath(first, folder);
      if (!copied) Fail("An account cannot be copied");
    }
  }
  ~Profile() { platform::DeletePath(home_, true); }

  std::string log_file() const { return home_ + "/Brellin/Quorvane/logs/app.log"; }
  const std::string& home() const { return home_; }

 private:
  [[noreturn]] static void Fail(const char* text) {
    fprintf(stderr, "%s\n", text);
    exit(1);
  }
  std::string AddAccount(storage::MainStorage* main, int number) {
    auto server = std::make_shared<entity::IMAPServerConfig>();
    server->user = server->pass = "li";
    entity::AccountInfo account;
    account.meta.type = account.config.Type = entity::kImap;
    account.meta.email = account.config.Email = "li" + std::to_string(number) + "@example.com";
    account.meta.data_path = home_ + "/account" + std::to_string(number);
    account.config.IMAPServerConfig = server;
    if (!main->AddAccount(&account) || account.meta.id != number) Fail("An account cannot be made");
    return account.meta.data_path;
  }
  // With the index that searches them, as it is after the first day.
  void FillAccount(storage::AccountStorage* storage) {
    constexpr int kMails = 50'000, kBatch = 500;
    storage::SearchStorage index(storage->folder() + "/search.db");
    bool is_new = false;
    if (!index.Initialize(&is_new)) Fail("The search index cannot be made");
    for (const auto& [id, type] : {std::pair{"INBOX", entity::kInbox}, {"Sent", entity::kSent}}) {
      const entity::Mailbox folder{
          .Id = id, .DisplayName = id, .Type = type, .SyncState = entity::kOnServer, .UidValid = 1};
      if (!storage->mailbox_provider()->InsertMailbox(folder)) Fail("A folder cannot be made");
    }
    StoredMails mails;
    for (int i = 0; i < kMails; i += kBatch) {
      std::vector<storage::SearchStorage::Item> items;
      const bool stored = storage->ExecuteInTransaction([&] {
        for (int number = i; number < i + kBatch; ++number) {
          const auto mail = mails.Make(number);
          mail->meta->Mailbox = "INBOX";
          mail->meta->RemoteId = std::to_string(number + 1);
          if (!storage::SaveMail(storage, mail)) return false;
          items.push_back({mail->meta->LocalId, mail});
        }
        return true;
      });
      if (!stored || !index.Apply(items)) Fail("Mails cannot be stored");
    }
    if (!index.SetComplete()) Fail("The search index cannot be ended");
    constexpr int kStarts = 100;  // each tidies the index a little
    for (int i = 0; i < kStarts; ++i) index.Apply({});
  }

  const std::string home_ = platform::CreateTemporaryFolder("/tmp", "quorvane-bench-");
};

}  // namespace bench

/*
 * Builds a complete home folder for a mail program in a temporary place and points the environment
 * of this process to it, so that programs started from here inherit it. The constructor does all
 * the work: it creates the first account, fills it with mails and a search index, closes it, and
 * then replaces the folders of two further accounts with copies of the first. The destructor
 * deletes the folder, so the object has to outlive the program that uses it. Failing steps on the
 * way are reported through Expect.
 */
#pragma once

#include <stdlib.h>
#include <unistd.h>

#include <string>

#include "bench/client_user.h"
#include "bench/stored_mails.h"
#include "bench/support.h"
#include "platform/base/exit_manager.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/paths.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/save_mail.h"
#include "storage/search/search_storage.h"

namespace bench {

// A user with three accounts of 50,000 mails each in their inbox, and the program that he starts.
class Profile {
 public:
  Profile() {
    // A desktop that has room for the main window.
    platform::WriteFile(home_ + "/screen.json",
                        R"({"screens": [{"name": "desktop", "x": 0, "y": 0, "width": 1440, "height": 900,)"
                        R"( "logicalDpi": 96, "logicalBaseDpi": 96, "dpr": 1}]})");
    // The last argument is 0, unlike in the calls below: a platform that the caller has already
    // chosen stays in force.
    setenv("QT_QPA_PLATFORM", ("offscreen:configfile=" + home_ + "/screen.json").c_str(), 0);
    // Chromium, on which QtWebEngine is built, refuses to start as root with its sandbox on.
    if (getuid() == 0) setenv("QTWEBENGINE_DISABLE_SANDBOX", "1", 1);
    setenv("XDG_DATA_HOME", home_.c_str(), 1);
    setenv("XDG_RUNTIME_DIR", home_.c_str(), 1);
    const platform::ExitManager exit_manager;
    shared::RegisterPathProvider("");
    storage::MainStorage* main = storage::MainStorage::GetInstance();
    Expect(main->Initialize(), "Making the profile");
    const std::string first = AddAccount(main, 1);
    FillAccount(storage::GetAccountStorage(1));
    // The account is closed before its folder is copied below, so that the databases are not
    // copied while this storage has them open.
    main->CloseAccountStorage(1);
    for (const int number : {2, 3}) {
      const std::string folder = AddAccount(main, number);
      main->CloseAccountStorage(number);
      // The folder that AddAccount has just made must go first, so that the copy takes its place
      // instead of mixing with it. Copying also spares saving 50,000 mails twice more; all three
      // accounts hold the same ones.
      const bool copied = platform::DeletePath(folder, true) && platform::CopyPath(first, folder);
      Expect(copied, "Copying an account");
    }
  }
  ~Profile() { platform::DeletePath(home_, true); }

  std::string log_file() const { return home_ + "/Brellin/Quorvane/logs/app.log"; }
  std::string output_file() const { return home_ + "/output.txt"; }  // of another program

 private:
  // Adds an account with its data below home_ and returns that folder. The number must be the id
  // that the storage gives next, which is checked, so the calls have to come in the order 1, 2, 3.
  std::string AddAccount(storage::MainStorage* main, int number) {
    auto server = std::make_shared<entity::IMAPServerConfig>();
    server->user = server->pass = "li";
    entity::AccountInfo account;
    account.meta.type = account.config.Type = entity::kImap;
    account.meta.email = account.config.Email = "li" + std::to_string(number) + "@example.com";
    account.meta.data_path = home_ + "/account" + std::to_string(number);
    account.config.IMAPServerConfig = server;
    Expect(main->AddAccount(&account) && account.meta.id == number, "Making an account");
    return account.meta.data_path;
  }
  // With the index that searches them, as it is after the first day.
  void FillAccount(storage::AccountStorage* storage) {
    // Makes 50,000 / 500 = 100 transactions. kMails has to be a multiple of kBatch, or the last
    // batch would go beyond it.
    constexpr int kMails = 50'000, kBatch = 500;
    storage::SearchStorage index(storage->folder() + "/search.db");
    bool is_new = false;
    Expect(index.Initialize(&is_new), "Making the search index");
    // Only the inbox gets mails below; the second folder stays empty.
    for (const auto& [id, type] : {std::pair{"INBOX", entity::kInbox}, {"Sent", entity::kSent}}) {
      const entity::Mailbox folder{
          .Id = id, .DisplayName = id, .Type = type, .SyncState = entity::kOnServer, .UidValid = 1};
      Expect(storage->mailbox_provider()->InsertMailbox(folder), "Making a folder");
    }
    StoredMails mails;
    for (int i = 0; i < kMails; i += kBatch) {
      std::vector<storage::SearchStorage::Item> items;
      const bool stored = storage->ExecuteInTransaction([&] {
        for (int number = i; number < i + kBatch; ++number) {
          const auto mail = mails.Make(number);
          mail->meta->Mailbox = "INBOX";
          // Mails are counted from 0 but their remote ids from 1, so the last one, 49,999, gets
          // "50000".
          mail->meta->RemoteId = std::to_string(number + 1);
          // A reference into the mail, so the marked text replaces the body that SaveMail stores
          // and the index gets.
          std::string& body = *mail->contents.front()->OrigBody;
          body = MarkBody(number, body);
          if (!storage::SaveMail(storage, mail)) return false;
          // LocalId is read only after SaveMail has succeeded. The items are gathered here, but go
          // to the index after the transaction, and only if it went well.
          items.push_back({mail->meta->LocalId, mail});
        }
        return true;
      });
      Expect(stored && index.Apply(items), "Storing mails");
    }
    Expect(index.SetComplete(), "Ending the search index");
    constexpr int kStarts = 100;  // each tidies the index a little
    for (int i = 0; i < kStarts; ++i) index.Apply({});
  }

  const std::string home_ = platform::CreateTemporaryFolder("/tmp", "quorvane-bench-");
};

}  // namespace bench

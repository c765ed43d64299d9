/*
 * Sets up the data folder of an earlier client next to a new profile, runs the import from one to
 * the other and reads back what came of it. A test writes old folders into old_, opens a
 * test::Client on profile_, then calls AddAccount, Prepare and Import in this order: Prepare needs
 * the id of the account, and Import without a folder goes on from the record and context that
 * Prepare stores. What the import tells is kept in losses_ and outcomes_; what it stored is read
 * by ReadMails and ReadKnownUids.
 */
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

#include "engine/import/migration.h"
#include "engine/import/migration_context.h"
#include "entity/account.h"
#include "model/lookup/mailbox_cache_util.h"
#include "storage/app/app_config_provider.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/uid_providers.h"
#include "tests/engine/import/old_client.h"
#include "tests/engine_harness/client.h"
#include "tests/engine_harness/import.h"

namespace migration {

// The mails of an account that is here already, as an interrupted import finds it.
class ImportMailsTest : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(platform::CreateFolder(old_ / "acc"));
    test::WriteCfg(old_ / "global.cfg", {});
  }
  void WriteFolders(const std::string& list) { test::WriteCfg(old_ / "acc/Account.cfg", {{"mboxs", list}}); }
  // As the earlier client leaves it. type: 1 the maker's mail, 2 POP3, 3 IMAP.
  static void WriteOldAccount(const std::string& data, int type, const std::string& folders,
                              const std::string& address = "anna@example.org") {
    // Both files go first, so that nothing of an earlier account stays in them when the same
    // folder is written again.
    for (const char* file : {"/global.cfg", "/acc/Account.cfg"}) platform::DeletePath(data + file, false);
    test::WriteCfg(data + "/global.cfg", {{"accounts", "12*acc"}});
    test::WriteCfg(data + "/acc/Account.cfg", {{"account_type", std::to_string(type)},
                                               {"account_mailaddr", address},
                                               {"account_pass", test::SealOldPassword("secret")},
                                               {"server_recv", "127.0.0.1"},
                                               {"mboxs", folders}});
  }
  static std::string Message(const std::string& name, const std::string& more = "") {
    return "Subject: " + name + "\r\nMessage-ID: <" + name + "@x>\r\n" + more + "\r\nText of " + name + "\r\n";
  }

  int64_t AddAccount(test::Client* client, entity::AccountKind kind) {
    entity::AccountInfo account;
    account.meta.type = account.config.Type = kind;
    account.meta.email = account.config.Email = "anna@example.org";
    // Both server types have these four fields, so one generic lambda fills either. Port 1 of this
    // machine takes the place of a server that does not answer.
    const auto make_server = [&](auto server) {
      server->host = "127.0.0.1";
      server->port = 1;
      server->user = account.meta.email;
      server->pass = "secret";
      return server;
    };
    if (kind == entity::kPop) account.config.POPServerConfig = make_server(std::make_shared<entity::POPServerConfig>());
    if (kind == entity::kImap) {
      account.config.IMAPServerConfig = make_server(std::make_shared<entity::IMAPServerConfig>());
    }
    return client->AddAccount(account);
  }

  void Prepare(test::Client* client, int64_t account, entity::AccountKind kind, int64_t original_type, int mails = 1) {
    Prepare(client, account, kind, original_type, old_.path(), mails);
  }
  // Leaves the state of a broken-off import: a record of the account, and a context that names the
  // data folder. mails is the total that progress is measured by: with 450 in it and 90 stored,
  // the next run starts at 0.2. A failed ASSERT ends this function, not the test that called it.
  static void Prepare(test::Client* client, int64_t account, entity::AccountKind kind, int64_t original_type,
                      const std::string& data, int mails = 1) {
    AccountRecord record;
    record.qxId = account;
    record.accountType = kind;
    record.originalType = original_type;
    record.accountPath = data + "/acc";
    record.mailsCount = mails;
    // data goes into the JSON as it is, so its path must hold no quote or backslash.
    ASSERT_TRUE(client->OnDb([&] {
      return StoreAccountRecord(record) && storage::GetAppConfigProvider()->SetMigrationContext(
                                               R"({"appPath":")" + data + R"(","currentMigrationType":3})");
    }));
  }

  static std::unordered_set<std::string> ReadKnownUids(test::Client* client, int64_t account) {
    return client->OnDb([&] {
      std::unordered_set<std::string> uids;
      storage::GetPopUidProvider(account)->GetAllUids(&uids);
      return uids;
    });
  }

  // folder "": goes on with what was interrupted.
  shared::ErrorPtr Import(const std::string& folder = "") {
    // The result is null when the import ran through, even if mails were lost. losses_ grows over
    // several calls, while outcomes_ is replaced, so a test that looks at a single run clears
    // losses_ before it.
    MigrationEvents events;
    events.accounts_imported = [this](const std::vector<AccountOutcome>& accounts) { outcomes_ = accounts; };
    events.log_in = log_in_;
    events.mailboxes_imported = cache::UpdateMailboxes;
    events.mails_imported = [this](int64_t, const std::string&, const std::vector<int64_t>&) {
      // The action is taken out before it runs, so it happens at the first batch of mails and not
      // again at a later one.
      if (const auto action = std::exchange(on_first_mails_, {})) action();
    };
    events.finished = [this](const std::set<Loss>& losses, size_t) {
      for (const Loss& loss : losses) losses_.push_back(loss.folder + ":" + loss.name);
    };
    return test::RunImport(folder, std::move(events));
  }

  // "Inbox/a ur": the folder, the subject, and what is known of each: unread, answered, forwarded, starred.
  static std::vector<std::string> ReadMails(test::Client* client, int64_t account) {
    return client->OnDb([&] {
      std::vector<std::string> result;
      entity::Mailboxes mailboxes;
      storage::GetMailboxProvider(account)->ReadMailboxes(&mailboxes);
      for (const entity::Mailbox& mailbox : mailboxes) {
        entity::MailMetas mails;
        storage::GetMailMetaProvider(account)->GetMailsOfMailbox(mailbox.Id, 0, 1 << 20, 0, &mails);
        for (const entity::MailMetaPtr& mail : mails) {
          // The space stays when there are no flags, so a read mail gives "In/a " with a blank at
          // its end. The inbox is told by its type, whatever its display name is.
          result.push_back((mailbox.Type == entity::kInbox ? "In" : mailbox.DisplayName) + "/" + mail->Subject + " " +
                           (mail->Unread ? "u" : "") + (mail->Replied ? "r" : "") + (mail->Forwarded ? "f" : "") +
                           (mail->Starred ? "s" : ""));
        }
      }
      return result;
    });
  }

  // Members of the fixture outlive the locals of a test, so a client is closed before the folder
  // of its profile goes.
  const test::TemporaryFolder profile_, old_;
  std::vector<std::string> losses_;
  std::vector<AccountOutcome> outcomes_;
  std::function<void()> on_first_mails_;
  // Import copies it into the events, so a test has to set it before that call.
  std::function<void(const std::string& email, std::function<void()> done)> log_in_;
};

}  // namespace migration

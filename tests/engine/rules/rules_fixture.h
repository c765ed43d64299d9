/*
 * Gives the rule tests an account on a test server, by IMAP or POP3, and the steps they share.
 * Receive delivers mails to the inbox on the server and then lists it, which brings them to the
 * client and its rules. Settle waits until the changes queued for the server are done, so checks
 * on the server come after it. The account has to exist before rules are set or jobs are counted,
 * as these steps use account_.
 */
#pragma once

#include "model/cache/accounts.h"
#include "storage/account/account_config_provider.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/queue_providers.h"
#include "tests/engine/folders/uplink_fixture.h"
#include "tests/engine/offline_account.h"
#include "tests/engine/rules/rules_test_support.h"
#include "tests/support/becomes.h"

namespace qx {

// An account with rules, by IMAP or POP3.
class RulesFixture : public UplinkFixture {
 protected:
  static constexpr int kPatience = 60'000;  // ms
  static constexpr uint16_t kNobodyListens = 1;

  void StartPOP() {
    client_ = std::make_unique<test::Client>(profile_.path());
    account_ = client_->AddPOPAccount(server_, kUser, "secret");
    // The local folders of a POP3 account have numbers as ids, so the IMAP names in these two
    // members give way to them.
    inbox_ = "1";
    trash_ = "4";
  }
  void SetRules(FilterManager::Rules rules) { FilterManager::GetInstance()->set_rules(account_, std::move(rules)); }
  void Deliver(const std::string& subject) { server_.Deliver(kUser, "INBOX", MakeMessage(subject)); }
  void Receive(std::initializer_list<std::string> subjects) {
    for (const std::string& subject : subjects) Deliver(subject);
    List(inbox_);
  }
  // As another client does it.
  void MoveAllOnServer(const std::string& from, const std::string& to) {
    // The operation goes straight to the IMAP manager and not through the queue that Settle
    // watches, so this method waits for the answer itself.
    auto operation = std::make_shared<mail::IMAPMessagesOperation>(CreateReceivingSessionInfo(account_), 3);
    operation->SetOperationKind(mail::MessagesKind::Move);
    operation->SetFolder(from);
    operation->SetIndexes(shared::IndexSet::CreateWithRange(shared::MakeFullRange()));
    operation->SetDestination(to);
    const auto moved = client_->Expect<mail::IMAPMessagesOperation::Callback>();
    operation->SetCallback(moved);
    mail::GetIMAPOperationManager()->Add(operation);
    EXPECT_FALSE(std::get<0>(moved.Wait()));
  }
  // The server has learnt all that is queued.
  void Settle() {
    // A change still on its way to the database is not in the queue yet, and without this wait the
    // count could be 0 too early.
    test::AwaitDatabase(client_.get());
    EXPECT_TRUE(test::Becomes([this] { return CountQueued(); }, 0, kPatience));
  }

  void SendThrough(uint16_t port) {
    auto server = std::make_shared<entity::SMTPServerConfig>();
    server->host = "127.0.0.1";
    server->port = port;
    server->sslType = entity::ConnectionSecurity::Clear;
    server->user = kUser;
    // The cache serves the running client, and the row written below keeps the server across a
    // Restart.
    cache::ChangeAccount(account_, [&](entity::AccountInfo* info) { info->config.SMTPServerConfig = server; });
    EXPECT_TRUE(
        client_->OnDb([&] { return storage::GetAccountConfigProvider(account_)->SetSMTPServerConfig(server); }));
  }
  size_t CountJobs() {
    return client_->OnDb([this] {
      std::vector<entity::Automator> jobs;
      EXPECT_TRUE(storage::GetAccountStorage(account_)->automator_provider()->Load(0, 1000, &jobs));
      return jobs.size();
    });
  }

  std::string inbox_ = "INBOX", trash_ = "Trash";
};

}  // namespace qx

/*
 * Tests a synchronisation run of a mailbox, started through its scheduler against a test server
 * and the local store. Run returns a log that the callbacks fill, and WaitForAll has to come
 * before a log is compared, except where a test expects the answers at once. The tests cover
 * changes on both sides, a stopped server, the order of the hooked steps and POP accounts.
 */
#include "engine/downlink/sync_downlink_flow.h"

#include "engine/frame/flow_manager.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mail_list_cache.h"
#include "tests/engine/folders/uplink_fixture.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

class SyncDownlinkFlowTest : public UplinkFixture {
 protected:
  // Logs the answers: "listed n, synced, done".
  template <class Scheduler = SyncDownlinkFlowScheduler>
  std::shared_ptr<std::string> Run(const entity::Mailbox& mailbox) {
    // Shared, because the callbacks can still write to it after Run has returned.
    const auto log = std::make_shared<std::string>();
    const auto add = [log](const std::string& answer, const shared::ErrorPtr& error) {
      *log += (log->empty() ? "" : ", ") + answer + (error ? "!" : "");
    };
    SyncDownlinkCallbacks callbacks;
    callbacks.listed = [add](const shared::ErrorPtr& error, const entity::MailMetas& mails, const ListMailResult&) {
      add("listed " + Describe(mails), error);
    };
    callbacks.synced = [add](const shared::ErrorPtr& error) { add("synced", error); };
    // Logs first and passes the answer on afterwards, so the log is complete when WaitForAll sees
    // the answer counted. Just done is registered with the client, once for each Run.
    callbacks.done = [add, done = DoneCallback(client_->Expect<DoneCallback>())](const shared::ErrorPtr& error) {
      add("done", error);
      done(error);
    };
    FlowManager::GetInstance()->Get<Scheduler>()->Start(mailbox, 2, callbacks);
    return log;
  }
  void WaitForAll() {
    EXPECT_TRUE(test::RunUntil([this] { return client_->CountAnswers() == client_->CountRequests(); }, 60000));
  }
  // Uses the current account_, so it follows a test that switches accounts.
  entity::Mailbox Find(const std::string& mailbox) const { return cache::GetMailboxById(account_, mailbox); }
};

TEST_F(SyncDownlinkFlowTest, BothSidesAgreeAfterwards) {
  Start("abc");
  cache::GetMailListCache(account_)->AddMails(client_->ReadStoredMails(account_, "INBOX"));
  server_.Deliver(kUser, "INBOX", MakeMessage("n"));
  auto create = std::make_shared<mail::IMAPFolderOperation>(CreateReceivingSessionInfo(account_), 3);
  create->SetFolders({"New"});
  const auto created = client_->Expect<mail::IMAPFolderOperation::Callback>();
  create->SetCallback(created);
  mail::GetIMAPOperationManager()->Add(create);
  EXPECT_FALSE(std::get<0>(created.Wait()));
  // Moves a, the message with index 1, directly on the server. Waiting for the answer makes sure
  // that it is gone before the run starts.
  auto others = std::make_shared<mail::IMAPMessagesOperation>(CreateReceivingSessionInfo(account_), 3);
  others->SetOperationKind(mail::MessagesKind::Move);
  others->SetIndexes(shared::IndexSet::CreateWithIndex(1));
  others->SetDestination("Work");
  const auto moved = client_->Expect<mail::IMAPMessagesOperation::Callback>();
  others->SetCallback(moved);
  mail::GetIMAPOperationManager()->Add(others);
  EXPECT_FALSE(std::get<0>(moved.Wait()));
  Change("INBOX", "b", "star");

  const auto first = Run(Find("INBOX")), second = Run(Find("INBOX"));  // one run for both
  WaitForAll();
  EXPECT_EQ(*first, "listed n, synced, done");
  EXPECT_EQ(*second, *first);
  // The store has lost a and gained n, while the server has received the star that was set on b
  // locally.
  EXPECT_EQ(Stored("INBOX"), "b* c n");
  EXPECT_EQ(OnServer("INBOX"), "b* c n");
  EXPECT_EQ(Find("New").Id, "New");

  server_.Deliver(kUser, "INBOX", MakeMessage("o"));
  const auto without_listing = Run<SyncDownlinkExFlowScheduler>(Find("INBOX"));
  WaitForAll();
  EXPECT_EQ(*without_listing, "listed , synced, done");
  // The listing came back empty, so o may reach the store only after done; the check repeats until
  // it is there.
  EXPECT_TRUE(test::Becomes([this] { return Stored("INBOX"); }, "b* c n o"));  // on its own
}

TEST_F(SyncDownlinkFlowTest, AFailureEndsTheRunAndNotTheNextOne) {
  Start("a");
  server_.Stop();
  const auto failed = Run(Find("INBOX"));
  const auto starred = Run(cache::GetMailboxByType(account_, -5));  // a view: nothing to wait for
  // Checked before WaitForAll, so this run has to answer without waiting for the failing one.
  EXPECT_EQ(*starred, "listed , synced, done");
  WaitForAll();
  // With the server stopped, neither listed nor synced is called, just done with its error.
  EXPECT_EQ(*failed, "done!");
  server_.Start();
  const auto next = Run(Find("INBOX"));
  WaitForAll();
  EXPECT_EQ(*next, "listed , synced, done");
}

TEST_F(SyncDownlinkFlowTest, WhatElseIsSynchronisedHasItsTurn) {
  Start("");
  std::string ran, failing;
  // Makes a hook that records its name and fails if failing contains that name. The contacts hook
  // never answers, which proves that the run does not wait for it.
  const auto step = [&](const std::string& name) {
    return [&, name](int64_t account, const DoneCallback& done) {
      EXPECT_EQ(account, account_);
      ran += name + " ";
      if (name != "contacts") done(failing.contains(name) ? shared::MakeLogicError(0, "test", name) : nullptr);
    };
  };
  *SyncDownlinkHooks::GetInstance() = {step("settings"), step("pop"),  step("contacts"),
                                       step("up"),       step("down"), [&] { ran += "signatures"; }};
  const auto run = [&](const std::string& mailbox, const std::string& failures) {
    ran.clear();
    failing = failures;
    const auto log = Run(Find(mailbox));
    WaitForAll();
    return ran + ": " + *log;
  };
  // Errors from settings and down do not reach done. An error from up does, and it also keeps down
  // from running, but signatures still come last.
  EXPECT_EQ(run("INBOX", "settings down"), "settings contacts up down signatures: listed , synced, done");
  EXPECT_EQ(run("INBOX", "up"), "settings contacts up signatures: listed , synced, done!");
  account_ = client_->AddPOPAccount(server_, kUser, "secret");
  // For a POP account the settings step is left out and synced is not called.
  EXPECT_EQ(run("1", ""), "contacts up down signatures: listed , done");
}

TEST_F(SyncDownlinkFlowTest, POP3HasOnlyTheListing) {
  server_.Deliver(kUser, "INBOX", MakeMessage("a"));
  client_ = std::make_unique<test::Client>(profile_.path());
  account_ = client_->AddPOPAccount(server_, kUser, "secret");
  const auto inbox = Run(cache::GetMailboxByType(account_, 1));
  const auto outbox = Run(cache::GetMailboxByType(account_, -10));
  // The outbox has to answer before the wait, whereas the inbox may first fetch a from the server.
  EXPECT_EQ(*outbox, "listed , done");
  WaitForAll();
  EXPECT_EQ(*inbox, "listed a, done");
}

}  // namespace
}  // namespace qx

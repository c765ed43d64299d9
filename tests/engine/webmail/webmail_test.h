/*
 * Gives webmail tests a running client with one stored account and a server to play against.
 * Deliver and CountMails act on the server's side through services_.Order, while List,
 * StoreLocalFolder, Replay and Write act on the client's side, so a test changes one side and
 * looks at the other. Helpers that get their answer later wait for it through client_.Expect,
 * which also has the client check at its end that the answer came exactly once.
 */
#pragma once

#include <gmock/gmock.h>

#include "engine/listing/mail_list_service.h"
#include "engine/uplink/uplink_service.h"
#include "engine/webmail/request_context_getter.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mailbox_cache.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/sockets/network_monitor.h"
#include "protocol/channel/session_manager.h"
#include "protocol/rorav/core.h"
#include "shared/service_settings.h"
#include "storage/mail/mailbox_provider.h"
#include "tests/engine_harness/client.h"
#include "tests/engine_harness/webmail_account.h"
#include "tests/peers/channel_services.h"

namespace qx {

inline constexpr char kAnna[] = "anna@mail.example";

// A client with Anna's account, and the webmail server.
class WebmailServerTest : public testing::Test {
 protected:
  // The members are built before this body runs, so the services can already give their settings
  // and the client's threads can take the posted task. AddAccount comes last because it activates
  // the account and waits for that.
  WebmailServerTest() : client_(profile_.path()) {
    platform::SetLoopbackCounts(true);
    shared::SetServiceSettings(shared::JsonRead(services_.settings()));
    shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Startup(); });
    rorav::Core::GetInstance()->SetContextProvider(std::make_shared<RequestContextGetter>());
    account_ = client_.AddAccount(test::MakeWebmailAccount(kAnna, "anna"));
  }
  // This body runs before client_ is destroyed, so the mail thread is still there to take the
  // task. It is only posted, not waited for.
  ~WebmailServerTest() override {
    shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Shutdown(); });
  }

  // Subjects, and "more" when older ones may follow.
  std::string List(const std::string& folder) {
    const auto listed = client_.Expect<ListMailCallback>();
    ListNewMails(cache::GetMailboxById(account_, folder), {}, kAllMails, 2, listed);
    // These names refer to values that `listed` keeps, so it has to live as long as they are used.
    // Two mails "B" and "A" give "B A more" when older ones may follow, else "B A " with the blank
    // at the end.
    const auto& [error, mails, result] = listed.Wait();
    std::string text = error ? shared::ToText(error) : "";
    for (const entity::MailMetaPtr& mail : mails) text += mail->Subject + " ";
    return text + (result.has_more ? "more" : "");
  }
  // `more` is put in as it is after the closing quote of the subject, so it has to begin with a
  // comma and hold whole JSON members. The subject is not escaped either.
  void Deliver(const std::string& subject, const std::string& more = "") {
    services_.Order(R"({"do":"mail","user":"anna@mail.example","subject":")" + subject + "\"" + more + "}");
  }
  // A folder of the user that is only here.
  entity::Mailbox StoreLocalFolder(const std::string& name) {
    // The Id is fixed, so one account has room for one such folder.
    const entity::Mailbox folder{.account_id = account_,
                                 .account_kind = entity::kWebmail,
                                 .Id = "-1000",
                                 .DisplayName = name,
                                 .Type = entity::kUserFolder,
                                 .SyncState = entity::kNotOnServer};
    // The folder goes both into the database and into the cache, because lookups such as the one
    // in List ask the cache and would not see a row that was only inserted.
    client_.OnDb([&] { return storage::GetMailboxProvider(account_)->InsertMailbox(folder); });
    cache::GetMailboxCache(account_)->AddMailboxes({folder});
    return folder;
  }
  // What the user has done goes to the server.
  void Replay() {
    // The callback carries no error: its coming tells only that the loop has reported back. What
    // became of the changes has to be read from the server, for example with CountMails.
    const auto replayed = client_.Expect<std::function<void()>>();
    StartSyncUplinkLoop(account_, 2, replayed);
    replayed.Wait();
  }
  // Builds the mail in memory only. Storing or sending it is up to the test.
  std::shared_ptr<entity::Mail> Write(const std::string& subject) const {
    auto written = std::make_shared<entity::Mail>();
    written->meta = std::make_shared<entity::MailMeta>();
    written->meta->account_id = account_;
    written->meta->account_kind = entity::kWebmail;
    written->meta->Subject = subject;
    written->meta->Froms = {"Anna", kAnna};
    written->meta->Tos = entity::ParseMailAddressList("Ben <ben@mail.example>");
    written->contents = {entity::CreateMailContentForAccountType(entity::kWebmail)};
    written->contents[0]->ContentType = 1;
    written->contents[0]->OrigBody = std::make_shared<std::string>("<p>Hi</p>");
    return written;
  }
  // How many mails of the user, in all folders, have a subject that begins so.
  int CountMails(const std::string& user, const std::string& subject) {
    const std::string mails = services_.Order(R"({"do":"mails","user":")" + user + "\"}");
    int found = 0;
    // The pattern has no closing quote, so "Re" counts both "Re: Hi" and "Report". Stepping `at`
    // on by one keeps the same place from being found again. The blank after the colon has to
    // match how the server prints its JSON.
    for (size_t at = 0; (at = mails.find("\"subject\": \"" + subject, at)) != mails.npos; ++at) ++found;
    return found;
  }

  // The order of these members matters: the client uses the folder of profile_ and the settings of
  // services_, and since destruction runs backwards it is gone before either of them.
  test::ChannelServices services_;
  const test::TemporaryFolder profile_;
  test::Client client_;
  int64_t account_ = 0;
};

}  // namespace qx

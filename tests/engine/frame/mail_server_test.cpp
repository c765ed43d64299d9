/*
 * Registers a server that can list new mails and little else, then shows that a listing stores its
 * mail and that the other requests made here are answered with a sentence of refusal. Most
 * requests go through the public services, which find the server by the account's kind; the login
 * check and sending are asked of the server itself. The registration is shared by the process, so
 * the test takes it back at its end.
 */
#include "engine/frame/mail_server.h"

#include "engine/downlink/downlink_service.h"
#include "engine/fetching/mail_fetch_service.h"
#include "engine/folders/folder_service.h"
#include "engine/listing/list_mail_flow.h"
#include "engine/listing/mail_list_service.h"
#include "engine/listing/save_listed_mails.h"
#include "model/lookup/mailbox_cache_util.h"
#include "tests/engine/offline_account.h"

namespace qx {
namespace {

// A protocol in small: each letter that lies in a box is a mail. What it takes to add one is all here, and the line in
// the test that names it.
class ListLetterboxFlow final : public ListMailFlow {
 public:
  using ListMailFlow::ListMailFlow;

 private:
  // Makes the mail on the thread of the flow, saves it on QX_DB and gives the answer in the bound
  // callback. The save holds copies of the mailbox and of the pointer to the letter, so it does
  // not touch the flow from another thread.
  void DoList(const ListMailOptions&, int) override {
    const auto letter = test::MakeIMAPMail(mailbox().account_id, "A letter");
    // The helper makes an IMAP mail, so kind and place are set to those of the listed mailbox.
    letter->meta->account_kind = mailbox().account_kind;
    letter->meta->Mailbox = mailbox().Id;
    letter->meta->RemoteId = "letter 1";
    const auto save = [mailbox = mailbox(), letter] { return SaveListedMails(mailbox, 0, {letter}); };
    shared::PostTaskForResult(shared::QX_DB, save, weak_.Bind([this](const SavedMails& saved) {
      InvokeCallback(saved.error, saved.mails, false);
      Complete();
    }));
  }
};

class LetterboxServer final : public MailServer {
 public:
  // Gives a flow and no refusal. What is not overridden here falls to MailServer, whose answers
  // are the refusals that the test reads.
  FlowOrRefusal<ListMailFlow> MakeListNewFlow(const entity::Mailbox& mailbox, int) override {
    return {std::make_shared<ListLetterboxFlow>(mailbox)};
  }
};

// No error becomes an empty text, so one comparison checks both the outcome and the wording.
std::string Sentence(const shared::ErrorPtr& error) {
  return error ? error->description : "";
}

TEST(MailServerTest, AProtocolDoesWhatItHasAndRefusesTheRestInWords) {
  const test::TemporaryFolder profile;
  test::Client client(profile.path());
  constexpr entity::AccountKind kLetterbox = entity::kWebmail;
  MailServer::Serve(kLetterbox, std::make_unique<LetterboxServer>());
  entity::AccountInfo info;
  // Kind and address stand in the meta data and in the configuration, and both places are set
  // alike.
  info.meta.type = info.config.Type = kLetterbox;
  info.meta.email = info.config.Email = "anna@example.org";
  auto login = std::make_shared<entity::RoravServerConfig>();
  login->user = "anna";
  login->pass = "secret";
  info.config.RoravServerConfig = login;
  const int64_t account = client.AddAccount(info);
  const entity::Mailbox inbox = cache::GetMailboxByType(account, entity::kInbox);

  const auto listed = client.Expect<ListMailCallback>();
  ListNewMails(inbox, {}, kAllMails, 2, listed);
  // The error's place follows the callback: first for listings and done callbacks, second for a
  // fetched mail or a folder change, third for a folder sync.
  EXPECT_EQ(Sentence(std::get<0>(listed.Wait())), "");
  const entity::MailMetas stored = client.ReadStoredMails(account, inbox.Id);
  // The fetches below need the id of this stored mail, so the test stops here without it.
  ASSERT_EQ(stored.size(), 1u);
  EXPECT_EQ(stored[0]->Subject, "A letter");

  const auto older = client.Expect<ListMailCallback>();
  ListOldMails(inbox, {}, kAllMails, 2, older);
  EXPECT_EQ(Sentence(std::get<0>(older.Wait())), "Older mails of this kind of account cannot be listed.");
  const auto fetched = client.Expect<std::function<void(const entity::MailPtr&, const shared::ErrorPtr&)>>();
  FetchMail(account, stored[0]->LocalId, false, 2, {.fetch_done = fetched});
  EXPECT_EQ(Sentence(std::get<1>(fetched.Wait())), "Mails of this kind of account cannot be fetched.");
  const auto file = client.Expect<DoneCallback>();
  FetchAttachment(account, stored[0]->LocalId, 1, 2, file);
  EXPECT_EQ(Sentence(std::get<0>(file.Wait())), "Attachments of this kind of account cannot be fetched.");
  const auto folders = client.Expect<SyncFoldersCallback>();
  SyncFolders(account, 2, folders);
  EXPECT_EQ(Sentence(std::get<2>(folders.Wait())), "Folders of this kind of account cannot be synchronised.");
  const auto created = client.Expect<FolderOperationCallback>();
  CreateFolder(account, {}, {.display_name = "Bills"}, 2, created);
  EXPECT_EQ(Sentence(std::get<1>(created.Wait())), "Folders of this kind of account cannot be changed.");
  const auto compared = client.Expect<DoneCallback>();
  SyncDownlinkMails(inbox, 2, compared);
  EXPECT_EQ(Sentence(std::get<0>(compared.Wait())),
            "Mails of this kind of account cannot be compared with the server's.");
  const auto checked = client.Expect<DoneCallback>();
  MailServer::Of(kLetterbox)->CheckLogin(info.config, 2, checked);
  EXPECT_EQ(Sentence(std::get<0>(checked.Wait())), "The login of this kind of account cannot be checked.");
  // The refusal comes with the return value, so there is nothing to wait for.
  const auto sent = MailServer::Of(kLetterbox)->MakeSendMailFlow(test::MakeIMAPMail(account, "An answer"));
  EXPECT_EQ(Sentence(sent.refusal), "Mails of this kind of account cannot be sent.");

  // Without this a later test in the same process would still meet the letterbox server.
  MailServer::Serve(kLetterbox, nullptr);
}

}  // namespace
}  // namespace qx

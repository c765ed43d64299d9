/*
 * Follows mails that the user writes from the draft through the outbox to the sent folder, with
 * failures, deletions and interruptions on the way. A test builds a mail with Write, hands it to
 * SaveDraft or SaveToOutbox, plays the result with BeginSending, RecordSent or RecordSendFailure,
 * and lets FileSentMails or the Settle functions tidy up. The state is in the account's storage:
 * Describe shows the mails by folder, DescribeQueue the changes that wait for the server. A draft
 * is hidden while a mail made from it is in the outbox, comes back on failure and goes once the
 * mail is sent.
 */
#include "storage/mail/outgoing_mail.h"

#include "platform/base/task_runner.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mail_property_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/queue_providers.h"
#include "storage/mail/save_mail.h"
#include "storage/mail/sent_mail.h"
#include "storage/mail/server_ids.h"
#include "storage/mail/sync_provider.h"
#include "tests/storage/mail/account_fixture.h"

namespace storage {
namespace {

// Gives the tests accounts with folders, mails of a fixed shape and two short texts that picture
// the storage. Write and Describe belong together: Write puts the subject into the body and the
// word "file" into the attachment, and Describe checks both for each mail that it meets.
class OutgoingMailTest : public AccountFixture {
 protected:
  // IMAP accounts get "Drafts" and "Sent" as folders of the server on top of the default ones,
  // because mails stay in the local folder or the outbox until such folders exist, as
  // MailsWaitForTheirFolder shows. The POP tests find their drafts in "2" and their sent mails in
  // "3".
  AccountStorage* AddAccountWithFolders(entity::AccountKind kind) {
    AccountStorage* const storage = AddAccount(kind);
    for (const entity::Mailbox& mailbox : MakeDefaultMailboxes(storage->account())) {
      EXPECT_TRUE(storage->mailbox_provider()->InsertMailbox(mailbox));
    }
    if (kind == entity::kImap) {
      EXPECT_TRUE(storage->mailbox_provider()->InsertMailbox(
          {.Id = "Drafts", .Type = entity::kDrafts, .SyncState = entity::kOnServer}));
      EXPECT_TRUE(storage->mailbox_provider()->InsertMailbox(
          {.Id = "Sent", .Type = entity::kSent, .SyncState = entity::kOnServer}));
    }
    return storage;
  }

  // As the writing window hands it in: with the ids of what it has opened.
  std::shared_ptr<entity::Mail> Write(AccountStorage* storage, const std::string& text, int64_t id = 0) {
    // An id other than 0 must belong to a stored mail, since the result is dereferenced right
    // away. Such a mail keeps its ids, its attachment and the marks of its row; just the subject
    // and the body are replaced below.
    auto mail = id == 0 ? std::make_shared<entity::Mail>() : LoadFullMail(storage, id);
    if (id == 0) {
      mail->meta = std::make_shared<entity::MailMeta>();
      mail->meta->account_id = storage->account().id;
      mail->meta->Froms.mail = "anna@example.org";
      mail->contents = {entity::CreateMailContentForAccountType(storage->account().kind)};
      mail->attachments = {entity::CreateMailAttachmentForAccountType(storage->account().kind)};
      // New mails share this path, and the file is written anew for each of them, so a mail whose
      // file has been deleted does not spoil the next one.
      mail->attachments[0]->LocalPath = folder_ / "file";
      test::WriteText(folder_ / "file", "file");
    }
    mail->meta->Subject = text;
    mail->contents[0]->OrigBody = std::make_shared<std::string>("<p>" + text + "</p>");
    return mail;
  }

  // "outbox: Hello, hidden draft: Hi"
  std::string Describe(AccountStorage* storage) {
    std::string text;
    // The order here is the order in the result, whatever was saved first. The names used by POP
    // and by IMAP are both tried, and a folder without mails adds nothing.
    for (const char* const folder : {"Drafts", "2", "Sent", "3", "local", "outbox"}) {
      // The conversion to std::string makes this a comparison of text; two plain pointers would be
      // compared by address.
      const std::string id = folder == std::string("local")    ? GetLocalDraftMailboxId(storage->account())
                             : folder == std::string("outbox") ? GetOutboxMailboxId(storage->account())
                                                               : folder;
      storage->mailmeta_provider()->VisitMails(id, 0, 100, [&](const entity::MailMetaPtr& mail) {
        text += (text.empty() ? "" : ", ") + std::string(folder) + ": " + mail->Subject;
        const auto whole = LoadFullMail(storage, mail->LocalId);
        EXPECT_EQ(*whole->contents.at(0)->OrigBody, "<p>" + mail->Subject + "</p>");
        // A second content or attachment would mean that a save had added its parts to those of
        // the row it was to replace.
        EXPECT_EQ(whole->contents.size(), 1u);
        EXPECT_EQ(whole->attachments.size(), 1u);
        EXPECT_EQ(test::ReadText(whole->attachments.at(0)->LocalPath), "file");
        return true;
      });
    }
    return text;
  }
  // "7 of 3 Drafts -2": type, mail, folder, id on the server.
  std::string DescribeQueue(AccountStorage* storage) {
    // The types in the expectations are 7 for the upload of a draft, 5 for a deletion and 8 for
    // the mark that a mail was answered. The whole queue is read, so a test clears it first or
    // compares just its end where earlier changes may still be waiting.
    std::vector<entity::SyncInfo> queue;
    EXPECT_TRUE(storage->sync_provider()->ReadAll(&queue));
    std::string text;
    for (const entity::SyncInfo& change : queue) {
      text += (text.empty() ? "" : ", ") + std::to_string(change.Type) + " of " + std::to_string(change.MailId) + " " +
              change.Mailbox + " " + change.RemoteId;
    }
    return text;
  }
  // Files are deleted in a task of their own.
  void RunTasks() {
    // The quit is posted behind the tasks that already wait, so those have run when Run returns. A
    // task that they post in turn is not waited for.
    platform::RunLoop loop;
    platform::TaskRunner::Current()->Post([&] { loop.Quit(); });
    loop.Run();
  }
};

// "-3" says that the server has had it: the end of the next whole listing removes those that it does not tell of.
TEST_F(OutgoingMailTest, ADraftThatTheServerNeverHadDoesNotCountAsLostWhenItComesBack) {
  AccountStorage* const storage = AddAccountWithFolders(entity::kImap);
  struct Case {
    bool is_queued;
    const char *id, *restored;
  };
  // The upload is still queued, or was refused and is to be repeated, or has left the queue
  // without an answer. Just the last case changes the id, to kIdLost, because that mail may have
  // reached the server.
  for (const auto& [is_queued, id, restored] : {Case{true, entity::kIdOnItsWay, entity::kIdOnItsWay},
                                                Case{false, entity::kToBeUploaded, entity::kToBeUploaded},  // refused
                                                Case{false, entity::kIdOnItsWay, entity::kIdLost}}) {
    SCOPED_TRACE(testing::Message() << is_queued << " " << id);
    // Made anew in each round, so that queued.at(0) below is the upload of this round's draft.
    MailChanges changes;
    const auto draft = Write(storage, "draft");
    ASSERT_TRUE(SaveDraft(storage, false, draft, {}, &changes));
    const int64_t mail = draft->meta->LocalId;
    ASSERT_TRUE(is_queued || storage->sync_provider()->RemoveSyncInfos({changes.queued.at(0).LocalId}));
    // The move is made while the mail counts as on its way, and the id of the case is set
    // afterwards. In the second case the two differ, so RestoreRefusedMoves cannot go by the id in
    // the move alone.
    ASSERT_TRUE(storage->mailmeta_provider()->SetRemoteId(mail, entity::kIdOnItsWay));
    std::vector<entity::SyncInfo> move = {
        MakeMoveSyncInfo(storage->account(), mail, entity::kIdOnItsWay, "Drafts", "Sent")};
    ASSERT_TRUE(storage->sync_provider()->ApplyAndQueueAll(&move));
    ASSERT_TRUE(storage->mailmeta_provider()->SetRemoteId(mail, id));
    ASSERT_TRUE(RestoreRefusedMoves(storage, move));
    entity::MailMetaPtr stored;
    ASSERT_TRUE(storage->mailmeta_provider()->GetMailMeta(mail, &stored));
    EXPECT_EQ(stored->Mailbox, "Drafts");
    EXPECT_EQ(stored->RemoteId, restored);
  }
}

// Else it would count as a mail that the server never had, also once it is sent.
TEST_F(OutgoingMailTest, WhatIsMadeOfAnImportedDraftIsAMailLikeOthers) {
  AccountStorage* const storage = AddAccountWithFolders(entity::kImap);
  MailChanges changes;
  const auto draft = Write(storage, "old");
  ASSERT_TRUE(SaveDraft(storage, false, draft, {}, &changes));
  const int64_t id = draft->meta->LocalId;
  // Write loads the row with this mark and the lost id, so the mail handed to SaveToOutbox brings
  // both along. The row in the outbox must still answer true to BelongsToServer.
  ASSERT_TRUE(storage->mailmeta_provider()->SetImported({id}, entity::kNothingToUpload));
  ASSERT_TRUE(storage->mailmeta_provider()->SetRemoteId(id, entity::kIdLost));
  const auto mail = Write(storage, "new", id);
  ASSERT_TRUE(SaveToOutbox(storage, mail, {.draft = id}, &changes));
  entity::MailMetaPtr stored;
  ASSERT_TRUE(storage->mailmeta_provider()->GetMailMeta(mail->meta->LocalId, &stored));
  EXPECT_TRUE(stored->BelongsToServer());
}

// A save by the user replaces the draft, the automatic copy and, if the mail was opened from
// there, the one in the outbox. An automatic save replaces just the earlier automatic copy. So
// kOutbox with an automatic save leaves three mails: the draft, the new copy in the local folder
// and "sending".
TEST_F(OutgoingMailTest, EachSaveReplacesWhatItShould) {
  // The values index origins below, so both must keep the same order: 0 writes a new mail, 1 opens
  // the automatic copy, 2 the draft and 3 the mail in the outbox.
  enum Origin { kNew, kAuto, kDraft, kOutbox };
  struct Case {
    Origin origin;
    bool automatic;
    const char *pop, *imap;
  };
  // There are a draft and an automatically saved copy, and in one case the mail was taken back from the outbox.
  constexpr Case kCases[] = {
      {kNew, false, "2: new", "Drafts: new"},
      {kNew, true, "2: draft, local: new", "Drafts: draft, local: new"},
      {kAuto, false, "2: new", "Drafts: new"},
      {kAuto, true, "2: draft, local: new", "Drafts: draft, local: new"},
      {kDraft, false, "2: new", "Drafts: new"},
      {kDraft, true, "2: draft, local: new", "Drafts: draft, local: new"},
      {kOutbox, false, "2: new", "Drafts: new"},
      {kOutbox, true, "2: draft, local: new, outbox: sending", "Drafts: draft, local: new, outbox: sending"},
  };
  for (const entity::AccountKind kind : {entity::kPop, entity::kImap}) {
    AccountStorage* storage = AddAccountWithFolders(kind);
    for (const Case& c : kCases) {
      SCOPED_TRACE(testing::Message() << int{kind} << " " << c.origin << " " << c.automatic);
      MailChanges changes;
      const auto draft = Write(storage, "draft"), copy = Write(storage, "auto"), sending = Write(storage, "sending");
      ASSERT_TRUE(SaveDraft(storage, false, draft, {}, &changes));
      ASSERT_TRUE(SaveDraft(storage, true, copy, {.draft = draft->meta->LocalId}, &changes));
      const WrittenMailLinks links{.draft = draft->meta->LocalId, .auto_draft = copy->meta->LocalId};
      // Without links this mail hides no draft. In the other cases it is not saved and its id
      // stays 0, which the deletion at the end passes over.
      ASSERT_TRUE(c.origin != kOutbox || SaveToOutbox(storage, sending, {}, &changes));

      const int64_t origins[] = {0, links.auto_draft, links.draft, sending->meta->LocalId};
      const auto mail = Write(storage, "new", origins[c.origin]);
      ASSERT_TRUE(SaveDraft(storage, c.automatic, mail, links, &changes));
      // Describe opens the attachments. A file that was wrongly deleted along with a replaced mail
      // is missing only after the deletion tasks have run.
      RunTasks();
      EXPECT_EQ(Describe(storage), kind == entity::kPop ? c.pop : c.imap);
      int64_t draft_id = 0;
      EXPECT_TRUE(storage->property_provider()->GetDraftId(mail->meta->LocalId, &draft_id));
      // An automatic copy points at the draft that it belongs to, while a draft saved by the user
      // points at itself.
      EXPECT_EQ(draft_id, c.automatic ? links.draft : mail->meta->LocalId);
      // Empties the folders for the next case. After a save by the user, links.draft is either the
      // same row as the new mail or gone already, and DeleteMail must return true for it all the
      // same.
      for (const int64_t id : {mail->meta->LocalId, links.draft, sending->meta->LocalId}) {
        EXPECT_TRUE(id == 0 || storage->DeleteMail(id));
      }
    }
  }
}

// While the server has no copy, a save changes the row in place. Once it has one, or may have one,
// a save makes a new row with a new message id, queues its upload and then the deletion of the old
// one. For "12" the queue reads "7 of 2 Drafts -2, 5 of 1 Drafts 12", and in the next round "7 of
// 3 Drafts -2, 5 of 2 Drafts -1".
TEST_F(OutgoingMailTest, AnUploadedDraftIsReplacedOnTheServer) {
  AccountStorage* const storage = AddAccountWithFolders(entity::kImap);
  MailChanges changes;
  const auto mail = Write(storage, "first");
  ASSERT_TRUE(SaveDraft(storage, false, mail, {}, &changes));
  // The first mail of a fresh account has the id 1, which this test and later ones write as a
  // literal.
  EXPECT_EQ(DescribeQueue(storage), "7 of 1 Drafts -2");
  // Not there yet: the same row serves.
  ASSERT_TRUE(SaveDraft(storage, false, mail, {.draft = 1}, &changes));
  EXPECT_EQ(mail->meta->LocalId, 1);
  // There, or on its way: the copy is deleted when the new one is there.
  for (const char* const id : {"12", "-1"}) {
    const int64_t old_id = mail->meta->LocalId;
    const std::string message_id = mail->meta->MessageId;
    std::vector<entity::SyncInfo> queue;
    storage->sync_provider()->ReadAll(&queue);
    // What is left from earlier saves would otherwise stand before the two changes expected below.
    for (const entity::SyncInfo& change : queue) storage->sync_provider()->RemoveSyncInfos({change.LocalId});
    // The row alone learns this id. The mail in memory is not told, so SaveDraft has to look at
    // what is stored.
    ASSERT_TRUE(storage->mailmeta_provider()->SetRemoteId(old_id, id));
    changes = {};
    ASSERT_TRUE(SaveDraft(storage, false, mail, {.draft = old_id}, &changes));
    EXPECT_EQ(DescribeQueue(storage),
              "7 of " + std::to_string(old_id + 1) + " Drafts -2, 5 of " + std::to_string(old_id) + " Drafts " + id);
    EXPECT_EQ(changes.queued.size(), 2u);
    EXPECT_NE(mail->meta->MessageId, message_id);
    EXPECT_EQ(Describe(storage), "Drafts: first");
  }
}

// Replacing an uploaded draft ends in the deletion of the server's copy, which may be the only one
// that has the file. So the save must fail as a whole when the file is not at hand, and the stored
// mail must stay as it was.
TEST_F(OutgoingMailTest, TheOnlyCopyOfAnAttachmentIsNotReplaced) {
  AccountStorage* const storage = AddAccountWithFolders(entity::kImap);
  MailChanges changes;
  const auto mail = Write(storage, "first");
  ASSERT_TRUE(SaveDraft(storage, false, mail, {}, &changes) && storage->mailmeta_provider()->SetRemoteId(1, "12"));
  const auto changed = Write(storage, "second", 1);
  changed->attachments[0]->LocalPath.clear();  // not fetched
  EXPECT_FALSE(SaveDraft(storage, false, changed, {.draft = 1}, &changes));
  EXPECT_EQ(Describe(storage), "Drafts: first");
}

TEST_F(OutgoingMailTest, ADraftThatComesBackIsUploaded) {
  AccountStorage* const storage = AddAccountWithFolders(entity::kImap);
  MailChanges changes;
  const auto mail = Write(storage, "draft");
  // The upload of the draft is the first entry in changes.queued, and the draft is hidden once the
  // mail is in the outbox. With that upload gone, RecordSendFailure has to queue a new one when it
  // shows the draft again, or the draft would stay off the server.
  ASSERT_TRUE(SaveDraft(storage, false, mail, {}, &changes) && SaveToOutbox(storage, mail, {.draft = 1}, &changes));
  storage->sync_provider()->RemoveSyncInfos({changes.queued.at(0).LocalId});  // the upload has found no draft
  ASSERT_TRUE(RecordSendFailure(storage, mail->meta->LocalId, "full", &changes));
  EXPECT_EQ(DescribeQueue(storage), "7 of 1 Drafts -2");
}

// While draft 1 is hidden, a listing brings the server's copy of it under the id 8. If the sending
// fails, row 1 comes back and nothing is queued. If it succeeds, row 1 is marked deleted and "5 of
// 1 Drafts 8" removes the copy from the server. The row that the listing has added is gone in both
// cases.
TEST_F(OutgoingMailTest, ADraftThatReachesTheServerWhileItIsHiddenIsThereOnceOrGoes) {
  for (const bool is_sent : {false, true}) {
    AccountStorage* const storage = AddAccountWithFolders(entity::kImap);
    MailMetaProvider* const mails = storage->mailmeta_provider();
    MailChanges changes;
    const auto draft = Write(storage, "draft");
    ASSERT_TRUE(SaveDraft(storage, false, draft, {}, &changes) && mails->SetRemoteId(1, entity::kIdOnItsWay));
    // Copied before the draft is hidden. The message id in it is what links the listed mail to the
    // draft.
    const auto copy = std::make_shared<entity::MailMeta>(*draft->meta);
    const auto mail = Write(storage, "mail");
    ASSERT_TRUE(SaveToOutbox(storage, mail, {.draft = 1}, &changes));
    storage->sync_provider()->RemoveSyncInfos({changes.queued.at(0).LocalId});
    std::vector<ServerCopy> listed = {{.remote_id = "8", .message_id = copy->MessageId}};
    std::vector<ServerPlace> given;
    ASSERT_TRUE(BindServerCopies(storage, "Drafts", &listed, &given));
    // The hidden draft is not given as the match, so the listing stores a row of its own, as the
    // next lines do.
    ASSERT_EQ(listed[0].mail_id, 0);
    // With the old id the listed copy would claim the row of the draft.
    copy->LocalId = 0;
    copy->RemoteId = "8";
    ASSERT_TRUE(mails->InsertMailMetas({copy}));

    const int64_t id = mail->meta->LocalId;
    ASSERT_TRUE(is_sent ? RecordSent(storage, id) : RecordSendFailure(storage, id, "full", &changes));
    // After a failure RecordSendFailure has already brought the draft back. After a success,
    // clearing it away is a step of its own.
    if (is_sent) SettleOutgoingMails(storage);
    entity::MailMetaPtr stored;
    EXPECT_FALSE(mails->GetMailMeta(copy->LocalId, &stored));
    ASSERT_TRUE(mails->GetMailMeta(1, &stored, RowScope::kAll));
    EXPECT_EQ(stored->Deleted, is_sent);
    EXPECT_EQ(DescribeQueue(storage), is_sent ? "5 of 1 Drafts 8" : "");
  }
}

// A draft comes back when the last mail made from it is withdrawn, unless that mail was sent in
// the meantime.
TEST_F(OutgoingMailTest, AMailThatIsDeletedOnItsWayLetsItsDraftGo) {
  AccountStorage* const storage = AddAccountWithFolders(entity::kImap);
  MailChanges changes;
  ASSERT_TRUE(SaveDraft(storage, false, Write(storage, "draft"), {}, &changes) &&
              storage->mailmeta_provider()->SetRemoteId(1, "8"));
  // Each call makes another mail from the same draft and returns its id. The draft is hidden from
  // the first call on.
  const auto queue = [&] {
    const auto mail = Write(storage, "mail");
    EXPECT_TRUE(SaveToOutbox(storage, mail, {.draft = 1}, &changes));
    return mail->meta->LocalId;
  };
  // Not while another mail of that draft waits.
  const int64_t first = queue(), second = queue();
  ASSERT_TRUE(storage->RecycleMails({first}));
  SettleWithdrawnMails(storage, &changes);
  EXPECT_EQ(Describe(storage), "outbox: mail");
  // The client ends before that one has its turn.
  ASSERT_TRUE(storage->DeleteMail(second));
  // SettleWithdrawnMails was not called after the deletion, so this has to find on its own that
  // nothing waits for the draft any more and show it again.
  SettleOutgoingMails(storage);
  EXPECT_EQ(Describe(storage), "Drafts: draft");

  const int64_t too_late = queue();
  // This mail has been both withdrawn and sent. The sending counts for more: the draft does not
  // come back, and its copy 8 is deleted on the server too.
  ASSERT_TRUE(storage->RecycleMails({too_late}) && RecordSent(storage, too_late));
  SettleWithdrawnMails(storage, &changes);
  EXPECT_EQ(Describe(storage), "");
  EXPECT_TRUE(DescribeQueue(storage).ends_with("5 of 1 Drafts 8")) << DescribeQueue(storage);
}

// Takes one reply through a failure, a second try and the filing. In the end the mail is in the
// sent folder, the question is marked as answered and the draft is gone. For IMAP the mark and the
// deletion are queued for the server, in this order.
TEST_F(OutgoingMailTest, ASentMailLeavesItsTraces) {
  for (const entity::AccountKind kind : {entity::kPop, entity::kImap}) {
    AccountStorage* const storage = AddAccountWithFolders(kind);
    MailMetaProvider* const mails = storage->mailmeta_provider();
    MailChanges changes;
    const auto answered = Write(storage, "question");
    // Describe does not visit this folder. The question has a row but no body, which Describe
    // would ask for.
    answered->meta->Mailbox = "INBOX";
    answered->meta->RemoteId = "5";
    ASSERT_TRUE(mails->InsertMailMetas({answered->meta}));
    const auto mail = Write(storage, "draft");
    ASSERT_TRUE(SaveDraft(storage, false, mail, {}, &changes));
    const int64_t draft = mail->meta->LocalId;
    ASSERT_TRUE(mails->SetRemoteId(draft, "8"));

    // Type 1 together with ref makes the mail an answer to the question, which is why Replied is
    // expected on it after the filing.
    const WrittenMailLinks links{.type = 1, .ref = answered->meta->LocalId, .draft = draft};
    ASSERT_TRUE(SaveToOutbox(storage, mail, links, &changes));
    const int64_t id = mail->meta->LocalId;
    EXPECT_EQ(Describe(storage), "outbox: draft");
    // A failure brings the draft back, and the mail can be sent again.
    ASSERT_TRUE(BeginSending(storage, id, "sent-1") && RecordSendFailure(storage, id, "full", &changes));
    EXPECT_EQ(Describe(storage), kind == entity::kPop ? "2: draft, outbox: draft" : "Drafts: draft, outbox: draft");
    ASSERT_TRUE(BeginSending(storage, id, "sent-2"));

    // Once it is sent, nothing sends it again, and a failure cannot be told of it any more.
    ASSERT_TRUE(RecordSent(storage, id));
    // The second call runs only if the first returns false, so this holds just when both are
    // refused.
    EXPECT_FALSE(BeginSending(storage, id, "sent-3") || RecordSendFailure(storage, id, "late", &changes));
    changes = {};
    EXPECT_TRUE(FileSentMails(storage, &changes));
    EXPECT_EQ(Describe(storage), kind == entity::kPop ? "3: draft" : "Sent: draft");
    entity::MailMetaPtr sent, question;
    ASSERT_TRUE(mails->GetMailMeta(id, &sent) && mails->GetMailMeta(answered->meta->LocalId, &question));
    // The id of the second try has replaced that of the first.
    EXPECT_EQ(sent->SentId, "sent-2");
    EXPECT_TRUE(question->Replied);
    const std::string deletion = "5 of " + std::to_string(draft) + " Drafts 8";
    if (kind == entity::kImap) {
      // With the question as mail 1 and the draft as mail 2 this is "8 of 1 INBOX 5, 5 of 2 Drafts
      // 8". Just the end is compared, as the upload of the draft may still stand before it.
      EXPECT_TRUE(
          DescribeQueue(storage).ends_with("8 of " + std::to_string(question->LocalId) + " INBOX 5, " + deletion));
    }
    // Filing does not make the mail ready for sending again either.
    EXPECT_FALSE(BeginSending(storage, id, ""));
  }
}

// Without folders the drafts stay in the local one and the sent mail in the outbox, both File
// functions return false and nothing is queued. Once the folders are there, the user's draft is
// filed and its upload queued, while the automatic copy stays local.
TEST_F(OutgoingMailTest, MailsWaitForTheirFolder) {
  AccountStorage* const storage = AddAccount(entity::kImap);
  MailChanges changes;
  const auto draft = Write(storage, "draft"), copy = Write(storage, "auto"), mail = Write(storage, "mail");
  ASSERT_TRUE(SaveDraft(storage, false, draft, {}, &changes) && SaveDraft(storage, true, copy, {}, &changes) &&
              SaveToOutbox(storage, mail, {}, &changes) && RecordSent(storage, mail->meta->LocalId));
  EXPECT_FALSE(FileSentMails(storage, &changes) || FileKeptDrafts(storage, &changes));
  EXPECT_EQ(Describe(storage), "local: draft, local: auto, outbox: mail");
  EXPECT_EQ(DescribeQueue(storage), "");
  storage->mailbox_provider()->InsertMailbox({.Id = "Drafts", .Type = entity::kDrafts, .SyncState = entity::kOnServer});
  storage->mailbox_provider()->InsertMailbox({.Id = "Sent", .Type = entity::kSent, .SyncState = entity::kOnServer});
  EXPECT_TRUE(FileSentMails(storage, &changes) && FileKeptDrafts(storage, &changes));
  EXPECT_EQ(Describe(storage), "Drafts: draft, Sent: mail, local: auto");
  EXPECT_EQ(DescribeQueue(storage), "7 of 1 Drafts -2");
}

// The message id ties the two rows together. The row from the outbox is the one that stays, and it
// takes over the remote id 3 from the listed one.
TEST_F(OutgoingMailTest, TheServersOwnCopyIsTheSameMail) {
  AccountStorage* const storage = AddAccountWithFolders(entity::kImap);
  MailChanges changes;
  const auto mail = Write(storage, "mail");
  ASSERT_TRUE(SaveToOutbox(storage, mail, {}, &changes) && RecordSent(storage, mail->meta->LocalId));
  // A listing comes before the mail is filed.
  const auto listed = Write(storage, "mail");
  listed->meta->Mailbox = "Sent";
  listed->meta->RemoteId = "3";
  listed->meta->MessageId = mail->meta->MessageId;
  // Stores the meta data alone, as a listing does. The body and the file are in the row of the
  // sent mail, so that one has to survive.
  ASSERT_TRUE(storage->mailmeta_provider()->InsertMailMetas({listed->meta}));
  EXPECT_TRUE(FileSentMails(storage, &changes));
  EXPECT_EQ(Describe(storage), "Sent: mail");
  entity::MailMetaPtr sent;
  ASSERT_TRUE(storage->mailmeta_provider()->GetMailMeta(mail->meta->LocalId, &sent));
  EXPECT_EQ(sent->RemoteId, "3");
}

// The first sending had arrived, although its answer was lost.
TEST_F(OutgoingMailTest, AnEarlierVersionKeepsItsPlaceAmongTheSentOnes) {
  // Both mails have the message id "m@x", but "sent-1" and "sent-2" tell them apart as two
  // sendings, so neither row may take the place of the other. FindUnsavedSentMails then names the
  // edited one alone.
  AccountStorage* const storage = AddAccountWithFolders(entity::kImap);
  MailChanges changes;
  const auto first = Write(storage, "first");
  first->meta->Mailbox = "Sent";
  first->meta->RemoteId = "3";
  first->meta->MessageId = "m@x";
  first->meta->SentId = "sent-1";
  // Stores the body and the attachment as well, since Describe checks them for a mail in "Sent".
  ASSERT_TRUE(SaveMail(storage, first));
  const auto edited = Write(storage, "edited");
  edited->meta->MessageId = "m@x";
  ASSERT_TRUE(SaveToOutbox(storage, edited, {}, &changes));
  const int64_t id = edited->meta->LocalId;
  ASSERT_TRUE(BeginSending(storage, id, "sent-2") && RecordSent(storage, id) && FileSentMails(storage, &changes));
  EXPECT_EQ(Describe(storage), "Sent: first, Sent: edited");
  EXPECT_EQ(FindUnsavedSentMails(storage), std::vector<int64_t>{id}) << "the server lacks it";
}

// FailInterruptedMails is to change just the mail whose sending has no result. "running" gets a
// text that asks the user to send it again, the state 2 and its draft back. "failed" keeps its
// reason "refused", and "sent" keeps the state 0.
TEST_F(OutgoingMailTest, WhatWasInterruptedIsTheUsersToDecide) {
  AccountStorage* const storage = AddAccountWithFolders(entity::kImap);
  MailChanges changes;
  const auto draft = Write(storage, "draft");
  ASSERT_TRUE(SaveDraft(storage, false, draft, {}, &changes));
  const auto running = Write(storage, "running"), failed = Write(storage, "failed"), sent = Write(storage, "sent");
  ASSERT_TRUE(SaveToOutbox(storage, running, {.draft = draft->meta->LocalId}, &changes));
  ASSERT_TRUE(SaveToOutbox(storage, failed, {}, &changes) && SaveToOutbox(storage, sent, {}, &changes));
  ASSERT_TRUE(RecordSendFailure(storage, failed->meta->LocalId, "refused", &changes));
  ASSERT_TRUE(RecordSent(storage, sent->meta->LocalId));
  FailInterruptedMails(storage, &changes);
  EXPECT_EQ(Describe(storage), "Drafts: draft, outbox: running, outbox: failed, outbox: sent");
  std::string reason, old_reason;
  // Starts at 1, so that the 0 expected below has to come from the storage.
  int64_t state = 0, sent_state = 1;
  MailPropertyProvider* const properties = storage->property_provider();
  EXPECT_TRUE(properties->GetSendError(running->meta->LocalId, &reason));
  EXPECT_TRUE(properties->GetSendError(failed->meta->LocalId, &old_reason));
  EXPECT_TRUE(properties->GetSendState(running->meta->LocalId, &state));
  EXPECT_TRUE(properties->GetSendState(sent->meta->LocalId, &sent_state));
  EXPECT_EQ(reason, "发送意外中止，请重新发送");
  EXPECT_EQ(old_reason, "refused");
  EXPECT_EQ(state, 2);
  EXPECT_EQ(sent_state, 0);
}

TEST_F(OutgoingMailTest, NobodyIsToldToRepeatWhatMayHaveArrived) {
  AccountStorage* const storage = AddAccountWithFolders(entity::kPop);
  MailChanges changes;
  // After BeginSending the server may have the mail, and the reason has to say so with the phrase
  // looked for below. A mail with ShowOneRcpt set gets a reason without that phrase.
  for (const bool separately : {false, true}) {
    const auto mail = Write(storage, "mail");
    mail->meta->ShowOneRcpt = separately;
    ASSERT_TRUE(SaveToOutbox(storage, mail, {}, &changes) && BeginSending(storage, mail->meta->LocalId, ""));
    FailInterruptedMails(storage, &changes);
    std::string reason;
    EXPECT_TRUE(storage->property_provider()->GetSendError(mail->meta->LocalId, &reason));
    EXPECT_EQ(reason.contains("可能已经送达"), !separately);
  }
}

// A listed copy with the same message id and sent id proves that an interrupted mail has arrived,
// so "mail" is filed and becomes one with its copy. With ShowOneRcpt set a copy does not prove
// that much: "to each" stays in the outbox beside the copy.
TEST_F(OutgoingMailTest, WhatTheServerHasFiledIsInNoDoubtAfterAKill) {
  AccountStorage* const storage = AddAccountWithFolders(entity::kImap);
  MailChanges changes;
  for (const std::string name : {"mail", "to each"}) {
    const auto mail = Write(storage, name);
    mail->meta->ShowOneRcpt = name == "to each";
    ASSERT_TRUE(SaveToOutbox(storage, mail, {}, &changes) && BeginSending(storage, mail->meta->LocalId, name));
    const auto listed = Write(storage, name);
    listed->meta->Mailbox = "Sent";
    // Taken from the local id, so that the two copies have different ids on the server.
    listed->meta->RemoteId = std::to_string(mail->meta->LocalId);
    listed->meta->MessageId = mail->meta->MessageId;
    listed->meta->SentId = name;
    ASSERT_TRUE(SaveMail(storage, listed));
  }
  // The list of interrupted mails is not asked for by account, so what earlier tests may have left
  // in it is taken out first. The mail counted at the end is then "to each".
  TakeInterruptedMails();
  SettleOutgoingMails(storage);
  EXPECT_EQ(Describe(storage), "Sent: mail, Sent: to each, outbox: to each") << "one copy says nothing of the others";
  EXPECT_EQ(TakeInterruptedMails().size(), 1);
}

// It gives a mail with files another message id.
TEST_F(OutgoingMailTest, AMailThatAWebmailServerHasPutTogetherIsFoundAfterAKill) {
  AccountStorage* const storage = AddAccount(entity::kWebmail);
  ASSERT_TRUE(
      storage->mailbox_provider()->InsertMailbox({.Id = "3", .Type = entity::kSent, .SyncState = entity::kOnServer}));
  MailChanges changes;
  entity::MailMetas listed;
  // Three interrupted mails meet three listed copies. The copy of "report" has the size 1000 and
  // is dated 60,000 ms later, which is close enough. That of "lost" is 604,800,000 ms off, a week,
  // and that of "other files" has the size 5,000,000, so these two mails stay in doubt.
  for (const char* const subject : {"report", "lost", "other files"}) {
    const auto mail = Write(storage, subject);
    mail->meta->OrigDate = 1'700'000'000'000;
    ASSERT_TRUE(SaveToOutbox(storage, mail, {}, &changes) && BeginSending(storage, mail->meta->LocalId, ""));
    const auto copy = std::make_shared<entity::MailMeta>(*mail->meta);
    // Keeps the ids of the copies apart from those of the three mails.
    copy->LocalId += 100;
    copy->RemoteId = "AB";
    copy->Mailbox = "3";
    copy->Size = copy->Subject == "other files" ? 5'000'000 : 1000;
    copy->OrigDate += copy->Subject == "lost" ? 7 * 86'400'000 : 60'000;  // last week's, and this one
    listed.push_back(copy);
  }
  // The mails count as failed by the time the listing is compared, so RecordTakenMails has to
  // consider failed ones too.
  FailInterruptedMails(storage, &changes);
  EXPECT_EQ(RecordTakenMails(storage, listed).size(), 1);
  EXPECT_TRUE(FileSentMails(storage, &changes));
  // "report" has left the outbox and is in none of the folders that Describe visits. The test
  // itself stores no row for the listed copies.
  EXPECT_EQ(Describe(storage), "outbox: lost, outbox: other files");
}

// The first version may have arrived, and servers drop a second mail of the same id.
TEST_F(OutgoingMailTest, OnlyAnEditedMailGetsANewId) {
  // Without a draft the edit at the end starts from the failed mail, otherwise from the draft that
  // the failure has brought back.
  for (const bool had_draft : {false, true}) {
    AccountStorage* const storage = AddAccountWithFolders(entity::kImap);
    MailChanges changes;
    int64_t draft = 0;
    if (had_draft) {
      const auto saved = Write(storage, "old");
      ASSERT_TRUE(SaveDraft(storage, false, saved, {}, &changes));
      draft = saved->meta->LocalId;
    }
    // Sends a mail, lets it fail and returns the message id that it had. The steps are chained, so
    // that none runs after one that went wrong.
    const auto fail = [&](const std::shared_ptr<entity::Mail>& mail) {
      EXPECT_TRUE(SaveToOutbox(storage, mail, {.draft = draft}, &changes) &&
                  BeginSending(storage, mail->meta->LocalId, "sent") &&
                  RecordSendFailure(storage, mail->meta->LocalId, "why", &changes));
      return mail->meta->MessageId;
    };
    const auto first = Write(storage, "old", draft);
    const std::string id = fail(first);
    // Opened from the storage and not changed, so the second sending must have the same id. The
    // text "new" afterwards must lead to another one.
    const auto again = LoadFullMail(storage, first->meta->LocalId);
    EXPECT_EQ(fail(again), id);
    EXPECT_NE(fail(Write(storage, "new", had_draft ? draft : again->meta->LocalId)), id);
  }
}

// Also when the client was killed while the user wrote it anew.
TEST_F(OutgoingMailTest, AFailedMailGoesWithItsNewVersion) {
  for (const bool had_draft : {false, true}) {
    AccountStorage* const storage = AddAccountWithFolders(entity::kImap);
    MailChanges changes;
    int64_t draft = 0, replaced = 0;
    if (had_draft) {
      const auto saved = Write(storage, "old");
      ASSERT_TRUE(SaveDraft(storage, false, saved, {}, &changes));
      draft = saved->meta->LocalId;
    }
    const auto failed = Write(storage, "old", draft);
    ASSERT_TRUE(SaveToOutbox(storage, failed, {.draft = draft}, &changes));
    ASSERT_TRUE(RecordSendFailure(storage, failed->meta->LocalId, "why", &changes));
    // The edit starts from the failed mail in the outbox and is kept as an automatic copy alone,
    // which is the state that a killed client leaves behind.
    const auto written = Write(storage, "new", failed->meta->LocalId);
    ASSERT_TRUE(SaveDraft(storage, true, written, {.draft = draft}, &changes));
    const int64_t recovered = written->meta->LocalId;
    // After a restart the automatic copy is what the user gets back, so the mail that it replaces
    // has to be found through the stored draft id. The failed mail, the draft and the copy must
    // all be gone once the new version is in the outbox.
    ASSERT_TRUE(storage->property_provider()->GetDraftId(recovered, &replaced));
    ASSERT_TRUE(SaveToOutbox(storage, Write(storage, "new", recovered), {.draft = replaced, .auto_draft = recovered},
                             &changes));
    EXPECT_EQ(Describe(storage), "outbox: new") << had_draft;
  }
}

TEST_F(OutgoingMailTest, AFailedMailWhoseDraftWasEditedIsNotSentByItself) {
  AccountStorage* const storage = AddAccountWithFolders(entity::kPop);
  MailChanges changes;
  const auto save_draft = [&](const std::string& text, int64_t date, int64_t draft) {
    const auto mail = Write(storage, text, draft);
    mail->meta->OrigDate = date;
    EXPECT_TRUE(SaveDraft(storage, false, mail, {.draft = draft}, &changes));
    return mail->meta->LocalId;
  };
  const int64_t draft = save_draft("old", 5'000'000, 0);
  const auto failed = Write(storage, "old", draft);
  ASSERT_TRUE(SaveToOutbox(storage, failed, {.draft = draft}, &changes));
  // A mail that failed for this reason waits for another try without the user, so FindWaitingMails
  // names it as long as its draft is unchanged.
  ASSERT_TRUE(RecordSendFailure(storage, failed->meta->LocalId, "why", &changes, entity::kLoginRefused));
  EXPECT_EQ(FindWaitingMails(storage).size(), 1u);
  EXPECT_EQ(FindEditedDraft(storage, failed->meta->LocalId), 0);
  // The new date, 1,000,000, lies before the 5,000,000 of the first draft, so a search for a later
  // date would miss the edit. FindEditedDraft must still return this draft, and the failed mail
  // must no longer wait.
  const int64_t edited = save_draft("new", 1'000'000, draft);  // the clock was set back
  EXPECT_TRUE(FindWaitingMails(storage).empty());
  EXPECT_EQ(FindEditedDraft(storage, failed->meta->LocalId), edited);
}

TEST_F(OutgoingMailTest, OnlyWhatNobodyHasCancelledLeavesByItself) {
  // There is no named constant for it here. It is to behave like kOtherFailure: no waiting and no
  // doubt.
  constexpr auto kOfEarlierVersion = static_cast<entity::SendFailureKind>(2);
  AccountStorage* const storage = AddAccountWithFolders(entity::kActiveSync);
  const struct {
    entity::SendFailureKind kind;
    bool waits, may_have_arrived;
  } cases[] = {{entity::kServerMissing, true, false},
               {entity::kLoginRefused, true, false},
               {entity::kOtherFailure, false, false},
               {kOfEarlierVersion, false, false},
               {entity::kInDoubt, false, true}};
  for (const auto& [kind, waits, may_have_arrived] : cases) {
    MailChanges changes;
    const auto mail = Write(storage, "mail");
    ASSERT_TRUE(SaveToOutbox(storage, mail, {}, &changes));
    const int64_t id = mail->meta->LocalId;
    ASSERT_TRUE(RecordSendFailure(storage, id, "why", &changes, kind));
    // The bool counts as 0 or 1. This works because LeaveToUser has taken the mails of earlier
    // rounds off the list.
    EXPECT_EQ(FindWaitingMails(storage).size(), waits) << kind;
    // Ends the waiting but keeps the reason and, for kInDoubt, the knowledge that the mail may
    // have arrived.
    EXPECT_TRUE(LeaveToUser(storage, id));
    EXPECT_TRUE(FindWaitingMails(storage).empty()) << kind;
    EXPECT_EQ(MayHaveArrived(storage, id), may_have_arrived) << kind;
    std::string reason;
    EXPECT_TRUE(storage->property_provider()->GetSendError(id, &reason));
    EXPECT_EQ(reason, "why");
  }
}

TEST_F(OutgoingMailTest, WhatAnEarlierVersionCouldNotSendWaitsForTheUser) {
  AccountStorage* storage = AddAccountWithFolders(entity::kActiveSync);
  const int64_t account = storage->account().id;
  // The texts tell of a wrong account or password, of a failed connection and of a mail that may
  // have been delivered. When no kind is stored, the third is to be read as kInDoubt, and the
  // first two as kOtherFailure, which does not wait for another try.
  const std::pair<const char*, entity::SendFailureKind> cases[] = {
      {"原因：帐号或密码错误", entity::kOtherFailure},
      {"原因：服务器连接失败，请稍后重试", entity::kOtherFailure},
      {"原因：服务器没有确认，邮件可能已经送达，请核实后再重新发送", entity::kInDoubt},
  };
  MailChanges changes;
  std::vector<int64_t> ids;
  for (const auto& [text, kind] : cases) {
    const auto mail = Write(storage, text);
    ASSERT_TRUE(SaveToOutbox(storage, mail, {}, &changes));
    ids.push_back(mail->meta->LocalId);
    ASSERT_TRUE(RecordSendFailure(storage, ids.back(), text, &changes));
  }
  // The path and the account id are fetched before the account is closed, as the old storage
  // pointer is not used after that. Reopen supplies the new one.
  const std::string path = storage->folder() + "/mail.db";
  MainStorage::GetInstance()->CloseAccountStorage(account);
  Connection2 connection;
  // Empties this property in all rows, so that the kind has to be told from the text of the error.
  ASSERT_TRUE(connection.Open(path) && connection.Execute("UPDATE MailProperty SET Prop3=NULL"));
  connection.Close();
  storage = Reopen(account);
  ASSERT_TRUE(storage);
  for (size_t i = 0; i < ids.size(); ++i) {
    std::string reason;
    entity::SendFailureKind kind = entity::kOtherFailure;
    EXPECT_TRUE(storage->property_provider()->GetSendError(ids[i], &reason, nullptr, &kind));
    EXPECT_EQ(std::pair(reason, kind), std::pair(std::string(cases[i].first), cases[i].second));
  }
  EXPECT_TRUE(MayHaveArrived(storage, ids[2]));
}

// The links name a mail in the sent folder, which is neither a draft nor an automatic copy.
// Saving, sending and filing replace or delete what such links stand for, so they have to check
// what the id belongs to. "other" must outlast both rounds.
TEST_F(OutgoingMailTest, IdsOfOtherMailsDoNoHarm) {
  AccountStorage* const storage = AddAccountWithFolders(entity::kImap);
  const auto other = Write(storage, "other");
  other->meta->Mailbox = "Sent";
  ASSERT_TRUE(storage->mailmeta_provider()->InsertMailMetas({other->meta}));
  const int64_t id = other->meta->LocalId;
  for (const bool automatic : {false, true}) {
    MailChanges changes;
    const auto mail = Write(storage, "mail");
    ASSERT_TRUE(SaveDraft(storage, automatic, mail, {.draft = id, .auto_draft = id}, &changes));
    ASSERT_TRUE(SaveToOutbox(storage, mail, {.draft = id, .auto_draft = id}, &changes));
    ASSERT_TRUE(RecordSent(storage, mail->meta->LocalId) && FileSentMails(storage, &changes));
    entity::MailMetaPtr found;
    ASSERT_TRUE(storage->mailmeta_provider()->GetMailMeta(id, &found));
    EXPECT_EQ(found->Subject, "other");
  }
}

TEST_F(OutgoingMailTest, AScheduledMailGoesOutOnce) {
  AccountStorage* const storage = AddAccountWithFolders(entity::kImap);
  MailChanges changes;
  const auto mail = Write(storage, "later");
  mail->meta->SetScheduleDelivery(true);
  // For a scheduled mail this is the time at which it is to go out, and the same 5000 is expected
  // in the schedule. The draft gets that entry and no upload is queued.
  mail->meta->OrigDate = 5000;
  ASSERT_TRUE(SaveDraft(storage, false, mail, {}, &changes));
  std::vector<ScheduledMail> scheduled;
  ASSERT_TRUE(storage->schedule_mail_provider()->GetAll(&scheduled));
  ASSERT_EQ(scheduled.size(), 1u);
  EXPECT_EQ(scheduled[0].time, 5000);
  EXPECT_EQ(DescribeQueue(storage), "");
  // Entering the outbox has to remove the entry from the schedule, or the mail would come up for
  // sending a second time.
  ASSERT_TRUE(SaveToOutbox(storage, mail, {.draft = mail->meta->LocalId}, &changes));
  ASSERT_TRUE(storage->schedule_mail_provider()->GetAll(&scheduled));
  EXPECT_TRUE(scheduled.empty());
}

}  // namespace
}  // namespace storage

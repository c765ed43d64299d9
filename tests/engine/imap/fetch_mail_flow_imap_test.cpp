/*
 * Fetches mails and attachments from a Dovecot server that the tests run, and checks the order of
 * the callbacks as well as what the store holds afterwards. The fixture delivers four mails and
 * lists them, which stores them without their texts; the tests then fetch by local id. To reach
 * the rarer paths they stop the server, rebuild its folder or change the stored remote id. Results
 * are read back from the store on the database thread.
 */
#include "engine/imap/fetch_mail_flow_imap.h"

#include <filesystem>

#include "engine/fetching/mail_fetch_service.h"
#include "engine/listing/mail_list_service.h"
#include "engine/listing/new_mail_notifier.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mail_list_cache.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/delegates.h"
#include "shared/charset.h"
#include "storage/account/account_path_provider.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/attachment_provider.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/mail_content_provider.h"
#include "storage/mail/mail_meta_provider.h"
#include "tests/engine_harness/client.h"

namespace qx {
namespace {

constexpr const char* kUser = "anna@example.org";

// A text in two forms, a picture in it, and a file.
std::string MakeMessage(const std::string& subject, const std::string& more = {}) {
  // The same arguments give the same message, Message-ID included, so a test can deliver a mail
  // again after a rebuild and have it recognised. What is given as more stands behind the picture,
  // so the page still begins with the subject's paragraph.
  return "From: bert@example.org\r\nSubject: " + subject + "\r\nMessage-ID: <" + subject +
         "@example.org>\r\nMIME-Version: 1.0\r\nContent-Type: multipart/mixed; boundary=m\r\n\r\n"
         "--m\r\nContent-Type: multipart/related; boundary=r\r\n\r\n"
         "--r\r\nContent-Type: multipart/alternative; boundary=a\r\n\r\n"
         "--a\r\nContent-Type: text/plain; charset=utf-8\r\nContent-Transfer-Encoding: quoted-printable\r\n\r\n"
         "Gr=C3=BC=C3=9Fe\r\n"
         "--a\r\nContent-Type: text/html; charset=utf-8\r\n\r\n<p>Grüße " +
         subject + "</p><img src=\"cid:p1\">" + more +
         "\r\n--a--\r\n"
         "--r\r\nContent-Type: image/png\r\nContent-ID: <p1>\r\nContent-Transfer-Encoding: "
         "base64\r\n\r\nUE5H\r\n--r--\r\n"
         "--m\r\nContent-Type: text/csv; name=a.csv\r\nContent-Disposition: attachment; filename=a.csv\r\n\r\n" +
         std::string(100'000, 'x') + "\r\n--m--\r\n";
}

class FetchMailFlowIMAPTest : public testing::Test {
 protected:
  FetchMailFlowIMAPTest() {
    server_.AddUser(kUser, "secret");
    // The mails lie on the server before the client exists, so the one listing below finds all
    // four.
    for (const char* subject : {"1", "2", "3", "4"}) server_.Deliver(kUser, "INBOX", MakeMessage(subject));
    client_ = std::make_unique<test::Client>(profile_.path());
    NewMailNotifier::GetInstance()->SetPrefetch({});  // the tests fetch themselves
    account_ = client_->AddIMAPAccount(server_, kUser, "secret");
    const auto listed = client_->Expect<ListMailCallback>();
    ListNewMails(cache::GetMailboxById(account_, "INBOX"), {}, kAllMails, 2, listed);
    for (const entity::MailMetaPtr& mail : std::get<1>(listed.Wait())) ids_[mail->Subject] = mail->LocalId;
    // A constructor cannot use ASSERT_EQ, which returns from the function, so a failure here is
    // noted and the test still runs.
    EXPECT_EQ(ids_.size(), 4u);
  }

  // The account's storage belongs to QX_DB, so the mail is loaded there while the test waits.
  std::shared_ptr<entity::Mail> Load(int64_t mail) {
    return client_->OnDb([&] { return storage::LoadFullMail(account_, mail); });
  }
  // What a fetch tells, in its order: "loaded content picture done".
  std::string Fetch(int64_t mail, bool content_only) {
    // The callbacks write to this local by reference, so Fetch must not return before fetch_done
    // has come. A "!" marks an error: a mail without texts gives "loaded content! done!" when the
    // server is stopped.
    std::string told;
    FetchMailCallbacks callbacks;
    callbacks.mail_loaded = [&](const entity::MailPtr&, const shared::ErrorPtr& error) {
      told += error ? "loaded! " : "loaded ";
    };
    callbacks.content_fetched = [&](int64_t, int64_t, bool, const shared::ErrorPtr& error) {
      told += error ? "content! " : "content ";
    };
    callbacks.inline_attachment_fetched = [&](int64_t, const entity::AttachmentPtr&, const shared::ErrorPtr& error) {
      told += error ? "picture! " : "picture ";
    };
    const auto done = client_->Expect<std::function<void(const entity::MailPtr&, const shared::ErrorPtr&)>>();
    callbacks.fetch_done = done;
    FetchMail(account_, mail, content_only, 3, callbacks);
    // The plus operator takes told by reference and reads it after Wait has returned, so the words
    // that the callbacks add during the wait are in the result.
    return told + (std::get<1>(done.Wait()) ? "done!" : "done");
  }

  // The content of the mail's file; "!": it did not come.
  std::string FetchFile(int64_t mail) {
    const auto done = client_->Expect<DoneCallback>();
    // In these messages the second type is the csv file and the first type the picture in the
    // text. With at(0) a mail without a file throws instead of reading past the end.
    FetchAttachment(account_, mail, Load(mail)->GetAttachmentsOfType2().at(0)->LocalId, 2, done);
    // The mail is loaded anew, because the path of the file is known to the store only after the
    // fetch.
    return std::get<0>(done.Wait()) ? "!" : test::ReadText(Load(mail)->GetAttachmentsOfType2()[0]->LocalPath);
  }
  // Changes the id in the store alone; the server keeps the mail under its own number.
  void SetRemoteId(int64_t mail, const std::string& id) {
    EXPECT_TRUE(client_->OnDb([&] { return storage::GetMailMetaProvider(account_)->SetRemoteId(mail, id); }));
  }

  const test::TemporaryFolder profile_;
  test::Dovecot server_;
  std::unique_ptr<test::Client> client_;
  int64_t account_ = 0;
  std::map<std::string, int64_t> ids_;
};

TEST_F(FetchMailFlowIMAPTest, BodiesThenPicturesOnce) {
  // Listing alone brings no text, so there is no summary yet.
  EXPECT_FALSE(Load(ids_["1"])->meta->Summary);
  EXPECT_EQ(Fetch(ids_["1"], true), "loaded content done");
  auto mail = Load(ids_["1"]);
  ASSERT_EQ(mail->contents.size(), 2u);
  EXPECT_EQ(*mail->contents[0]->OrigBody, "Grüße");
  EXPECT_TRUE(mail->contents[1]->OrigBody->starts_with("<p>Grüße 1</p>"));
  ASSERT_TRUE(mail->meta->Summary);
  EXPECT_EQ(*mail->meta->Summary, "Grüße 1");
  ASSERT_EQ(mail->GetAttachmentsOfType1().size(), 1u);
  // The picture is known from the structure, but a fetch of the content alone leaves its path
  // empty.
  EXPECT_EQ(mail->GetAttachmentsOfType1()[0]->LocalPath, "");

  EXPECT_EQ(Fetch(ids_["1"], false), "loaded content picture done");
  EXPECT_EQ(test::ReadText(Load(ids_["1"])->GetAttachmentsOfType1()[0]->LocalPath), "PNG");
  // From here on a fetch can succeed only with what is stored. Mail 1 has its texts and its
  // picture, which is not told again; mail 2 was listed but not fetched, so it fails.
  server_.Stop();
  EXPECT_EQ(Fetch(ids_["1"], false), "loaded content done");  // all is here
  EXPECT_EQ(Fetch(ids_["2"], false), "loaded content! done!");
}

TEST_F(FetchMailFlowIMAPTest, AMailThatHasLostItsTextsGetsThemAgain) {
  // Mail 1 keeps its attachments and loses its texts; mail 2 loses both.
  for (const bool has_files : {true, false}) {
    const int64_t mail = ids_[has_files ? "1" : "2"];
    EXPECT_EQ(Fetch(mail, false), "loaded content picture done");
    EXPECT_EQ(FetchFile(mail).size(), 100'000u);
    EXPECT_TRUE(client_->OnDb([&] {
      storage::AccountStorage* const storage = storage::GetAccountStorage(account_);
      std::vector<int64_t> lost;
      // The list of attachments to keep is empty, so none of mail 2 stays.
      return storage->content_provider()->DeleteByMailId(mail) &&
             (has_files || storage->attachment_provider()->DeleteOthers(mail, {}, &lost));
    }));
    EXPECT_EQ(Load(mail)->contents.size(), 0u);
    // The mail is told as loaded a second time, because what was told first had no texts. The
    // picture is fetched again only where its record was lost.
    EXPECT_EQ(Fetch(mail, false), has_files ? "loaded loaded content done" : "loaded loaded content picture done");
    const auto whole = Load(mail);
    ASSERT_EQ(whole->contents.size(), 2u);
    EXPECT_EQ(*whole->contents[0]->OrigBody, "Grüße");
    ASSERT_EQ(whole->attachments.size(), 2u);
    EXPECT_EQ(test::ReadText(whole->GetAttachmentsOfType1().at(0)->LocalPath), "PNG");
    // The fetch restores the record of mail 2's file but not its content, which has to be asked
    // for by itself; hence the size 0.
    EXPECT_EQ(test::ReadText(whole->GetAttachmentsOfType2().at(0)->LocalPath).size(), has_files ? 100'000u : 0u);
  }
}

// It is examined, packed and unpacked on other threads than a short one.
TEST_F(FetchMailFlowIMAPTest, ALongTextComesWholeAndIsReadAgain) {
  std::string numbers;
  // The product wraps at 32 bits, which is defined for unsigned numbers: 1 is followed by
  // 1015568748. The sequence is the same in every run. Its lowest three bits go through all eight
  // values in turn, so every eighth number ends a line and no row of numbers is longer than 87
  // characters.
  for (uint32_t number = 1; numbers.size() < 1'000'000; number = number * 1664525 + 1013904223) {
    numbers += std::to_string(number) + (number % 8 == 0 ? "\r\n" : " ");
  }
  server_.Deliver(kUser, "INBOX", MakeMessage("long", "<p>" + numbers + "the end</p>"));
  const auto listed = client_->Expect<ListMailCallback>();
  ListNewMails(cache::GetMailboxById(account_, "INBOX"), {}, kAllMails, 2, listed);
  // The fixture has listed the four older mails already, so the long one comes first in this
  // answer.
  const int64_t id = std::get<1>(listed.Wait()).at(0)->LocalId;
  // The first round brings the text from the server, the second reads what the first has stored.
  // Both must give the beginning and the end of the text.
  for (int time = 0; time < 2; ++time) {
    const auto done = client_->Expect<std::function<void(const entity::MailPtr&, const shared::ErrorPtr&)>>();
    FetchMail(account_, id, true, 3, {.fetch_done = done});
    const entity::MailPtr mail = std::get<0>(done.Wait());
    // The null check comes first, since the mail is missing when the fetch fails.
    ASSERT_TRUE(mail && mail->contents.size() == 2) << time;
    const std::string& text = *mail->contents[1]->OrigBody;
    EXPECT_TRUE(text.starts_with("<p>Grüße long</p>") && text.find("the end</p>") != text.npos) << time;
    EXPECT_EQ(mail->GetAttachmentsOfType1().size(), 1u) << "the picture stands in the text";
    EXPECT_TRUE(mail->meta->Summary && mail->meta->Summary->starts_with("Grüße long")) << time;
  }
}

// Neither names its charset. Of a few letters in a header nobody can tell which they are.
TEST_F(FetchMailFlowIMAPTest, ASubjectIsReadLikeTheTextThatComesLater) {
  // Both are bytes in windows-1251, and the message says so nowhere. The whole sentence gives
  // enough letters to tell the charset, the one word of the subject does not.
  std::string subject, text;
  ASSERT_TRUE(shared::ConvertUtf8ToCharset("Лодка", "windows-1251", &subject));
  ASSERT_TRUE(
      shared::ConvertUtf8ToCharset("Привет, завтра мы едем на озеро и берём с собой лодку.", "windows-1251", &text));
  server_.Deliver(kUser, "INBOX",
                  "From: bert@example.org\r\nSubject: " + subject + "\r\nContent-Type: text/plain\r\n\r\n" + text);
  const auto listed = client_->Expect<ListMailCallback>();
  ListNewMails(cache::GetMailboxById(account_, "INBOX"), {}, kAllMails, 2, listed);
  const entity::MailMetaPtr mail = std::get<1>(listed.Wait()).at(0);
  EXPECT_NE(mail->Subject, "Лодка") << "then this case shows nothing";
  EXPECT_EQ(Fetch(mail->LocalId, false), "loaded loaded content done") << "again, with its names";
  // The charset found in the text has been used for the subject too, and the result is stored.
  EXPECT_EQ(Load(mail->LocalId)->meta->Subject, "Лодка");
}

TEST_F(FetchMailFlowIMAPTest, TheMailIsFoundInARebuiltFolder) {
  server_.Stop();
  server_.RebuildFolder(kUser, "INBOX");  // the next one cannot get its UIDVALIDITY
  std::filesystem::remove_all(server_.mail_folder(kUser));
  // Mail 1 was the first in the folder and is now the third, so its old number would lead to mail
  // 4. The summary below shows that the right one came.
  for (const char* subject : {"4", "3", "1"}) server_.Deliver(kUser, "INBOX", MakeMessage(subject));
  server_.Start();
  EXPECT_EQ(Fetch(ids_["1"], true), "loaded content done");
  EXPECT_EQ(*Load(ids_["1"])->meta->Summary, "Grüße 1");
}

TEST_F(FetchMailFlowIMAPTest, AnAttachmentIsFoundInARebuiltFolder) {
  server_.Stop();
  // The mails stay where they are this time and only the numbering starts anew, so the stored
  // number no longer counts by itself.
  server_.RebuildFolder(kUser, "INBOX");
  server_.Start();
  EXPECT_EQ(FetchFile(ids_["1"]).size(), 100'000u);
}

TEST_F(FetchMailFlowIMAPTest, AMailThatWaitsForItsUidIsSoughtAndNeverShownEmpty) {
  // Negative remote ids are marks and not numbers of the server. With these two the mail has to be
  // looked for on the server, which fails while it is stopped and must not leave an empty mail
  // that passes for fetched.
  for (const auto& [marker, subject] : {std::pair{"-1", "1"}, {"-3", "2"}}) {
    SCOPED_TRACE(marker);
    const int64_t mail = ids_[subject];
    SetRemoteId(mail, marker);
    server_.Stop();
    EXPECT_EQ(Fetch(mail, true), "loaded content! done!");
    server_.Start();
    EXPECT_EQ(Fetch(mail, true), "loaded content done");
    ASSERT_TRUE(Load(mail)->meta->Summary);
    EXPECT_EQ(*Load(mail)->meta->Summary, std::string("Grüße ") + subject);
    // The fetch before may have stored the number it found, so the mark is set again to make the
    // attachment take the same way.
    SetRemoteId(mail, marker);
    EXPECT_EQ(FetchFile(mail).size(), 100'000u);
  }
  SetRemoteId(ids_["3"], "-4");  // only here
  // With this mark missing texts are no error, as there is nowhere to get them from. The file,
  // which was not fetched before, does fail.
  EXPECT_EQ(Fetch(ids_["3"], true), "loaded content done");
  EXPECT_EQ(FetchFile(ids_["3"]), "!");
  // Mail 4 still lies on the server under its own number. An ordinary number is taken at its word,
  // though, and the fetch fails instead of searching.
  SetRemoteId(ids_["4"], "77");  // another client has deleted it
  EXPECT_EQ(Fetch(ids_["4"], true), "loaded content! done!");
  EXPECT_EQ(FetchFile(ids_["4"]), "!");
}

TEST_F(FetchMailFlowIMAPTest, WhoAsksAgainInHisAnswerIsAnswered) {
  FetchMailCallbacks first, second;
  const auto done = client_->Expect<decltype(second.fetch_done)>();
  second.fetch_done = done;
  // The second fetch begins inside the answer of the first, when the first flow may still be
  // listed for this mail. If the request merely joined that flow, nobody would answer it, and the
  // wait below would fail.
  first.fetch_done = [&](const entity::MailPtr&, const shared::ErrorPtr&) {
    FetchMail(account_, ids_["1"], false, 3, second);
  };
  FetchMail(account_, ids_["1"], false, 3, first);
  EXPECT_TRUE(std::get<0>(done.Wait()));
}

// The user opens a mail that is being fetched ahead.
TEST_F(FetchMailFlowIMAPTest, TwoFetchesAtOnceFindALinkedFileOnce) {
  // The page holds a link to a big file. It is found when the text is read and is kept in
  // huge_attachments, apart from the parts of the message.
  server_.Deliver(kUser, "INBOX",
                  MakeMessage("5",
                              "<div id=divBrellinBigAttach><a download=https://example.org/1 "
                              "expiretime=1700000000 filesize=6 filename=b></a></div>"));
  const auto listed = client_->Expect<ListMailCallback>();
  ListNewMails(cache::GetMailboxById(account_, "INBOX"), {}, kAllMails, 2, listed);
  const int64_t mail = std::get<1>(listed.Wait()).at(0)->LocalId;
  FetchMailCallbacks ahead;
  const auto done = client_->Expect<decltype(ahead.fetch_done)>();
  ahead.fetch_done = done;
  // Nothing waits for this fetch before the next one starts, so both meet the same page. Without
  // care each would store the linked file, and the count would be 2.
  FetchMail(account_, mail, true, 2, ahead);
  Fetch(mail, false);
  done.Wait();
  EXPECT_EQ(Load(mail)->huge_attachments.size(), 1u);
}

TEST_F(FetchMailFlowIMAPTest, AttachmentsComeOnceForAllWhoWait) {
  const int64_t mail = ids_["1"], attachment = Load(mail)->GetAttachmentsOfType2()[0]->LocalId;
  // A progress of -1 means that no fetch is under way. It is 0 as soon as FetchAttachment has
  // returned, before the loop has run.
  EXPECT_EQ(GetAttachmentProgress(account_, mail, attachment), -1);
  const auto first = client_->Expect<DoneCallback>(), second = client_->Expect<DoneCallback>();
  FetchAttachment(account_, mail, attachment, 2, first);
  EXPECT_EQ(GetAttachmentProgress(account_, mail, attachment), 0);
  // This request finds the first one still running and shares its result; both callbacks must
  // come.
  FetchAttachment(account_, mail, attachment, 2, second);
  EXPECT_FALSE(std::get<0>(first.Wait()));
  EXPECT_FALSE(std::get<0>(second.Wait()));
  const std::string path = Load(mail)->GetAttachmentsOfType2()[0]->LocalPath;
  EXPECT_EQ(std::filesystem::file_size(path), 100'000u);

  const auto again = client_->Expect<DoneCallback>(), cancelled = client_->Expect<DoneCallback>(),
             unknown = client_->Expect<DoneCallback>(), gone = client_->Expect<DoneCallback>();
  // The store still names the path, but the file is gone. The fetch has to look at the disk and
  // bring the file again rather than answer from the record.
  std::filesystem::remove(path);
  FetchAttachment(account_, mail, attachment, 2, again);
  EXPECT_FALSE(std::get<0>(again.Wait()));
  EXPECT_TRUE(std::filesystem::exists(path));
  std::filesystem::remove(path);
  FetchAttachment(account_, mail, attachment, 2, cancelled);
  // Who waits for a cancelled fetch still gets an answer, with an error, and the progress goes
  // back to -1.
  CancelAttachmentFetch(account_, mail, attachment);
  EXPECT_TRUE(std::get<0>(cancelled.Wait()));
  EXPECT_EQ(GetAttachmentProgress(account_, mail, attachment), -1);
  // An unknown attachment and an unknown account end in an error, not in silence.
  FetchAttachment(account_, mail, 999, 2, unknown);
  EXPECT_TRUE(std::get<0>(unknown.Wait()));
  FetchAttachment(999, mail, attachment, 2, gone);
  EXPECT_TRUE(std::get<0>(gone.Wait()));
  const std::string received = storage::AccountPathProvider::GetInstance()->GetReceiveDir(account_);
  // Neither the finished nor the cancelled fetches may leave files in the receiving folder. The
  // clearing can come after the answers, hence the wait.
  EXPECT_TRUE(
      test::RunUntil([&] { return !std::filesystem::exists(received) || std::filesystem::is_empty(received); }, 10000));
}

TEST_F(FetchMailFlowIMAPTest, BodiesAreFetchedAheadInTheWantedOrder) {
  notify::MailNotificationDelegate observer;
  std::string fetched;
  // Notes one subject for each notice, so the text shows the order in which the bodies came.
  observer.OnMailMetasChanged = [&](const entity::MailMetas& mails) { fetched += mails[0]->Subject; };
  for (const auto& [subject, mail] : ids_) cache::GetMailListCache(account_)->AddMails({Load(mail)->meta});
  MailFetchService* const service = GetMailFetchService();
  service->PrefetchContents(account_, {ids_["1"], ids_["2"]}, 2);
  // The later request goes before what is left of the earlier one: 1 has begun already, then comes
  // 3, then 2, which gives "132". The id 999 belongs to no mail and must not hold up the rest.
  service->PrefetchContents(account_, {ids_["3"], 999}, 2);  // which the user has looked at since
  EXPECT_TRUE(test::RunUntil([&] { return fetched.size() == 3; }, 10000));
  EXPECT_EQ(fetched, "132");
}

}  // namespace
}  // namespace qx

/*
 * Runs the IMAP operations against a real Dovecot and compares what they bring back, or what they
 * leave on the server, with what was delivered. A test fills a folder through the server itself,
 * then builds an operation, gives it its settings and hands it to Run for the answer, or to Start
 * when something has to happen while it works. A fresh folder numbers its messages from 1, so the
 * expected UIDs follow from the order of delivery. Sessions outlive a single operation, and
 * several tests depend on that. The whole suite runs twice, with the server's usual capabilities
 * and with those of kOldServer, and expects the same results.
 */
#include "protocol/imap/imap_operations.h"

#include "protocol/imap/folder_name.h"
#include "tests/peers/dovecot.h"
#include "tests/protocol/session_test.h"

namespace mail {
namespace {

using shared::IndexSet;
using testing::ElementsAre;
using testing::Pair;
using testing::UnorderedElementsAre;

// Such servers are still in use: without UIDPLUS, MOVE, ESEARCH, LITERAL+ and SPECIAL-USE.
constexpr const char* kOldServer = "imap_capability = IMAP4rev1 IDLE";

// The subject goes in as it is, so a caller encodes what is not ASCII. The Message-ID comes from
// the subject alone: two messages with one subject share it, whatever their bodies. The date is
// 01:05 UTC, which is the 1751331900000 ms that ListsMessagesAsMails expects.
std::string MakeMessage(const std::string& subject, const std::string& body = "Hello\r\n") {
  return "From: Li <li@example.com>\r\nTo: anna@example.com\r\nSubject: " + subject +
         "\r\nDate: Tue, 1 Jul 2025 09:05:00 +0800\r\nMessage-ID: <" +
         std::to_string(std::hash<std::string>()(subject)) +
         "@example.com>\r\nContent-Type: text/plain; charset=utf-8\r\n\r\n" + body;
}

// IMAP numbers the parts from 1: "1" is the quoted-printable text "Grüße", "2" the base64 PDF
// whose encoded name reads "报告.pdf", "3" a whole message inside this one. The tests ask for these
// numbers, so a part put in front would shift them.
constexpr const char* kWithParts =
    "Subject: parts\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\nContent-Type: text/plain; "
    "charset=utf-8\r\nContent-Transfer-Encoding: quoted-printable\r\n\r\nGr=C3=BC=C3=9Fe\r\n--b\r\n"
    "Content-Type: application/pdf; name=\"=?utf-8?B?5oql5ZGKLnBkZg==?=\"\r\nContent-Disposition: attachment\r\n"
    "Content-Transfer-Encoding: base64\r\n\r\nJVBERi0x\r\n--b\r\nContent-Type: message/rfc822\r\n\r\nSubject: inner\r\n"
    "\r\ninside\r\n--b--\r\n";

// GoogleTest builds a new fixture for each test, so each has a server of its own with one user,
// and UIDs start at 1 again. Search and Fetch check for success themselves and give only the
// result; Store and Change return the whole answer, because their callers also expect errors.
class IMAPOperationsTest : public test::SessionTest, public testing::WithParamInterface<const char*> {
 protected:
  IMAPOperationsTest() : server_(GetParam()) { server_.AddUser("anna", "secret"); }
  // Makes a new object at each call. Operations can still share sessions, as these are looked up
  // by GetKey() and not by the object; NoticesARebuiltFolderBeforeItChangesAnything drops them
  // with the key of yet another one.
  SessionInfoPtr Info() const {
    return std::make_shared<IMAPSessionInfo>("127.0.0.1", "anna", "secret", entity::ConnectionSecurity::Clear,
                                             server_.imap_port());
  }
  void Deliver(const std::string& message, const std::string& folder = "INBOX") {
    server_.Deliver("anna", folder, message);
  }
  // Without an expression it asks for the full range of UIDs, so it finds whatever the folder
  // holds.
  UidResult Search(IMAPSearchExpression expression = {.uids = IndexSet::CreateWithRange(shared::MakeFullRange())},
                   const std::string& folder = "INBOX") {
    auto operation = std::make_shared<IMAPSearchOperation>(Info(), 2);
    operation->SetFolder(folder);
    operation->SetExpression(std::move(expression));
    auto answer = Run(operation);
    EXPECT_EQ(answer.code, ErrorCode::None) << answer.text;
    return answer.result;
  }
  // The result is in the order of the folder, so an index is a position and not a UID: once UID 1
  // is gone, messages[1] can be UID 3.
  std::vector<std::shared_ptr<IMAPMessage>> Fetch(int kind, const std::string& folder = "INBOX") {
    auto operation = std::make_shared<IMAPFetchMessagesOperation>(Info(), 2);
    operation->SetFolder(folder);
    operation->SetIndexes(IndexSet::CreateWithRange(shared::MakeFullRange()));
    operation->SetKind(kind);
    auto answer = Run(operation);
    EXPECT_EQ(answer.code, ErrorCode::None) << answer.text;
    return answer.result.messages;
  }
  // Goes through ToMail, so the subjects come decoded and can be compared with plain UTF-8 text.
  std::vector<std::string> Subjects(const std::string& folder = "INBOX") {
    std::vector<std::string> subjects;
    for (const auto& message : Fetch(kFetchListing, folder)) {
      subjects.push_back(message->ToMail({1, entity::kImap}, folder)->meta->Subject);
    }
    return subjects;
  }
  // With a validity of 0 the change goes through whatever UIDVALIDITY the folder has. Another
  // value has to match it, or the answer is UidValidityChanged.
  test::Answer<UidResult> Store(IndexSet uids, uint32_t flags, StoreKind kind = StoreKind::Add, uint32_t validity = 0) {
    auto operation = std::make_shared<IMAPStoreFlagsOperation>(Info(), 2);
    operation->SetFolder("INBOX", validity);
    operation->SetIndexes(std::move(uids));
    operation->SetFlags(flags);
    operation->SetStoreKind(kind);
    return Run(operation);
  }
  // Rename reads paths[0] as the old name and paths[1] as the new one, so it needs two paths. The
  // other kinds take any number of them.
  test::Answer<FoldersResult> Change(FolderKind kind, std::vector<std::string> paths) {
    auto operation = std::make_shared<IMAPFolderOperation>(Info(), 2);
    operation->SetOperationKind(kind);
    if (kind == FolderKind::Rename) operation->SetRenamePaths(paths[0], paths[1]);
    operation->SetFolders(paths);
    return Run(operation);
  }

  test::Dovecot server_;
};

TEST_P(IMAPOperationsTest, ListsMessagesAsMails) {
  Deliver(MakeMessage("=?utf-8?B?5Lya6K6u?="));
  Deliver(kWithParts);
  // The file name holds the single byte E4 for "ä", which is not valid UTF-8, and no encoding is
  // named for it. It still has to come out as "März".
  Deliver(
      "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\nContent-Type: text/plain; charset=iso-8859-1\r\n\r\n"
      "\r\n--b\r\nContent-Type: a/b\r\nContent-Disposition: attachment; filename=\"M\xE4rz\"\r\n\r\n\r\n--b--");
  const auto messages = Fetch(kFetchListing);
  ASSERT_EQ(messages.size(), 3u);
  const auto mail = messages[0]->ToMail({7, entity::kImap}, "INBOX");
  EXPECT_EQ(mail->meta->Subject, "会议");
  EXPECT_EQ(mail->meta->Froms.mail, "li@example.com");
  // The remote id of a mail is its UID written as text.
  EXPECT_EQ(mail->meta->RemoteId, "1");
  EXPECT_EQ(mail->meta->OrigDate, 1751331900000);
  // This is the time of arrival, not the Date header, so it can only be near the present; a minute
  // is allowed for slow machines.
  EXPECT_NEAR(mail->meta->ReceivedDate, platform::NowMs(), 60'000);
  EXPECT_TRUE(mail->meta->Unread);
  EXPECT_FALSE(mail->meta->HasAttachments);
  ASSERT_EQ(mail->contents.size(), 1u);

  const auto with_parts = messages[1]->ToMail({7, entity::kImap}, "INBOX");
  ASSERT_EQ(with_parts->contents.size(), 1u);
  ASSERT_EQ(with_parts->attachments.size(), 2u);
  EXPECT_EQ(with_parts->attachments[0]->Name, "报告.pdf");
  // An enclosed message has no file name here, so its own subject "inner" gives one. Its text
  // "inside" is not among the contents, which hold just part 1.
  EXPECT_EQ(with_parts->attachments[1]->Name, "inner.eml");
  EXPECT_EQ(dynamic_cast<entity::IMFMailAttachment&>(*with_parts->attachments[1]).RemoteId, "3");
  EXPECT_TRUE(with_parts->meta->HasAttachments);
  const auto with_bare_letters = messages[2]->ToMail({7, entity::kImap}, "INBOX");
  ASSERT_EQ(with_bare_letters->attachments.size(), 1u);
  EXPECT_EQ(with_bare_letters->attachments[0]->Name, "März");

  // The smaller kinds bring the size as well, but of these two only kFetchIdentity brings header
  // text.
  for (const int kind : {kFetchFlags, kFetchIdentity}) {
    const auto small = Fetch(kind);
    ASSERT_EQ(small.size(), 3u);
    EXPECT_EQ(small[1]->size, messages[1]->size);
    EXPECT_EQ(small[0]->header.empty(), kind == kFetchFlags);
  }
}

TEST_P(IMAPOperationsTest, SearchesAndSeesWhatHasJustArrived) {
  EXPECT_TRUE(Search().uids.IsEmpty());
  // The search before this found the folder empty, so the next one shows whether a connection that
  // is already open learns of new messages.
  Deliver(MakeMessage("first", "Grüße\r\n"));
  Deliver(MakeMessage("second"));
  // The second number of a range counts what follows the first, so {1, 1} means UIDs 1 and 2.
  EXPECT_EQ(Search().uids, IndexSet::CreateWithRange({1, 1}));
  using Expression = IMAPSearchExpression;
  // The words try what is hard to send: letters beyond ASCII in another case than in the message,
  // and quotes with a backslash, which have to arrive as text and not end the string. In the last
  // case "*" is UID 2, and IMAP reads a range in either order, so "10:*" covers 2 to 10 and the
  // server may name message 2. It was not asked for and has to be left out.
  const struct {
    Expression expression;
    IndexSet found;
  } cases[] = {
      {{.kind = Expression::Subject, .word = "secon"}, IndexSet::CreateWithIndex(2)},
      {{.kind = Expression::Body, .word = "grüße"}, IndexSet::CreateWithIndex(1)},
      {{.kind = Expression::Recipients, .word = "anna"}, IndexSet::CreateWithRange({1, 1})},
      {{.kind = Expression::Subject, .word = "a \"quoted\" \\ word"}, {}},
      {{.kind = Expression::Or,
        .parts = {{.kind = Expression::Subject, .word = "first"}, {.kind = Expression::Subject, .word = "second"}}},
       IndexSet::CreateWithRange({1, 1})},
      {{.kind = Expression::And,
        .parts = {{.uids = IndexSet::CreateWithIndex(2)}, {.kind = Expression::From, .word = "li@"}}},
       IndexSet::CreateWithIndex(2)},
      // Servers take "10:*" for the last message.
      {{.uids = IndexSet::CreateWithRange({10, shared::Range::kOpen})}, {}},
  };
  for (const auto& each : cases) EXPECT_EQ(Search(each.expression).uids, each.found) << each.expression.word;
}

TEST_P(IMAPOperationsTest, FetchesPartsDecoded) {
  Deliver(kWithParts);
  const test::TemporaryFolder folder;
  // The failures are a part that is not there, a message that is not there, and a part id that
  // would add a second item to the command if it were sent as it is. All three have to end in
  // ErrorCode::Fetch. An empty part id means the whole message, unchanged.
  const struct {
    uint32_t uid;
    std::string part;
    mime::TransferEncoding encoding;
    ErrorCode code;
    std::string text;
  } cases[] = {
      {1, "1", mime::TransferEncoding::QuotedPrintable, ErrorCode::None, "Grüße"},
      {1, "2", mime::TransferEncoding::Base64, ErrorCode::None, "%PDF-1"},
      {1, "", mime::TransferEncoding::Binary, ErrorCode::None, kWithParts},
      {1, "5", mime::TransferEncoding::Binary, ErrorCode::Fetch, ""},
      {2, "1", mime::TransferEncoding::Binary, ErrorCode::Fetch, ""},
      {1, "1] BODY[2", mime::TransferEncoding::Binary, ErrorCode::Fetch, ""},
  };
  for (const auto& each : cases) {
    // Each case runs twice: with an empty target the content comes in memory, otherwise in a file
    // whose path is in the result.
    for (const std::string& target : {std::string(), folder / "parts"}) {
      SCOPED_TRACE(each.part + " " + target);
      auto operation = std::make_shared<IMAPFetchContentOperation>(Info(), 3);
      operation->SetUID(each.uid);
      operation->SetPartId(each.part);
      operation->SetEncoding(each.encoding);
      operation->SetTargetFolder(target);
      const auto answer = Run(operation);
      EXPECT_EQ(answer.code, each.code) << answer.text;
      // After a failure there is neither data nor a file to compare.
      if (each.code != ErrorCode::None) continue;
      EXPECT_EQ(target.empty() ? *answer.result.data : test::ReadText(answer.result.path), each.text);
    }
  }
  size_t files = 0;
  // Three cases succeed and each writes one file on its second run. The iterator throws if the
  // folder is missing, so this also needs the operation to have created "parts".
  for (const auto& file : std::filesystem::directory_iterator(folder / "parts")) files += file.exists();
  EXPECT_EQ(files, 3u);  // nothing is left of the failures
}

TEST_P(IMAPOperationsTest, FetchesTheBodiesOfManyMessagesAtOnce) {
  constexpr auto kQuotedPrintable = mime::TransferEncoding::QuotedPrintable;
  for (int i = 0; i < 3; ++i) Deliver(i == 1 ? kWithParts : MakeMessage("short", "Hello " + std::to_string(i)));
  auto operation = std::make_shared<IMAPFetchTextsOperation>(Info(), 3);
  // The answers keep the order of the requests, and a part that is not found has no text but does
  // not fail the operation. {2, "2"} names no encoding, so its base64 comes back undecoded as
  // "JVBERi0x". UIDs 1 and 3 have the same subject and thus the same Message-ID, so only the UID
  // tells them apart.
  operation->SetParts({{1, "1"}, {2, "1", kQuotedPrintable}, {2, "2"}, {2, "7"}, {3, "1"}, {9, "1"}});
  const auto answer = Run(operation);
  EXPECT_EQ(answer.code, ErrorCode::None) << answer.text;
  std::vector<std::string> texts;
  for (const TextPart& part : answer.result.parts) texts.push_back(part.text ? *part.text : "none");
  EXPECT_THAT(texts, ElementsAre("Hello 0", "Grüße", "JVBERi0x", "none", "Hello 2", "none"));
}

// Each text is a part of its own, which the server finds by the id that it gets here.
TEST_P(IMAPOperationsTest, TheMailsOfADigestAreRead) {
  // A part of a multipart/digest without headers is a message/rfc822, not text, so the empty line
  // after "--b" starts a mail. The second mail is itself a multipart, which puts "Two" one level
  // deeper than "One".
  Deliver(
      "Subject: digest\r\nContent-Type: multipart/mixed; boundary=a\r\n\r\n--a\r\n\r\nToday\r\n--a\r\n"
      "Content-Type: multipart/digest; boundary=b\r\n\r\n--b\r\n\r\nSubject: 1\r\n\r\nOne\r\n--b\r\n\r\n"
      "Subject: 2\r\nContent-Type: multipart/mixed; boundary=c\r\n\r\n--c\r\n\r\nTwo\r\n--c\r\n"
      "Content-Type: image/png; name=p.png\r\n\r\nP\r\n--c--\r\n\r\n--b--\r\n\r\n--a--\r\n");
  const auto mail = Fetch(kFetchListing)[0]->ToMail({7, entity::kImap}, "INBOX");
  std::vector<TextPart> parts;
  for (const entity::MailContentPtr& content : mail->contents) {
    // The ids go back just as the listing gave them. If the listing and the server counted the
    // nested parts differently, the texts below would be missing or wrong.
    parts.push_back({1, dynamic_cast<entity::IMFMailContent&>(*content).RemoteId});
  }
  auto operation = std::make_shared<IMAPFetchTextsOperation>(Info(), 3);
  operation->SetParts(parts);
  std::vector<std::string> texts;
  for (const TextPart& part : Run(operation).result.parts) texts.push_back(part.text ? *part.text : "none");
  EXPECT_THAT(texts, ElementsAre("Today", "One", "Two"));
  // Both mails of the digest count as attachments although their texts are shown; the image inside
  // the second one is not counted on its own.
  ASSERT_EQ(mail->attachments.size(), 2u);
  EXPECT_EQ(mail->attachments[1]->Name, "2.eml");
}

TEST_P(IMAPOperationsTest, BringsManyWholeMessagesWhileFewAreHeld) {
  const std::string body(2 << 20, 'x');
  for (int i = 0; i < 30; ++i) Deliver(MakeMessage(std::to_string(i), body));
  auto operation = std::make_shared<IMAPFetchMessageOperation>(Info(), 1);
  // Asks for UIDs 5 to 1005, of which 5 to 30 exist: 26 messages. The subjects count from 0, so
  // the message with UID 5 has the subject "4".
  operation->SetIndexes(IndexSet::CreateWithRange({5, 1000}));
  std::vector<std::shared_ptr<const std::string>> held;
  size_t most_held = 0, count = 0;
  operation->SetMessageCallback([&](uint32_t uid, std::shared_ptr<const std::string> raw) {
    EXPECT_EQ(*raw, MakeMessage(std::to_string(uid - 1), body));
    ++count;
    // Keeping the pointer keeps the 2 MB alive, and that is what should make the operation hold
    // back.
    held.push_back(std::move(raw));
  });
  const auto answer = Start<UidResult>(operation);
  ASSERT_TRUE(test::RunUntil([&] {
    most_held = std::max(most_held, held.size());
    // Lets go of everything at 15, after the peak has been noted. An operation that stopped at
    // fewer would never get here, and the run would end without an answer; one that did not wait
    // at all could go past the 16 allowed below.
    if (held.size() >= 15) held.clear();
    return answer->count > 0;
  }));
  EXPECT_EQ(answer->code, ErrorCode::None) << answer->text;
  EXPECT_EQ(answer->result.uids, IndexSet::CreateWithRange({5, 25}));
  EXPECT_EQ(count, 26u);
  EXPECT_LE(most_held, 16u);  // of 2 MB each
}

TEST_P(IMAPOperationsTest, StoresFlags) {
  Deliver(MakeMessage("a"));
  Deliver(MakeMessage("b"));
  EXPECT_EQ(Store(IndexSet::CreateWithIndex(1), kSeen | kFlagged).code, ErrorCode::None);
  EXPECT_EQ(Store(IndexSet::CreateWithRange(shared::MakeFullRange()), kAnswered | kForwarded).code, ErrorCode::None);
  EXPECT_EQ(Store(IndexSet::CreateWithIndex(1), kFlagged, StoreKind::Remove).code, ErrorCode::None);
  // An empty set is a success that does nothing: both messages are still there afterwards.
  EXPECT_EQ(Store({}, kDeleted).code, ErrorCode::None);
  const auto messages = Fetch(kFetchFlags);
  ASSERT_EQ(messages.size(), 2u);
  // Message 1 got Seen and Flagged, then Answered and Forwarded, and lost Flagged. Adding keeps
  // the flags that are there, and removing takes only those named.
  EXPECT_EQ(messages[0]->flags, kSeen | kAnswered | kForwarded);
  EXPECT_EQ(messages[1]->flags, kAnswered | kForwarded);
}

// Before each step a message arrives that the open connection may not have been told of, and the
// step then needs just that one: UID 2 for the flags, 3 for a part, 4 for the texts and 5 for
// whole messages.
TEST_P(IMAPOperationsTest, ReachesMessagesThatItsConnectionHasNotSeen) {
  Deliver(MakeMessage("a"));
  EXPECT_EQ(Fetch(kFetchFlags).size(), 1u);
  Deliver(MakeMessage("b"));
  EXPECT_EQ(Store(IndexSet::CreateWithIndex(2), kFlagged).code, ErrorCode::None);
  EXPECT_EQ(Fetch(kFetchFlags)[1]->flags, kFlagged);
  Deliver(MakeMessage("c"));
  auto operation = std::make_shared<IMAPFetchContentOperation>(Info(), 2);
  operation->SetUID(3);
  operation->SetPartId("1");
  const auto fetched = Run(operation);
  EXPECT_EQ(fetched.code, ErrorCode::None) << fetched.text;
  Deliver(MakeMessage("d"));
  auto texts = std::make_shared<IMAPFetchTextsOperation>(Info(), 2);
  texts->SetParts({{.uid = 1, .part_id = "1"}, {.uid = 4, .part_id = "1"}});
  for (const TextPart& part : Run(texts).result.parts) EXPECT_TRUE(part.text) << part.uid;
  Deliver(MakeMessage("e"));
  auto whole = std::make_shared<IMAPFetchMessageOperation>(Info(), 2);
  whole->SetIndexes(IndexSet::CreateWithRange({1, 4}));
  EXPECT_EQ(Run(whole).result.uids, IndexSet::CreateWithRange({1, 4}));
}

TEST_P(IMAPOperationsTest, ADeletionTakesOnlyWhatWasDeletedHere) {
  for (const char* subject : {"ours", "marked elsewhere", "kept"}) Deliver(MakeMessage(subject));
  // Another client has marked the second one, and may still think better of it.
  EXPECT_EQ(Store(IndexSet::CreateWithIndex(2), kDeleted | kSeen).code, ErrorCode::None);
  // kDeleted alone also removes the message, whereas together with kSeen it only marked UID 2.
  // Without UIDPLUS there is just a plain EXPUNGE, which takes every marked message, so the mark
  // of UID 2 has to survive this in some other way.
  EXPECT_EQ(Store(IndexSet::CreateWithIndex(1), kDeleted).code, ErrorCode::None);
  const auto messages = Fetch(kFetchFlags);
  ASSERT_EQ(messages.size(), 2u);
  EXPECT_EQ(messages[0]->flags, kDeleted | kSeen);
  EXPECT_EQ(messages[1]->uid, 3u);
}

TEST_P(IMAPOperationsTest, CopiesMovesAndDeletes) {
  for (int i = 1; i <= 5; ++i) Deliver(MakeMessage(std::to_string(i)));
  const auto run = [&](MessagesKind kind, IndexSet uids, const std::string& target) {
    auto operation = std::make_shared<IMAPMessagesOperation>(Info(), 2);
    operation->SetOperationKind(kind);
    operation->SetIndexes(std::move(uids));
    operation->SetDestination(target);
    return Run(operation);
  };
  // UIDs 1, 2 and 4. The gap shows that the targets are counted anew: 4 becomes 3 in "Trash", and
  // the later copy of 5 becomes 4.
  IndexSet some = IndexSet::CreateWithRange({1, 1});
  some.AddIndex(4);
  const auto moved = run(MessagesKind::Move, some, "Trash");
  EXPECT_EQ(moved.code, ErrorCode::None) << moved.text;
  const auto copied = run(MessagesKind::Copy, IndexSet::CreateWithIndex(5), "Trash");
  EXPECT_EQ(run(MessagesKind::Delete, IndexSet::CreateWithIndex(5), "").code, ErrorCode::None);
  // A move to a folder that does not exist must fail before anything is removed, so "3" is still
  // in the inbox below.
  EXPECT_EQ(run(MessagesKind::Move, IndexSet::CreateWithIndex(3), "Nowhere").code, ErrorCode::Copy);
  EXPECT_THAT(Subjects(), ElementsAre("3"));
  EXPECT_THAT(Subjects("Trash"), ElementsAre("1", "2", "4", "5"));
  // Dovecot says where the messages went, whatever it announces.
  EXPECT_THAT(moved.result.uids, ElementsAre(Pair(1, 1), Pair(2, 2), Pair(4, 3)));
  EXPECT_THAT(copied.result.uids, ElementsAre(Pair(5, 4)));
  // The new UIDs mean something only together with the UIDVALIDITY of the target folder, so that
  // one is returned and not the one of the source.
  EXPECT_EQ(moved.result.target_uid_validity, Search({.uids = some}, "Trash").uid_validity);
}

TEST_P(IMAPOperationsTest, NoticesARebuiltFolderBeforeItChangesAnything) {
  Deliver(MakeMessage("a"));
  const uint32_t validity = Search().uid_validity;
  EXPECT_EQ(Store(IndexSet::CreateWithIndex(1), kSeen, StoreKind::Add, validity).code, ErrorCode::None);
  // Without its old sessions, the next operation has to select the folder again and meets the new
  // UIDVALIDITY.
  SessionManager::GetInstance()->RemoveSessions(Info()->GetKey());
  test::RunUntil([] { return false; }, 1100);  // it counts seconds
  server_.RebuildFolder("anna", "INBOX");
  EXPECT_EQ(Store(IndexSet::CreateWithIndex(1), kDeleted, StoreKind::Add, validity).code,
            ErrorCode::UidValidityChanged);
  // Asks the server itself: UID 1 now may be another message, so the deletion must not have
  // touched it.
  EXPECT_EQ(server_.ReadMails("anna", "INBOX").size(), 1u);
  EXPECT_NE(Search().uid_validity, validity);
}

TEST_P(IMAPOperationsTest, Appends) {
  const test::TemporaryFolder folder;
  const std::string large = MakeMessage("large", std::string(200'000, 'y') + "\r\n");
  // Has bare LF line ends, while IMAP wants CRLF; the mail read back below has them converted. The
  // large file has CRLF already and must come back byte for byte.
  test::WriteText(folder / "mail.eml", "Subject: lines\n\nend in LF\n");
  test::WriteText(folder / "large.eml", large);
  const auto append = [&](const std::string& path, const std::string& target) {
    auto operation = std::make_shared<IMAPAppendMailOperation>(Info(), 2);
    operation->SetFolder(target);
    operation->SetFilePath(path);
    operation->SetFlags(kSeen | kDraft);
    operation->SetKeywords({"$Label1"});
    operation->SetDate(1751331900000);
    return Run(operation);
  };
  const auto answer = append(folder / "mail.eml", "Sent");
  EXPECT_EQ(answer.code, ErrorCode::None) << answer.text;
  EXPECT_EQ(answer.result.uid, 1u);
  EXPECT_EQ(append(folder / "large.eml", "Sent").code, ErrorCode::None);
  EXPECT_EQ(append(folder / "large.eml", "Nowhere").code, ErrorCode::NonExistantFolder);
  EXPECT_EQ(append(folder / "missing.eml", "Sent").code, ErrorCode::File);
  // The line break in the name would start a command of its own. The name has to be refused and
  // not sent.
  EXPECT_EQ(append(folder / "mail.eml", "Sent\r\nX LOGOUT").code, ErrorCode::NonExistantFolder);
  EXPECT_THAT(server_.ReadMails("anna", "Sent"), UnorderedElementsAre("Subject: lines\r\n\r\nend in LF\r\n", large));
  const auto messages = Fetch(kFetchListing, "Sent");
  ASSERT_EQ(messages.size(), 2u);
  EXPECT_EQ(messages[0]->flags, kSeen | kDraft);
  EXPECT_EQ(messages[0]->internal_date, 1751331900000);

  auto mail = std::make_shared<entity::Mail>();
  mail->meta = std::make_shared<entity::MailMeta>();
  mail->meta->Subject = "草稿";
  mail->meta->Mailbox = "Trash";
  auto operation = std::make_shared<IMAPAppendMailOperation>(Info(), 2);
  // No folder is set here: a mail given as an object goes to the one in its meta->Mailbox, and is
  // turned into a message whose subject can be read back.
  operation->SetMail(mail);
  EXPECT_EQ(Run(operation).code, ErrorCode::None);
  EXPECT_THAT(Subjects("Trash"), ElementsAre("草稿"));
}

TEST_P(IMAPOperationsTest, ChangesFolders) {
  std::string name;
  ASSERT_TRUE(EncodeIMAPFolderName("项目 & \"Q\"", &name));
  const auto created = Change(FolderKind::Create, {name, name + "/2025", "Sent"});
  EXPECT_EQ(created.code, ErrorCode::None) << created.text;  // "Sent" is there
  EXPECT_EQ(created.result.delimiter, '/');
  // "Sent" was there before but counts as created, so a caller can ask for a folder without
  // checking first.
  EXPECT_EQ(created.result.created.size(), 3u);
  EXPECT_EQ(Change(FolderKind::Subscribe, {name}).code, ErrorCode::None);
  Deliver(MakeMessage("a"), "Work");
  EXPECT_THAT(Subjects("Work"), ElementsAre("a"));  // now it is selected
  EXPECT_EQ(Change(FolderKind::Rename, {"Work", name + "/Work"}).code, ErrorCode::None);
  EXPECT_THAT(Subjects(name + "/Work"), ElementsAre("a"));
  // Deleting a folder that is not there is no error, but renaming one is, as the next line shows.
  EXPECT_EQ(Change(FolderKind::Delete, {name + "/Work", "Nowhere"}).code, ErrorCode::None);
  EXPECT_EQ(Change(FolderKind::Rename, {"Nowhere", "There"}).code, ErrorCode::Rename);
  // The bad name makes the answer an error but does not stop the rest: "Good" is in the list
  // below, and "Sent" is still there.
  EXPECT_EQ(Change(FolderKind::Create, {"a\r\nX DELETE Sent", "Good"}).code, ErrorCode::NonExistantFolder);

  const auto listed = Run(std::make_shared<IMAPFetchFoldersOperation>(Info(), 2));
  std::map<std::string, uint32_t> roles;
  // A server may or may not report the unmarked state, so it is taken out before comparing. The
  // display name is the last piece of the path: name + "/2025" appears as "2025".
  for (const IMAPFolder& folder : listed.result) roles[folder.GetDisplayName()] = folder.flags & ~kFolderUnmarked;
  EXPECT_THAT(roles, UnorderedElementsAre(Pair("INBOX", kFolderInbox), Pair("Sent", kFolderSent), Pair("Good", 0),
                                          Pair("Trash", kFolderTrash), Pair("项目 & \"Q\"", 0), Pair("2025", 0)));
}

TEST_P(IMAPOperationsTest, IdleTellsOfNewsWhileOthersWork) {
  Deliver(MakeMessage("a"));
  const auto idle = Start<IdleResult>(std::make_shared<IMAPIdleOperation>(Info(), 1));
  EXPECT_EQ(Search().uids.Count(), 1u);
  SessionManager::GetInstance()->RemoveAllSessions();  // as after a change of the network
  // Losing the connection must not end the operation, neither as news nor as an error; it has to
  // listen again by itself.
  EXPECT_FALSE(test::RunUntil([&] { return idle->count > 0; }, 300));
  // On a busy computer the first one may come before it listens.
  for (int i = 0; i < 10 && idle->count == 0; ++i) {
    Deliver(MakeMessage("b"));
    test::RunUntil([&] { return idle->count > 0; }, 2000);
  }
  // Several messages may have come by now, yet the operation answers once and is then finished.
  EXPECT_EQ(idle->count, 1);
  EXPECT_EQ(idle->code, ErrorCode::None) << idle->text;

  auto cancelled = std::make_shared<IMAPIdleOperation>(Info(), 1);
  const auto answer = Start<IdleResult>(cancelled);
  // Gives it time to connect and listen, so that Cancel() meets a running IDLE. The result does
  // not matter here.
  test::RunUntil([&] { return answer->count > 0; }, 200);
  cancelled->Cancel();
  EXPECT_TRUE(test::RunUntil([&] { return answer->count > 0; }));
  EXPECT_EQ(answer->code, ErrorCode::Cancelled);
}

// The names follow the order of the values: index 0 is the unchanged configuration, index 1 is
// kOldServer.
INSTANTIATE_TEST_SUITE_P(, IMAPOperationsTest, testing::Values("", kOldServer),
                         [](const auto& info) { return info.index == 0 ? "Dovecot" : "OldServer"; });

}  // namespace
}  // namespace mail

/*
 * Runs IMAP operations against servers that refuse, break off or answer nonsense, and checks the
 * error code, the result and often the commands that were sent. In most tests a lambda gets each
 * command and returns the answer, in which "$" stands for the tag of the command. An empty answer
 * leaves the command to ScriptedIMAP, which serves a login or SELECT itself but hangs up on a UID
 * command. Counters tell the lambda which attempt it sees, so the order of its answers is the
 * course of the test.
 */
#include "platform/base/time.h"
#include "protocol/imap/imap_operations.h"
#include "protocol/imap/message_batches.h"
#include "tests/protocol/imap/scripted_imap.h"
#include "tests/protocol/session_test.h"

namespace mail {
namespace {

using shared::IndexSet;
using test::Peer;
using test::ScriptedIMAP;
using testing::ElementsAre;

class IMAPFailuresTest : public test::SessionTest {
 protected:
  static SessionInfoPtr Info(const ScriptedIMAP& server) {
    return std::make_shared<IMAPSessionInfo>("127.0.0.1", "anna", "secret", entity::ConnectionSecurity::Clear,
                                             server.port());
  }
  // Asks for part 1 of message 5 each time, so the scripted answers have to name just these to
  // count as a result.
  auto FetchContent(const ScriptedIMAP& server) {
    auto operation = std::make_shared<IMAPFetchContentOperation>(Info(server), 3);
    operation->SetUID(5);
    operation->SetPartId("1");
    return Run(operation);
  }
};

TEST_F(IMAPFailuresTest, ABrokenAnswerEndsOneOperationOnly) {
  GetSessionServices().answer = 1;
  // A literal of 100 bytes that ends after 10 is a lost connection. A length beyond signed 64 bits
  // cannot be read as a number, while 99999999999 can but is about 93 GiB, hence Memory. Two
  // brackets too many or one missing is Parse. A refusal and an OK without the part both end as
  // Fetch.
  const struct {
    const char* answer;
    ErrorCode code;
  } cases[] = {
      {"* 1 FETCH (UID 5 BODY[1] {100}\r\nhalf of it", ErrorCode::Connection},  // and then nothing
      {"* 1 FETCH (UID 5 BODY[1] {9999999999999999999}\r\nx", ErrorCode::Parse},
      {"* 1 FETCH (UID 5 BODY[1] {99999999999}\r\nx", ErrorCode::Memory},
      {"* 1 FETCH (UID 5 BODY[1] \"x\")))\r\n$ OK\r\n", ErrorCode::Parse},
      {"* 1 FETCH (UID 5 BODY[1] \"x\"\r\n$ OK\r\n", ErrorCode::Parse},
      {"<html>\r\n", ErrorCode::Parse},
      {"* BYE restart\r\n", ErrorCode::Connection},
      {"$ NO it is gone\r\n", ErrorCode::Fetch},
      {"$ OK nothing there\r\n", ErrorCode::Fetch},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.answer);
    std::atomic<int> asked = 0;
    const ScriptedIMAP server([&](const std::string& command, Peer&) -> std::string {
      if (!command.starts_with("UID FETCH")) return command == "NOOP" || command == "LOGOUT" ? "$ OK\r\n" : "";
      // Only the first fetch meets the broken answer. The good one names BODY before UID, so the
      // order of the items must not matter.
      return ++asked == 1 ? each.answer : "* 1 FETCH (BODY[1] \"text\" UID 5)\r\n$ OK\r\n";
    });
    EXPECT_EQ(FetchContent(server).code, each.code);
    // The second fetch shows that neither the error nor unread rest of the first answer sticks to
    // the account.
    const auto again = FetchContent(server);
    EXPECT_EQ(again.code, ErrorCode::None) << again.text;
    EXPECT_TRUE(again.result.data && *again.result.data == "text");
  }
}

TEST_F(IMAPFailuresTest, ALoginThatWorkedBeforeIsTriedOnceMoreBeforeAnybodyIsAsked) {
  std::atomic<int> refusals = 0, questions = 0;
  std::atomic<bool> hangs_up = false;
  const ScriptedIMAP server([&](const std::string& command, Peer&) -> std::string {
    // The counter is tested before it is lowered, so it stops at 0 instead of turning negative and
    // refusing again.
    if (command.starts_with("LOGIN") && refusals > 0 && refusals--) return "$ NO [AUTHENTICATIONFAILED] no\r\n";
    // The exchange disarms the flag at once: one fetch is cut off, and the next one is answered.
    if (!command.starts_with("UID FETCH") || hangs_up.exchange(false)) return "";
    return "* 1 FETCH (BODY[1] \"text\" UID 5)\r\n$ OK\r\n";
  });
  GetSessionServices().did_log_in = [&](const SessionInfoPtr&, bool accepted) { questions += !accepted; };
  // This login has to succeed first, as the test is about an account that is known to have worked.
  EXPECT_EQ(FetchContent(server).code, ErrorCode::None);
  // After the break one refusal is overcome by the second fetch and nobody is told. Two refusals
  // end in Authentication, with one report. The count of questions runs on over both rounds, from
  // 0 to 1.
  for (const auto& [times, code] : {std::pair(1, ErrorCode::None), std::pair(2, ErrorCode::Authentication)}) {
    hangs_up = true;
    refusals = times;
    EXPECT_NE(FetchContent(server).code, ErrorCode::None);
    EXPECT_EQ(FetchContent(server).code, code);
    EXPECT_EQ(questions, code == ErrorCode::None ? 0 : 1);
  }
}

// The server was set back: under the id of the message that is deleted here it has another one.
TEST_F(IMAPFailuresTest, AMessageThatNothingIsToldOfIsNotDeleted) {
  const auto tell = [](const std::string& id) {
    return "* 1 FETCH (UID 5 RFC822.SIZE 9 BODY[HEADER.FIELDS (MESSAGE-ID)] \"Message-ID: <" + id + ">\")\r\n$ OK\r\n";
  };
  const struct {
    const char* what;
    // One answer for each UID FETCH in turn; further ones get a NO. The rows show that the
    // Message-ID decides where it can be had, that one break is followed by another try, and that
    // the size stands in when the id cannot be read. Flags alone prove nothing, so nothing is
    // deleted.
    std::vector<std::string> answers;  // "": it hangs up
    bool deletes;
  } cases[] = {{"the same", {tell("ours@x")}, true},
               {"another", {tell("other@x")}, false},
               {"the same after a break", {"", tell("ours@x")}, true},
               {"another after a break", {"", tell("other@x")}, false},
               {"cannot be read, and has the same size", {"", "", "* 1 FETCH (UID 5 RFC822.SIZE 9)\r\n$ OK\r\n"}, true},
               {"cannot be read, and has another size", {"", "", "* 1 FETCH (UID 5 RFC822.SIZE 8)\r\n$ OK\r\n"}, false},
               {"only flags are told", {"* 1 FETCH (UID 5 FLAGS ())\r\n$ NO\r\n", "$ NO\r\n", "$ NO\r\n"}, false}};
  for (const auto& each : cases) {
    SCOPED_TRACE(each.what);
    std::atomic<size_t> asked = 0;
    const ScriptedIMAP server([&](const std::string& command, Peer&) -> std::string {
      if (!command.starts_with("UID FETCH")) return command.starts_with("SELECT") ? "" : "$ OK\r\n";
      const size_t now = asked++;
      return now < each.answers.size() ? each.answers[now] : "$ NO\r\n";
    });
    const auto operation = std::make_shared<IMAPStoreFlagsOperation>(Info(server), 2);
    operation->SetIndexes(IndexSet::CreateWithIndex(5));
    operation->SetFlags(kDeleted);
    // What the client remembers of message 5 and compares with the server: the id "ours@x" and a
    // size of 9, so a told size of 8 is another message.
    operation->SetKnownMessages({{5, {.message_id = "ours@x", .size = 9}}});
    Run(operation);
    // The commands are checked rather than the error code, since a UID STORE that was sent has
    // done its harm whatever the operation reports.
    const std::vector<std::string> heard = server.heard();
    EXPECT_EQ(std::ranges::any_of(heard, [](const auto& line) { return line.starts_with("UID STORE"); }), each.deletes);
  }
}

TEST_F(IMAPFailuresTest, AMessageThatBreaksOffComesWholeOverTheNextConnection) {
  std::atomic<int> asked = 0;
  const ScriptedIMAP server([&](const std::string& command, Peer& peer) -> std::string {
    if (!command.starts_with("UID FETCH")) return "";
    const std::string first = "* 1 FETCH (UID 5 BODY[] {5}\r\nfirst)\r\n";
    // The second fetch gets message 5 whole and three of the six bytes of message 6, then the
    // connection ends. The third request, over the new connection, gets only message 6.
    if (++asked == 2) peer.Write(first + "* 2 FETCH (UID 6 BODY[] {6}\r\nsec");
    if (asked == 2) return "";
    return (asked == 1 ? first : "* 2 FETCH (UID 6 BODY[] {6}\r\nsecond)\r\n") + "$ OK\r\n";
  });
  std::vector<std::string> came;
  for (const uint64_t last : {5, 6}) {
    auto operation = std::make_shared<IMAPFetchMessageOperation>(Info(server), 2);
    // A range is its start and how many follow: {5, 0} is message 5 alone and {5, 1} is 5 and 6.
    operation->SetIndexes(IndexSet::CreateWithRange({5, last - 5}));
    operation->SetMessageCallback([&](uint32_t, std::shared_ptr<const std::string> raw) { came.push_back(*raw); });
    EXPECT_EQ(Run(operation).code, ErrorCode::None);
  }
  // The first run gives one text and the second run two. The cut "sec" is not handed out, and
  // message 5 does not come again after the break.
  EXPECT_THAT(came, ElementsAre("first", "first", "second"));
  EXPECT_EQ(server.connections(), 2);
}

TEST_F(IMAPFailuresTest, AnUnreadableMessageDoesNotHideTheOthers) {
  const ScriptedIMAP server([](const std::string& command, Peer&) -> std::string {
    if (!command.starts_with("UID FETCH")) return "";
    // Message 1 is complete, the structure of 2 stops after its type, and 99 is none of the three
    // that were asked for.
    return "* 1 FETCH (UID 1 BODYSTRUCTURE (\"text\" \"plain\" NIL NIL NIL \"7bit\" 5 1))\r\n"
           "* 2 FETCH (UID 2 BODYSTRUCTURE (\"text\"))\r\n"
           "* 3 FETCH (UID 99 BODYSTRUCTURE (\"text\" \"plain\" NIL NIL NIL \"7bit\" 5 1))\r\n$ OK\r\n";
  });
  auto operation = std::make_shared<IMAPFetchMessagesOperation>(Info(server), 2);
  operation->SetIndexes(IndexSet::CreateWithRange({1, 2}));
  const auto answer = Run(operation);
  // The error and the readable messages come together, so a caller must not drop the result
  // because of the code.
  EXPECT_EQ(answer.code, ErrorCode::Parse);
  ASSERT_EQ(answer.result.messages.size(), 1u);  // nobody asked for 99
  EXPECT_EQ(answer.result.messages[0]->uid, 1u);
}

TEST_F(IMAPFailuresTest, WhatAnotherClientHasDeletedJustNowIsNotListed) {
  constexpr char kText[] =
      " RFC822.SIZE 44 BODYSTRUCTURE (\"text\" \"plain\" NIL NIL NIL \"7bit\" 7 1) BODY[HEADER.FIELDS (SUBJECT)] ";
  const ScriptedIMAP server([&](const std::string& command, Peer&) -> std::string {
    if (!command.starts_with("UID FETCH")) return "";
    // Tells the first command from a later one by how its list of ids begins. The later one gets
    // message 118 in full.
    if (!command.starts_with("UID FETCH 1:2,")) {
      return std::string("* 60 FETCH (UID 118") + kText + "\"Subject: last\")\r\n$ OK done\r\n";
    }
    // In the first answer message 1 has NIL for its header, as it is gone, and 118 comes with
    // flags only. Such a line is news and not the answer for 118, which must still be asked for.
    return std::string("* 1 FETCH (UID 1") + kText + "NIL)\r\n* 2 FETCH (UID 2" + kText +
           "\"Subject: two\")\r\n* 60 FETCH (UID 118 FLAGS (\\Seen))\r\n* 1 EXPUNGE\r\n$ OK [EXPUNGEISSUED] gone\r\n";
  });
  IndexSet uids = IndexSet::CreateWithRange({1, 1});
  // Every second id, so that they cannot be written as one range: with 1 and 2 these are 60 ids,
  // and 118 is the last.
  for (uint32_t uid = 4; uid < 120; uid += 2) uids.AddIndex(uid);  // too many for one command
  auto operation = std::make_shared<IMAPFetchMessagesOperation>(Info(server), 2);
  operation->SetIndexes(uids);
  const auto answer = Run(operation);
  EXPECT_EQ(answer.code, ErrorCode::None);
  ASSERT_EQ(answer.result.messages.size(), 2u);
  EXPECT_EQ(answer.result.messages[0]->uid, 2u);
  EXPECT_EQ(answer.result.messages[1]->uid, 118u);  // marked by that client before its turn came
}

TEST_F(IMAPFailuresTest, AnswersThatBreakOffEarlyHarmNothing) {
  const ScriptedIMAP server([](const std::string& command, Peer&) -> std::string {
    if (command.starts_with("LOGIN")) return "$ OK [CAPABILITY IMAP4rev1 NAMESPACE ID UIDPLUS] in\r\n";
    // Each command after the login gets the same stumps of answers and then an OK.
    return "*\r\n* 1\r\n* ()\r\n* OK\r\n* 1 FETCH\r\n* 1 FETCH ()\r\n* 1 FETCH (UID)\r\n* LIST\r\n* LIST ()\r\n"
           "* NAMESPACE\r\n* NAMESPACE (()) x\r\n$ OK\r\n";
  });
  auto create = std::make_shared<IMAPFolderOperation>(Info(server), 2);
  create->SetOperationKind(FolderKind::Create);
  create->SetFolders({"Work"});
  // Where the OK alone decides, as for creating and moving, the operation succeeds. Where data is
  // needed it fails: the list has no INBOX, and the content has no part.
  EXPECT_EQ(Run(create).code, ErrorCode::None);
  EXPECT_EQ(Run(std::make_shared<IMAPFetchFoldersOperation>(Info(server), 2)).code, ErrorCode::NonExistantFolder);
  EXPECT_EQ(FetchContent(server).code, ErrorCode::Fetch);
  auto move = std::make_shared<IMAPMessagesOperation>(Info(server), 2);
  move->SetOperationKind(MessagesKind::Move);
  move->SetIndexes(IndexSet::CreateWithRange({1, 2}));
  move->SetDestination("Work");
  EXPECT_EQ(Run(move).code, ErrorCode::None);
}

TEST_F(IMAPFailuresTest, AFolderIsRefusedForGoodOrForNow) {
  // A code in brackets tells a lasting refusal from a passing one, in small letters too. Without a
  // code the words do: a quota may have room again later, a missing permission is final.
  const struct {
    const char* answer;
    ErrorCode code;
  } cases[] = {
      {"$ NO [CANNOT] Bad name\r\n", ErrorCode::Create},      {"$ NO Permission denied\r\n", ErrorCode::Create},
      {"$ NO [OVERQUOTA] Full\r\n", ErrorCode::SystemBusy},   {"$ NO [inuse] Locked\r\n", ErrorCode::SystemBusy},
      {"$ NO [UNAVAILABLE] Down\r\n", ErrorCode::SystemBusy}, {"$ NO Quota exceeded\r\n", ErrorCode::SystemBusy},
  };
  for (const auto& each : cases) {
    const ScriptedIMAP server([&](const std::string& command, Peer&) -> std::string {
      // The folders before and behind are refused for good in every case. The answer for the
      // middle one must still come through as SystemBusy, so the last refusal must not simply
      // replace it.
      if (command.starts_with("CREATE")) return command.contains("Work") ? each.answer : "$ NO Never\r\n";
      return command.starts_with("LIST") ? "$ OK\r\n" : "";
    });
    auto create = std::make_shared<IMAPFolderOperation>(Info(server), 2);
    create->SetOperationKind(FolderKind::Create);
    create->SetFolders({"Before", "Work", "Behind"});
    EXPECT_EQ(Run(create).code, each.code) << each.answer;
  }
}

// System: it is tried again, and other changes do not wait for it.
TEST_F(IMAPFailuresTest, AChangeIsRefusedForGoodOrForNow) {
  // The first row quotes a folder whose name contains "Temporary" and "quota", so words from the
  // name must not turn a missing folder into a passing failure. A bare "Temporary failure" does
  // count as one.
  const struct {
    const char *command, *answer;
    ErrorCode code;
  } cases[] = {
      {"SELECT", "$ NO [NONEXISTENT] Mailbox doesn't exist: Temporary quotations\r\n", ErrorCode::NonExistantFolder},
      {"SELECT", "$ NO Temporary failure\r\n", ErrorCode::System},
      {"UID STORE", "$ NO [LIMIT] Too many keywords in this folder\r\n", ErrorCode::System},
      {"UID STORE", "$ NO [UNAVAILABLE] Down\r\n", ErrorCode::SystemBusy},
      {"UID STORE", "$ NO Never\r\n", ErrorCode::Store},
  };
  for (const auto& each : cases) {
    const ScriptedIMAP server([&](const std::string& command, Peer&) -> std::string {
      // Only the command of the row is refused; SELECT has to work for a UID STORE to be reached.
      if (command.starts_with(each.command)) return each.answer;
      return command.starts_with("SELECT") ? "" : "$ OK\r\n";
    });
    auto star = std::make_shared<IMAPStoreFlagsOperation>(Info(server), 2);
    star->SetFolder("Temporary quotations", 0);
    star->SetIndexes(IndexSet::CreateWithRange({1, 0}));
    star->SetFlags(kFlagged);
    EXPECT_EQ(Run(star).code, each.code) << each.answer;
  }
}

TEST_F(IMAPFailuresTest, AFullServerIsKnownByItsCodeOrElseByItsWords) {
  const test::TemporaryFolder folder;
  // Append takes a path, so the mail has to exist as a file.
  test::WriteText(folder / "mail.eml", "Subject: a\r\n\r\nText\r\n");
  // A code that names a cause outweighs the words: TOOBIG stays Append though "quota" follows, and
  // NOPERM though it quotes a full mailbox. ALERT names no cause, so there the words count.
  // "Insufficient" is not enough by itself, as it may be about storage or about rights.
  const std::pair<const char*, ErrorCode> cases[] = {
      {"[OVERQUOTA] Sorry", ErrorCode::MailboxFull},
      {"[LIMIT] Too many messages", ErrorCode::MailboxFull},
      {"[ALERT] You exceeded your mail quota", ErrorCode::MailboxFull},
      {"Insufficient storage", ErrorCode::MailboxFull},
      {"邮箱空间已超出", ErrorCode::MailboxFull},
      {"[SERVERBUG] The disk space cannot be read", ErrorCode::System},
      {"[TOOBIG] Larger than your quota", ErrorCode::Append},
      {"[NOPERM] Not into 'Mailbox full'", ErrorCode::Append},
      {"Insufficient rights", ErrorCode::Append},
  };
  for (const auto& [answer, code] : cases) {
    const ScriptedIMAP server([&](const std::string& command, Peer&) -> std::string {
      return command.starts_with("APPEND") ? "$ NO " + std::string(answer) + "\r\n" : "";
    });
    auto append = std::make_shared<IMAPAppendMailOperation>(Info(server), 2);
    append->SetFolder("Work");
    append->SetFilePath(folder / "mail.eml");
    EXPECT_EQ(Run(append).code, code) << answer;
  }
}

TEST(MessageBatchesTest, OnlyWhatAFailureLeftOpenIsAskedForInSmallBatches) {
  constexpr uint64_t kBad = 1500;
  // Either every batch with message 1500 fails, or just the first request does, whatever is in it.
  for (const bool by_chance : {false, true}) {
    MessageBatches batches(1000);
    batches.Add(IndexSet::CreateWithRange({1, 4999}));
    IndexSet read, at_fault;
    int requests = 0;
    // An empty batch means that nothing is left to ask for.
    for (IndexSet batch; !(batch = batches.Next()).IsEmpty();) {
      const bool fails = by_chance ? requests == 0 : batch.ContainsIndex(kBad);
      ++requests;
      // AskAgain returns what is given up for good. What it leaves out has to come back from Next,
      // or the sums below fall short.
      fails ? at_fault.AddIndexSet(batches.AskAgain(batch, {})) : read.AddIndexSet(batch);
    }
    EXPECT_EQ(read.Count() + at_fault.Count(), 5000u);
    // A passing failure costs no message, and a lasting one costs only the message that causes it.
    EXPECT_EQ(at_fault.Count(), by_chance ? 0u : 1u);
    // Asking singly for a failed batch of 1000 would take far more requests.
    EXPECT_LT(requests, 100);
  }
}

TEST_F(IMAPFailuresTest, AnIdleThatEndsForNothingIsNotRepeatedAtOnce) {
  // The first server ends the IDLE at once, the second keeps it open and sends a line without
  // news.
  for (const char* const at_once : {"+ idling\r\n$ OK over\r\n", "+ idling\r\n* OK still here\r\n"}) {
    SCOPED_TRACE(at_once);
    std::atomic<int64_t> first = 0, second = 0;
    const test::Server server([&](Peer& peer) {
      // PREAUTH spares the login, so this plain server need not know one.
      peer.Write("* PREAUTH [CAPABILITY IMAP4rev1 IDLE] in\r\n");
      std::string tag;
      for (std::string line; !(line = peer.ReadLine()).empty();) {
        // DONE has no tag of its own. The one of the IDLE is kept, since the answer to DONE has to
        // carry it.
        if (line != "DONE") tag = line.substr(0, line.find(' '));
        if (!line.ends_with("IDLE")) {
          peer.Write(tag + " OK done\r\n");
          continue;
        }
        std::string answer = at_once;
        if (const size_t at = answer.find('$'); at != answer.npos) answer.replace(at, 1, tag);
        (first == 0 ? first : second) = platform::TicksMs();
        // Only the first IDLE finds second still at 0 and gets the bare answer; from the next one
        // on a new message is announced, which lets the operation end.
        peer.Write(second == 0 ? answer : answer + "* 7 EXISTS\r\n");
      }
    });
    const auto info = std::make_shared<IMAPSessionInfo>("127.0.0.1", "anna", "secret",
                                                        entity::ConnectionSecurity::Clear, server.port());
    EXPECT_EQ(Run(std::make_shared<IMAPIdleOperation>(info, 2)).code, ErrorCode::None);
    // The second IDLE must come about three seconds after the first; 100 ms are left for inexact
    // clocks.
    EXPECT_GE(second - first, 2900);
    EXPECT_LT(platform::TicksMs() - second, 2000);  // news does not wait for the pause
  }
}

TEST_F(IMAPFailuresTest, AListWithoutInboxIsNone) {
  const ScriptedIMAP server([](const std::string& command, Peer&) -> std::string {
    // The full list has Work only, and any other LIST, such as one for INBOX itself, finds
    // nothing. As every IMAP account has an INBOX, such a list cannot be complete, and not even
    // Work is passed on.
    if (command == R"(LIST "" "*")") return "* LIST () \"/\" Work\r\n$ OK\r\n";
    return command.starts_with("LIST") ? "$ OK\r\n" : "";
  });
  const auto answer = Run(std::make_shared<IMAPFetchFoldersOperation>(Info(server), 2));
  EXPECT_EQ(answer.code, ErrorCode::NonExistantFolder);
  EXPECT_TRUE(answer.result.empty());
}

TEST_F(IMAPFailuresTest, AMoveThatWasBrokenOffIsFinishedAndNotRepeated) {
  std::atomic<int> stored = 0;
  const ScriptedIMAP server([&](const std::string& command, Peer&) -> std::string {
    // The first STORE gets no answer, so the client cannot know whether it was carried out.
    if (command.starts_with("UID STORE") && ++stored == 1) return "";  // hangs up behind the COPY
    return command.starts_with("UID ") ? "$ OK\r\n" : "";
  });
  auto operation = std::make_shared<IMAPMessagesOperation>(Info(server), 2);
  operation->SetOperationKind(MessagesKind::Move);
  operation->SetIndexes(IndexSet::CreateWithIndex(5));
  operation->SetDestination("Trash");
  EXPECT_EQ(Run(operation).code, ErrorCode::None);
  const std::string store = R"(UID STORE 5 +FLAGS.SILENT (\Deleted))";
  // After the break the folder is selected anew and the STORE repeated, which does no harm when
  // done twice. A second COPY would leave two messages in Trash.
  EXPECT_THAT(server.heard(), ElementsAre("SELECT \"INBOX\"", "UID COPY 5 \"Trash\"", store, "SELECT \"INBOX\"", store,
                                          "UID EXPUNGE 5"));
}

TEST_F(IMAPFailuresTest, AServerWithoutTheCharsetIsAskedWithout) {
  const ScriptedIMAP server([](const std::string& command, Peer& peer) -> std::string {
    if (!command.starts_with("UID SEARCH")) return command == "NOOP" ? "$ OK\r\n" : "";
    // A word beyond ASCII is sent as a literal: the client waits for the "+" before it sends the
    // bytes, and that line must be read before the answer.
    peer.Write("+ go\r\n");
    peer.ReadLine();
    return command.find("CHARSET") != command.npos ? "$ NO [BADCHARSET (US-ASCII)] no\r\n" : "* SEARCH 3 2\r\n$ OK\r\n";
  });
  for (int i = 0; i < 2; ++i) {
    auto operation = std::make_shared<IMAPSearchOperation>(Info(server), 2);
    operation->SetExpression({.kind = IMAPSearchExpression::Subject, .word = "问候"});
    const auto answer = Run(operation);
    EXPECT_EQ(answer.code, ErrorCode::None);
    // The server tells 3 before 2, which makes no difference to a set: {2, 1} is 2 and 3.
    EXPECT_EQ(answer.result.uids, IndexSet::CreateWithRange({2, 1}));
  }
  // The first search is sent with the charset and again without, the second at once without: 2 + 1
  // = 3. Four would mean that the refusal was forgotten.
  EXPECT_EQ(std::ranges::count_if(server.heard(), [](auto& line) { return line.starts_with("UID SEARCH"); }), 3);
}

}  // namespace
}  // namespace mail

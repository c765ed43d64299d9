/*
 * Keeps the latest update of each meeting and the answers to it in two tables. An update is stored
 * only if it beats the known one, and answers are added once. When a meeting has ended,
 * PurgeExpired deletes its answers but keeps the row of the update, so older mails still lose
 * against it.
 */
#include "storage/mail/calendar_reply_provider.h"

#include "platform/base/time.h"
#include "storage/base/connection.h"
#include "storage/mail/queue_tables.h"

namespace storage {

CalendarReplyProvider::CalendarReplyProvider(entity::AccountKey account, Connection2* connection)
    : connection_(connection),
      replies_(std::make_unique<CalendarReplyTable>(connection, account.kind)),
      stats_(std::make_unique<MeetingStatTable>(connection, account.kind)) {}

CalendarReplyProvider::~CalendarReplyProvider() = default;

bool CalendarReplyProvider::Initialize() {
  return replies_->CreateTable() && stats_->CreateTable();
}

bool CalendarReplyProvider::SaveUpdateIfNewer(const MeetingStat& update, bool* stored) {
  *stored = false;
  if (update.CalUid.empty()) return false;
  MeetingStat known;
  // Sequence counts before time, and equal counts as old. Against a known (2, 1000), both (1,
  // 2000) and (2, 1000) are dropped with true and `stored` false, while (2, 1500) is saved.
  if (GetUpdate(update.CalUid, &known) &&
      std::pair(update.CorrespondSequence, update.MailTime) <= std::pair(known.CorrespondSequence, known.MailTime)) {
    return true;
  }
  *stored = stats_->SetStat(update);
  return *stored;
}

bool CalendarReplyProvider::AddReplyIfAbsent(const CalendarReply& reply) {
  bool found = false;
  return replies_->HasReply(reply, &found) && (found || replies_->AddReply(reply));
}

bool CalendarReplyProvider::GetUpdate(const std::string& uid, MeetingStat* update) {
  MeetingStat found;
  // No row shows as an empty CalUid. `update` is untouched when the result is false.
  if (!stats_->GetStat(uid, &found) || found.CalUid.empty()) return false;
  *update = std::move(found);
  return true;
}

bool CalendarReplyProvider::GetReplies(const std::string& uid, int32_t sequence, std::vector<CalendarReply>* replies) {
  replies->clear();
  const StatementPtr statement =
      replies_->PrepareSelectRecords("WHERE (Uid=? OR (Uid>? AND Uid<?)) AND Sequence=? ORDER BY ReplyTime DESC");
  // '\v' directly follows '\n', so the range holds what begins with the uid and '\n': for "a" it
  // finds "a\nb" but not "ab".
  const bool read =
      statement && BindValues(statement.get(), 0, uid, uid + '\n', uid + '\v', sequence) &&
      ReadRows(statement.get(), [&](const Statement& row) { replies_->ReadRecord(row, &replies->emplace_back()); });
  if (!read) replies->clear();
  return read;
}

bool CalendarReplyProvider::PurgeExpired() {
  const int64_t now = platform::NowSeconds();
  // Answers go first, since they are found by the EndTime that the second statement sets to 0.
  // That 0 also keeps the meeting out of later runs. The appended char(10) lets INSTR find an end
  // in each CalUid: "a\nb" gives "a", and "abc" stays "abc".
  return connection_->RunInSavepoint([&] {
    return RunWith(
               // Older answers are noted without the organiser.
               replies_
                   ->PrepareDelete(
                       "WHERE Uid IN (SELECT CalUid FROM MeetingStat WHERE EndTime<=? AND EndTime>0 UNION ALL "
                       "SELECT SUBSTR(CalUid,1,INSTR(CalUid||char(10),char(10))-1) FROM MeetingStat "
                       "WHERE EndTime<=? AND EndTime>0)")
                   .get(),
               now, now) &&
           RunWith(stats_->PrepareUpdate({"EndTime"}, "WHERE EndTime<=? AND EndTime>0").get(), 0, now);
  });
}

}  // namespace storage

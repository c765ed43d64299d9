/*
 * Reads the mails of one account from its table, as whole records or as the few columns a caller
 * needs: by id, by remote id, by message, in pages from the newest, and by conversation. Most
 * methods build a condition, bind it and turn the rows into records through ReadMail. Statements
 * used often are kept in members, one for each text. A page has an exclusive upper date and takes
 * in all mails of its last date, so the date of its last row serves as the bound of the next page.
 * Initialize creates the table and has to come before the reads.
 */
#include "storage/mail/mail_meta_provider.h"

#include <limits>
#include <numeric>

#include "storage/base/for_each.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_tables.h"

namespace storage {
namespace {

// Literals, because an index of some rows only serves a condition that names its own.
constexpr const char* kFilterConditions[] = {"", " AND Unread=1", " AND Starred=1", " AND HasAttachments=1"};
// LocalId settles the order of mails with the same date, so that repeated reads agree.
constexpr char kNewestFirst[] = " ORDER BY ReceivedDate DESC, LocalId DESC";
// "+" keeps the index of dates out.
constexpr char kNewestFirstSorted[] = " ORDER BY +ReceivedDate DESC, LocalId DESC";
// The index of " AND Unread=1" in kFilterConditions; the two must change together.
constexpr int kUnread = 1;

// An unknown filter becomes 0, which is no filter. The result also picks a kept statement from an
// array, so it must lie within the range.
int ClampFilter(int filter) {
  return filter >= 0 && filter < static_cast<int>(std::size(kFilterConditions)) ? filter : 0;
}

int64_t UpperBound(int64_t before) {  // a mail may be older than 1970
  // 0 asks for the newest page. Other values, negative ones too, are taken as dates.
  return before != 0 ? before : std::numeric_limits<int64_t>::max();
}

// Whether a page that takes in all mails of its last date ends before the next one.
class PageEnd {
 public:
  explicit PageEnd(int limit) : limit_(limit) {}
  bool IsReached(size_t count, int64_t date) {
    // With a limit of 2 and the dates 9, 7, 7, 5 the second 7 still belongs to the page, since its
    // date equals the last one; the 5 ends it. The next page, before 7, then misses nothing. A
    // limit of 0 ends before the first row, where last_date_ has no meaning yet. The cast keeps
    // the comparison signed, so that a negative limit does not become a huge one.
    const bool reached = static_cast<int64_t>(count) >= limit_ && (count == 0 || date != last_date_);
    last_date_ = date;
    return reached;
  }

 private:
  const int limit_;
  int64_t last_date_ = 0;
};

}  // namespace

MailMetaProvider::MailMetaProvider(entity::AccountKey account, Connection2* connection)
    : account_(account), connection_(connection), table_(std::make_unique<MailMetaTable>(connection, account.kind)) {}

// Defined here, where MailMetaTable is a complete type, as the deletion through its unique_ptr
// needs.
MailMetaProvider::~MailMetaProvider() = default;

bool MailMetaProvider::Initialize() {
  return table_->CreateTable();
}

// Null when the account has no storage. The provider belongs to that storage, so the caller must
// not delete it.
MailMetaProvider* GetMailMetaProvider(int64_t account_id) {
  const AccountStorage* storage = GetAccountStorage(account_id);
  return storage ? storage->mailmeta_provider() : nullptr;
}

entity::MailMetaPtr MailMetaProvider::ReadMail(const Statement& statement) const {
  auto meta = std::make_shared<entity::MailMeta>();
  table_->ReadRecord(statement, meta.get());
  // Id and kind of the account are not taken from the row but from the provider.
  meta->account_id = account_.id;
  meta->account_kind = account_.kind;
  return meta;
}

// The statement must have its values bound. The list holds either all rows or, after a failure,
// none.
bool MailMetaProvider::ReadMails(Statement* statement, entity::MailMetas* metas) const {
  metas->clear();
  if (ReadRows(statement, [&](const Statement& row) { metas->push_back(ReadMail(row)); })) return true;
  metas->clear();
  return false;
}

// True with an empty *meta means that there is no such row, or that it is marked Deleted and the
// scope does not ask for those. False means that the read failed.
bool MailMetaProvider::ReadMailById(int64_t mail_id, RowScope scope, entity::MailMetaPtr* meta) {
  meta->reset();
  const StatementUse statement = by_id_.Use([this] { return table_->PrepareSelectRecords(table_->WhereKey()); });
  return statement && statement->BindInt64(0, mail_id) && ReadRows(statement.get(), [&](const Statement& row) {
           entity::MailMetaPtr found = ReadMail(row);
           if (!found->Deleted || scope == RowScope::kAll) *meta = std::move(found);
         });
}

// Here a missing mail and a failed read both give false; who has to tell them apart needs
// ReadMailById.
bool MailMetaProvider::GetMailMeta(int64_t mail_id, entity::MailMetaPtr* meta, RowScope scope) {
  return ReadMailById(mail_id, scope, meta) && *meta;
}

bool MailMetaProvider::GetMailMetasByIds(const std::vector<int64_t>& mail_ids, entity::MailMetas* metas,
                                         RowScope scope) {
  // One slot for each id keeps the caller's order although the rows are read in another. For the
  // ids 9 and 4 the order is 1, 0: mail 4 is read first and put into slot 1.
  metas->assign(mail_ids.size(), nullptr);
  std::vector<size_t> order(mail_ids.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::sort(order, {}, [&](size_t i) { return mail_ids[i]; });  // as the rows lie in the file
  const bool read = connection_->RunInSavepoint([&] {
    return std::ranges::all_of(order, [&](size_t i) { return ReadMailById(mail_ids[i], scope, &(*metas)[i]); });
  });
  if (!read) metas->clear();
  // Ids without a mail leave null slots, which go here. The result can thus be shorter than
  // mail_ids, and positions no longer match.
  std::erase(*metas, nullptr);
  return read;
}

// Expects rows with the newest first, because the end of a page is seen by a change of date.
bool MailMetaProvider::ReadPage(Statement* statement, int limit, const std::set<std::string>& excluded_mailboxes,
                                entity::MailMetas* metas) const {
  metas->clear();
  PageEnd end(limit);
  while (statement && statement->Step()) {
    entity::MailMetaPtr meta = ReadMail(*statement);
    // Skipped before the end is checked, so mails of excluded mailboxes neither fill the page nor
    // count as its last date.
    if (excluded_mailboxes.contains(meta->Mailbox)) continue;
    // The row that ends the page has been read but is not added; the next page finds it again.
    if (end.IsReached(metas->size(), meta->ReceivedDate)) return true;
    metas->push_back(std::move(meta));
  }
  if (statement && statement->ok()) return true;
  metas->clear();
  return false;
}

// A few are found by their own index, which then beats a walk through the whole mailbox.
bool MailMetaProvider::HasFewUnreadMails(const std::string& mailbox) {
  constexpr int kMany = 1000;
  const StatementUse statement = many_unread_.Use([this] {
    // After skipping 1000 rows a row is left only if there are at least 1001, so up to 1000 count
    // as few. The query stops there instead of counting the whole mailbox. Rows marked Deleted are
    // counted too, which affects just the choice of the plan.
    return table_->PrepareSelect({"1"}, "WHERE Mailbox=? AND Unread=1 LIMIT 1 OFFSET " + std::to_string(kMany));
  });
  return statement && statement->BindText(0, mailbox) && !statement->Step();
}

bool MailMetaProvider::GetMailsOfMailbox(const std::string& mailbox, int64_t before, int limit, int filter,
                                         entity::MailMetas* metas) {
  filter = ClampFilter(filter);
  const bool few = filter == kUnread && HasFewUnreadMails(mailbox);
  // The statement for few unread mails sorts in another way, so it needs a place of its own beside
  // the one of the same filter.
  const StatementUse statement = (few ? few_unread_page_ : page_[filter]).Use([&] {
    return table_->PrepareSelectRecords("WHERE Deleted=0 AND Mailbox=? AND ReceivedDate<?" +
                                        std::string(kFilterConditions[filter]) +
                                        (few ? kNewestFirstSorted : kNewestFirst));
  });
  metas->clear();
  return statement && BindValues(statement.get(), 0, mailbox, UpperBound(before)) &&
         ReadPage(statement.get(), limit, {}, metas);
}

bool MailMetaProvider::GetStarredMails(const std::set<std::string>& excluded_mailboxes, int64_t before, int limit,
                                       int filter, entity::MailMetas* metas) {
  filter = ClampFilter(filter);
  // The excluded mailboxes are not part of the text: their number varies, and the text of a kept
  // statement must not. ReadPage drops their mails instead.
  const StatementUse statement = starred_page_[filter].Use([&] {
    return table_->PrepareSelectRecords("WHERE Deleted=0 AND Starred=1 AND ReceivedDate<?" +
                                        std::string(kFilterConditions[filter]) + kNewestFirst);
  });
  metas->clear();
  return statement && statement->BindInt64(0, UpperBound(before)) &&
         ReadPage(statement.get(), limit, excluded_mailboxes, metas);
}

// The mails follow the order of remote_ids. One remote id can give several, above all with an
// empty mailbox name, which searches the whole account.
bool MailMetaProvider::GetMailMetasByRemoteIds(const std::string& mailbox, const std::vector<std::string>& remote_ids,
                                               RowScope scope, entity::MailMetas* metas) {
  metas->clear();
  const StatementPtr statement =
      table_->PrepareSelectRecords(mailbox.empty() ? "WHERE RemoteId=?" : "WHERE RemoteId=? AND Mailbox=?");
  const bool read = ForEachInSavepoint(connection_, statement.get(), remote_ids, [&](const std::string& remote_id) {
    if (!statement->BindText(0, remote_id) || (!mailbox.empty() && !statement->BindText(1, mailbox))) return false;
    return ReadRows(statement.get(), [&](const Statement& row) {
      entity::MailMetaPtr meta = ReadMail(row);
      if (scope == RowScope::kAll || !meta->Deleted) metas->push_back(std::move(meta));
    });
  });
  if (!read) metas->clear();
  return read;
}

bool MailMetaProvider::FindSameMessages(const entity::MessageIdentity& message, RowScope scope,
                                        entity::MailMetas* mails) {
  std::vector<int64_t> ids;
  mails->clear();
  // Without a Message-ID no mail can be called the same, and that is a success with an empty list.
  if (message.message_id.empty()) return true;
  // There may be thousands with the Message-ID.
  const StatementPtr statement = table_->PrepareSelect({"LocalId", "OrigDate"}, "WHERE MessageId=?");
  const bool read =
      statement && statement->BindText(0, message.message_id) && ReadRows(statement.get(), [&](const Statement& row) {
        // Two mails can share a Message-ID, so the dates are compared as well. Only ids are
        // gathered here, and whole records are read just for those that match.
        if (entity::IsSameMessage({message.message_id, row.GetInt64(1)}, message)) ids.push_back(row.GetInt64(0));
      });
  return read && GetMailMetasByIds(ids, mails, scope);
}

// The count is one of conversations, not of mails: with a count of 2 and the topics A, A, B, the
// page has three rows before an older one ends it.
bool MailMetaProvider::GetConversationRows(const std::string& mailbox, int64_t before, int count, int filter,
                                           std::vector<ConversationRow>* rows) {
  rows->clear();
  filter = ClampFilter(filter);
  const StatementUse statement = conversation_page_[filter].Use([&] {
    return table_->PrepareSelect(
        {"LocalId", "ReceivedDate", "Topicid", "MessageId"},
        "WHERE Deleted=0 AND Mailbox=? AND ReceivedDate<?" + std::string(kFilterConditions[filter]) + kNewestFirst);
  });
  if (!statement || !BindValues(statement.get(), 0, mailbox, UpperBound(before))) return false;
  std::set<std::string> keys;
  size_t mails_alone = 0;
  PageEnd end(count);
  while (statement->Step()) {
    ConversationRow row;
    std::string topic, message_id;
    ReadColumns(*statement, 0, &row.mail_id, &row.received_date, &topic, &message_id);
    // Checked before the row's own key is counted, so a row of a conversation already on the page
    // ends it too if its date is another.
    if (end.IsReached(keys.size() + mails_alone, row.received_date)) return true;
    // The topic is the key, and the Message-ID stands in when there is none.
    // GetConversationMailIds looks a key up in both ways for this reason.
    row.key = topic.empty() ? std::move(message_id) : std::move(topic);
    // Mails without any key cannot be grouped, so each counts as a conversation of its own.
    row.key.empty() ? void(++mails_alone) : void(keys.insert(row.key));
    rows->push_back(std::move(row));
  }
  if (!statement->ok()) rows->clear();
  return statement->ok();
}

bool MailMetaProvider::GetConversationMailIds(const std::set<std::string>& keys, const std::set<std::string>& mailboxes,
                                              std::vector<int64_t>* mail_ids) {
  constexpr size_t kMost = 1000;
  mail_ids->clear();
  // The first condition on Topicid lets the index serve, which has only the rows with one.
  const StatementUse by_topic = by_topic_.Use([this] {
    return table_->PrepareSelect({"ReceivedDate", "LocalId", "Mailbox"},
                                 "WHERE Topicid<>'' AND Topicid=? AND Deleted=0");
  });
  const StatementUse by_message_id = by_message_id_.Use([this] {
    // Only mails without a topic are found by their Message-ID. Others belong to their topic, and
    // no mail is found twice for one key.
    return table_->PrepareSelect({"ReceivedDate", "LocalId", "Mailbox"},
                                 "WHERE MessageId=? AND IFNULL(Topicid,'')='' AND Deleted=0");
  });
  std::vector<std::pair<int64_t, int64_t>> found;  // date, id
  const auto read = [&](Statement* statement, const std::string& key) {
    if (!statement) return false;
    // The same two statements serve each key in turn, and SQLite binds new values only after a
    // reset.
    statement->Reset();
    return statement->BindText(0, key) && ReadRows(statement, [&](const Statement& row) {
             if (!mailboxes.empty() && !mailboxes.contains(std::string(row.GetText(2)))) return;
             found.emplace_back(row.GetInt64(0), row.GetInt64(1));
           });
  };
  for (const std::string& key : keys) {
    const size_t begin = found.size();
    // An empty key is skipped, as it would put together unrelated mails that have neither topic
    // nor Message-ID.
    if (!key.empty() && (!read(by_topic.get(), key) || !read(by_message_id.get(), key))) return false;
    if (found.size() - begin <= kMost) continue;
    // Moves the newest 1000 of this key to the front without sorting the rest. If it starts at 200
    // and has 1500 mails, the list is cut to 1200. Results of earlier keys lie before begin and
    // stay untouched.
    std::ranges::nth_element(found.begin() + begin, found.begin() + begin + kMost, found.end(), std::greater());
    found.resize(begin + kMost);
  }
  // The mails of all keys are mixed into one order, newest first, with the higher id first on
  // equal dates.
  std::ranges::sort(found, std::greater());
  for (const auto& [date, id] : found) mail_ids->push_back(id);
  return true;
}

// The visitor gets a record with just these four members read from the row, and it lives only for
// the call.
bool MailMetaProvider::VisitForGathering(const std::string& mailbox,
                                         const std::function<void(const entity::MailMeta&)>& visitor) const {
  const StatementPtr statement =
      table_->PrepareSelect({"LocalId", "Subject", "IsPromotion", "Froms"}, "WHERE Deleted=0 AND Mailbox=?");
  return statement && statement->BindText(0, mailbox) && ReadRows(statement.get(), [&](const Statement& row) {
           entity::MailMeta mail;
           ReadColumns(row, 0, &mail.LocalId, &mail.Subject, &mail.IsPromotion);
           ReadMember(row, 3, &mail.Froms);
           visitor(mail);
         });
}

bool MailMetaProvider::VisitPage(const std::string& mailbox, int64_t before, int count, int filter,
                                 const std::function<void(const entity::MailMeta&)>& visitor) const {
  const StatementPtr statement =
      table_->PrepareSelect({"LocalId", "ReceivedDate", "Topicid", "MessageId", "Subject", "IsPromotion", "Froms"},
                            "WHERE Deleted=0 AND Mailbox=? AND ReceivedDate<?" +
                                std::string(kFilterConditions[ClampFilter(filter)]) + kNewestFirst);
  if (!statement || !BindValues(statement.get(), 0, mailbox, UpperBound(before))) return false;
  PageEnd end(count);
  for (size_t visited = 0; statement->Step(); ++visited) {
    entity::MailMeta mail;
    ReadColumns(*statement, 0, &mail.LocalId, &mail.ReceivedDate, &mail.Topicid, &mail.MessageId, &mail.Subject,
                &mail.IsPromotion);
    // The end is checked before the senders are read, which the row after the page does not need.
    if (end.IsReached(visited, mail.ReceivedDate)) break;
    ReadMember(*statement, 6, &mail.Froms);
    visitor(mail);
  }
  // Taken before the reset, so that the clean-up cannot change the result. The reset comes before
  // the shrinking because an open query holds on to its pages.
  const bool read = statement->ok();
  statement->Reset();
  // Who goes through a whole mailbox comes by each of its pages once, and would leave the cache full of them.
  connection_->Execute("PRAGMA shrink_memory");
  return read;
}

// Returns the id to pass as the next "after", or 0 when the walk is over, the visitor stopped it
// or the read failed. With the ids 1 to 5 and a limit of 2 the calls return 2, 4 and 0.
int64_t MailMetaProvider::VisitMails(const std::string& mailbox, int64_t after, int limit,
                                     const std::function<bool(const entity::MailMetaPtr&)>& visitor) {
  // "+" keeps the mailbox's indexes out: with them every slice would sort the whole mailbox.
  const StatementPtr statement = table_->PrepareSelectRecords("WHERE LocalId>? AND Deleted=0" +
                                                              std::string(mailbox.empty() ? "" : " AND +Mailbox=?") +
                                                              " ORDER BY LocalId LIMIT " + std::to_string(limit));
  entity::MailMetas slice;  // read first, because the visitor may change the table
  if (!statement || !statement->BindInt64(0, after) || (!mailbox.empty() && !statement->BindText(1, mailbox)) ||
      !ReadMails(statement.get(), &slice) || slice.empty()) {
    return 0;
  }
  for (const entity::MailMetaPtr& meta : slice) {
    if (!visitor(meta)) return 0;
  }
  // A full slice may have more behind it. If it happened to be the last one, the next call finds
  // no row and returns 0.
  return static_cast<int>(slice.size()) == limit ? slice.back()->LocalId : 0;
}

}  // namespace storage

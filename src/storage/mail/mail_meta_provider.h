#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "entity/mail_address.h"
#include "entity/mail_meta.h"
#include "entity/mailbox.h"
#include "entity/message_identity.h"
#include "storage/base/statement_values.h"
#include "storage/row_scope.h"

namespace storage {

class Connection2;
class MailMetaTable;
struct ServerCopy;

struct UidEntry {
  int64_t uid = 0, mail_id = 0;
};
struct MarkEntry {
  int64_t uid = 0, mail_id = 0;
  bool unread = false, starred = false, replied = false;
};
// One mail of a page of conversations. key: Topicid, or MessageId when that is empty; "": a conversation of its own.
struct ConversationRow {
  int64_t mail_id = 0, received_date = 0;
  std::string key;
};

// The rows of MailMeta of one account. QX_DB.
class MailMetaProvider {
 public:
  MailMetaProvider(entity::AccountKey account, Connection2* connection);
  ~MailMetaProvider();
  bool Initialize();

  // Whole records. Lists come newest ReceivedDate first unless said otherwise.
  bool GetMailMeta(int64_t mail_id, entity::MailMetaPtr* meta, RowScope scope = RowScope::kLive);
  bool GetMailMetasByIds(const std::vector<int64_t>& mail_ids, entity::MailMetas* metas,
                         RowScope scope = RowScope::kLive);  // in the order of the ids
  // before: ReceivedDate, exclusive; 0 or less: from the newest. filter: 0 all, 1 unread,
  // 2 starred, 3 with attachments. A page takes in all mails of its last ReceivedDate, so it
  // may exceed the limit: the next page would miss them.
  bool GetMailsOfMailbox(const std::string& mailbox, int64_t before, int limit, int filter, entity::MailMetas* metas);
  bool GetStarredMails(const std::set<std::string>& excluded_mailboxes, int64_t before, int limit, int filter,
                       entity::MailMetas* metas);
  bool GetUnreadSizeMetas(const std::string& mailbox, std::vector<entity::MailSizeMetaPtr>* metas);
  // mailbox "": anywhere (webmail).
  bool GetMailMetasByRemoteIds(const std::string& mailbox, const std::vector<std::string>& remote_ids, RowScope scope,
                               entity::MailMetas* metas);
  // All that are the same message, see entity::IsSameMessage; the mail itself, too, when it is stored.
  bool FindSameMessages(const entity::MessageIdentity& message, RowScope scope, entity::MailMetas* mails);
  // The newest mails that make up `count` conversations; pages as above.
  bool GetConversationRows(const std::string& mailbox, int64_t before, int count, int filter,
                           std::vector<ConversationRow>* rows);
  // The live mails of these conversations, of each the newest 1000; mailboxes empty: anywhere.
  bool GetConversationMailIds(const std::set<std::string>& keys, const std::set<std::string>& mailboxes,
                              std::vector<int64_t>* mail_ids);
  // All live mails of a mailbox, but only what a list gathers them by: LocalId, Subject, Froms, IsPromotion.
  bool VisitForGathering(const std::string& mailbox, const std::function<void(const entity::MailMeta&)>& visitor) const;
  // A page as above, of which only what decides about the rows of a list is read: these, ReceivedDate, Topicid and
  // MessageId.
  bool VisitPage(const std::string& mailbox, int64_t before, int count, int filter,
                 const std::function<void(const entity::MailMeta&)>& visitor) const;
  // Live mails one by one, by LocalId; the visitor ends it with false, and may write. mailbox "": all.
  // Returns the id to go on with, 0 at the end: a long pass runs in slices of `limit` rows.
  int64_t VisitMails(const std::string& mailbox, int64_t after, int limit,
                     const std::function<bool(const entity::MailMetaPtr&)>& visitor);

  // Ids and numbers.
  bool GetMailIdsOfMailbox(const std::string& mailbox, std::vector<int64_t>* mail_ids);  // live
  int64_t GetMaxLocalId(const std::string& mailbox);  // deleted rows count; "" or none: 0
  int64_t GetLastMailId();                            // of the account, live
  bool GetMailIdsWithoutSummary(const std::string& mailbox, int64_t after, int limit, std::vector<int64_t>* mail_ids);
  bool GetSearchFlagsByIds(const std::vector<int64_t>& mail_ids,
                           std::vector<entity::MailSearchFlags>* flags);  // deleted rows too
  bool GetUnreadCounts(std::map<std::string, int64_t>* counts);           // mailboxes with unread mail only
  int64_t CountMails(const std::string& mailbox);                         // live
  // Bounds in ms, exclusive; oldest first. before 0 or less: false.
  bool GetMailboxMetasInRange(const std::string& mailbox, int64_t after, int64_t before,
                              std::vector<entity::MailSizeMetaPtr>* metas);
  bool GetBackupCandidates(int64_t after, int64_t before, std::vector<entity::MailSizeMetaPtr>* metas);

  // Server ids. with_imported false: without rows whose Imported is not 0.
  bool GetUidMap(const std::string& mailbox, bool with_imported, std::vector<UidEntry>* by_uid);
  bool VisitMarks(const std::string& mailbox, const std::function<void(const MarkEntry&)>& visitor) const;  // live
  bool GetRemoteIdMap(const std::string& mailbox, bool with_imported,
                      std::unordered_map<std::string, int64_t>* mail_ids);
  bool GetMailRemoteIds(const std::string& mailbox, std::map<int64_t, std::string>* remote_ids);  // live
  bool GetRemoteIdsOfMailbox(const std::string& mailbox, std::unordered_set<std::string>* remote_ids);
  // Which of them are stored, and as which mails. mailbox "": anywhere.
  bool FindRemoteIds(const std::string& mailbox, const std::vector<std::string>& remote_ids,
                     std::unordered_map<std::string, int64_t>* found);
  // "-1" in the sent folder: copies that the server may still lack.
  bool GetMailIdsByMarker(const std::string& mailbox, const std::string& marker,
                          std::vector<int64_t>* mail_ids);  // live
  bool CollectRemoteIds(const std::vector<int64_t>& mail_ids, std::vector<std::string>* remote_ids);

  // For server_ids.h.
  // A mail of the mailbox that waits for the id of this copy; 0: none. exactly: it has the size and the time of the
  // arrival of the copy, too; else it is enough that it is the same message, or has the same sent id.
  bool FindWaitingMail(const std::string& mailbox, const ServerCopy& copy, bool exactly, int64_t* mail_id);
  bool GetMailIdsByMessageId(const std::string& message_id, std::vector<int64_t>* mail_ids);  // deleted rows too
  bool ForgetRemoteIds(const std::string& mailbox);
  bool GetUnboundMails(const std::string& mailbox, std::vector<int64_t>* mail_ids);

  // Imported mail. mailbox "": the account's.
  bool GetRemoteIdsByImported(int value, std::vector<std::string>* remote_ids);
  bool GetMailIdsByImported(int value, const std::string& mailbox, std::vector<int64_t>* mail_ids);
  bool GetMailboxesByImported(int value, std::vector<std::string>* mailboxes);
  bool HasImportedMails(const std::string& mailbox, bool* found);  // Imported 2 or 3
  bool SetImported(const std::vector<int64_t>& mail_ids, int value);
  bool SetImportedInMailbox(const std::string& mailbox, int value);  // live rows
  bool RetainMailsOnlyHere(const std::string& mailbox);              // those that the server does not have: Imported 3
  bool ResetImportedState(const std::vector<int64_t>& mail_ids, int value);  // where it is 3
  bool SetOnServer(const std::vector<int64_t>& mail_ids);                    // 1 where it is 2 or 3

  // Writing. A record with LocalId 0 is a new row and gets its id; else its row is updated, and it is a failure when
  // there is none. The time of its arrival here stays.
  bool InsertMailMetas(const std::vector<std::shared_ptr<entity::MailMeta>>& metas);
  bool UpdateMailMeta(const entity::MailMeta& meta);  // all columns
  // Unread, Starred, Replied, Forwarded, Mailbox, ViduduzeTag, DispositionNotifycationSent.
  bool UpdateMailStatus(const entity::MailMetas& metas);
  bool SetStarred(const std::vector<int64_t>& mail_ids, bool on);
  bool SetUnread(const std::vector<int64_t>& mail_ids, bool on);
  bool SetReplied(int64_t mail_id, bool on);
  bool SetForwarded(int64_t mail_id, bool on);
  bool SetDeleted(int64_t mail_id, bool on);  // hides a draft while it is being sent
  bool SetRemoteId(int64_t mail_id, const std::string& remote_id);
  bool SetAsBackup(const std::vector<int64_t>& mail_ids);  // RemoteId entity::kOnlyHere, Imported 3
  bool UpdateSummary(int64_t mail_id, const std::string& summary);
  bool ForgetLostTexts();  // after damage: with a summary a mail counts as fetched
  bool UpdateHasAttachments(int64_t mail_id, bool on);
  bool SetHugeAttachmentChecked(int64_t mail_id, bool checked);
  bool SetPreferredCharset(int64_t mail_id, const std::string& charset);
  bool SetReadReceiptStatus(int64_t mail_id, int state);

  // Moving and deleting.
  // A server with new ids for moved mails (IMAP) tells them later: until then RemoteId is "-1". See server_ids.h.
  bool MoveMails(const std::vector<int64_t>& mail_ids, const entity::Mailbox& target);
  bool MoveMailboxMails(const std::string& from, const std::string& to);  // ids stay: a renamed folder
  // Into the account's local recycle bin, marked deleted; the local mail deletion purges it later.
  bool RecycleMail(int64_t mail_id);
  bool RecycleMailboxMails(const std::string& mailbox, int64_t highest_id = 0);
  bool RecycleNonImportedMails(const std::string& mailbox);
  bool DeleteMails(const std::vector<int64_t>& mail_ids);  // rows only; see AccountStorage::DeleteMail

 private:
  static constexpr int kFilters = 4;
  entity::MailMetaPtr ReadMail(const Statement& statement) const;
  bool ReadMailById(int64_t mail_id, RowScope scope, entity::MailMetaPtr* meta);  // true, and null: none
  // Empties the list when a step fails.
  bool ReadMails(Statement* statement, entity::MailMetas* metas) const;
  bool ReadPage(Statement* statement, int limit, const std::set<std::string>& excluded_mailboxes,
                entity::MailMetas* metas) const;
  bool HasFewUnreadMails(const std::string& mailbox);
  bool ReadSizeMetas(Statement* statement, std::vector<entity::MailSizeMetaPtr>* metas) const;
  bool GetImportedIds(const std::string& mailbox, std::unordered_set<int64_t>* mail_ids) const;
  template <class OnMail>
  bool VisitRemoteIds(const std::string& mailbox, bool with_imported, OnMail on_mail) const;
  bool InsertMail(entity::MailMeta* meta);
  StatementPtr PrepareRecycle(std::string_view where) const;
  // Runs an UPDATE or DELETE for each id, all or nothing; `values` come before the id.
  template <class... T>
  bool RunForEach(const std::vector<int64_t>& mail_ids, StatementPtr statement, const T&... values) const;
  template <class T>
  bool SetColumn(std::string_view column, const std::vector<int64_t>& mail_ids, const T& value) const;

  const entity::AccountKey account_;
  Connection2* const connection_;
  const std::unique_ptr<MailMetaTable> table_;
  KeptStatement by_id_, search_flags_, by_topic_, by_message_id_, insert_, update_;
  KeptStatement remote_id_, waiting_sent_, waiting_same_, waiting_message_, waiting_date_;
  KeptStatement page_[kFilters], starred_page_[kFilters], conversation_page_[kFilters], few_unread_page_, many_unread_;
};

// Null when the account is not loaded.
MailMetaProvider* GetMailMetaProvider(int64_t account_id);

}  // namespace storage

#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "entity/mailbox.h"
#include "model/cache/mail_list_cache.h"
#include "model/cache/search_mail_cache.h"
#include "ui/mail_commands/list_model.h"
#include "ui/mail_commands/unlisted_rows.h"

namespace ui {

struct MailIdHash {  // neighbours lie side by side, so that a walk over a long list is quick
  size_t operator()(const cache::MailId& mail) const {
    return static_cast<size_t>(mail.mail_id) + static_cast<size_t>(mail.account_id) * 0x9E3779B97F4A7C15u;
  }
};

// What a row stands for, and what several selected rows are together.
enum MailCollectionType : int {
  kMailRow = 1,          // a mail, or a conversation
  kPromotionCollection,  // all advertising of the inbox
  kRuleCollection,       // what a rule of the user gathers
  kSeveralRows           // of a selection only
};

// Which mails a command for rows means. kHere: those that lie in the shown folder and have passed its filter; they are
// what moving and deleting takes. kAll: also the rest of their conversations, such as the user's answers.
enum class RowPart { kHere, kAll };

// Which list is shown. Equal: the same list, whatever else the record of its folder says.
struct MailListKey {
  enum Mode : int { kMailbox = 0, kSearch = 1 };
  enum Filter : int { kAll = 0, kUnread, kStarred, kWithAttachments, kAtMe };  // the first four are a qx::MailFilter

  Mode mode = kMailbox;
  Filter filter = kAll;
  entity::Mailbox mailbox;

  bool Passes(const entity::MailMeta& mail) const;  // the filter, wherever the mail lies
  friend bool operator==(const MailListKey& a, const MailListKey& b) {
    return a.mode == b.mode && a.filter == b.filter && a.mailbox.account_id == b.mailbox.account_id &&
           a.mailbox.Id == b.mailbox.Id;
  }
};

// One row. It does not change once the model has handed it out, but for the mark of the list that shows it.
struct MailInfo {
  bool IsCollection() const { return children && children->size() >= 2; }
  std::vector<cache::MailId> GetMailIds(RowPart part = RowPart::kAll) const;  // newest first; of a plain mail its own
  void AppendMailIds(std::vector<cache::MailId>* ids, RowPart part = RowPart::kAll) const;
  bool Contains(const cache::MailId& mail) const;
  void AppendChildren(const std::vector<MailInfo>& rows);
  void SortChildren();  // newest first

  cache::MailId id;  // the mail that is its face
  int64_t time = 0;  // ms; the list is sorted by it
  MailCollectionType type = kMailRow;
  std::string key;                                  // of the rule that gathers it
  std::shared_ptr<std::vector<MailInfo>> children;  // null: one mail
  bool is_here = true;                              // of a member: see RowPart
  mutable uint64_t selection = 0;                   // of the list, that it belongs to
};
using MailInfoPtr = std::shared_ptr<const MailInfo>;
using MailInfos = std::vector<MailInfoPtr>;

// Makes the rows of the mail list from mails: conversations, advertising, what rules gather, single mails. It holds
// keys; the records stay in the caches. Rows are newest first. Asking for a row or its index takes the same time in a
// list of any length. UI thread.
class MailModel final : public Model<cache::MailId> {
 public:
  MailModel();  // of the mail page
  // Where a search keeps what it has found. Lists that show at the same time have different ones.
  explicit MailModel(cache::SearchMailCache* found) : found_(found) {}
  cache::SearchMailCache* found() const { return found_; }

  // Which list it is. Whoever changes the key fills the rows anew.
  const MailListKey& key() const { return key_; }
  void SetKey(const MailListKey& key);

  // Rows.
  int GetCount() const override;
  cache::MailId GetKey(int index) const override;         // {}: no such row
  int IndexOf(const cache::MailId& mail) const override;  // also of a member
  bool NotifyQuery(const cache::MailId&, int) override { return false; }
  MailInfoPtr GetRow(int index) const;  // null: none
  const MailInfos& GetRows() const;     // until the next change
  bool Contains(const cache::MailId& mail) const { return group_of_.contains(mail); }
  size_t GetMailCount() const { return group_of_.size(); }  // with all members of the rows
  uint64_t replacements() const { return replacements_; }   // grows when a row goes, or another takes its place
  MailInfoPtr FindRow(const cache::MailId& mail) const;     // that contains it; null
  int GetFirstIndex(const MailInfos& rows) const;           // of those that are in the list; -1: none is

  // Places. A list that shows has one for every row, also for those that the store has and that are not listed yet.
  const UnlistedRows& unlisted() const { return unlisted_; }
  UnlistedRows SetUnlisted(UnlistedRows rows) { return std::exchange(unlisted_, std::move(rows)); }
  bool DropUnlisted(const UnlistedRows::Span& listed) { return unlisted_.Drop(listed); }
  int GetPlaceCount() const { return GetCount() + unlisted_.size(); }
  int GetPlaceOf(int index) const;        // -1: no such row
  MailInfoPtr GetRowAt(int place) const;  // null: none, or it is not listed yet
  int64_t GetTimeAt(int place) const;     // of any row; 0: none

  // Records.
  entity::MailMetaPtr GetMeta(const cache::MailId& mail) const;  // null: not cached
  entity::MailMetas GetMetas(const std::vector<cache::MailId>& mails) const;
  entity::MailMetas GetAllMetas();
  cache::MailListEntry GetListEntry(const cache::MailId& mail) const;
  cache::SearchResultPtr GetSearchEntry(const cache::MailId& mail) const;  // null: none, or no search
  static MailInfoPtr MakeMailInfo(const entity::MailMeta& mail);

  // Changes. True: the rows are others.
  void ResetMails(const entity::MailMetas& mails);
  bool AddMails(const entity::MailMetas& mails, bool filtered = true);  // false: also those that were read since
  bool AddSearchResults(const cache::SearchResults& results, bool sort);
  bool RemoveMails(const std::vector<cache::MailId>& mails);
  bool UpdateConversationOf(const entity::MailMetaPtr& mail);  // its topic may be another
  void ApplyFilterToAll();                                     // keeps those that the key's filter accepts, one by one
  void RegroupByRules();
  void RegroupPromotions(bool force);
  void Clear();  // the rows; the key stays
  // All rows of a list of any length leave it at once, and come back so; those that came since go.
  class Rows;
  std::shared_ptr<Rows> TakeRows();
  void PutBack(Rows* rows);
  void Reserve(size_t mails);  // so many come one after the other

  // Of `mails` those that belong in the list, whole conversations last; and those that it does not know.
  entity::MailMetas SelectRelevant(const entity::MailMetas& mails) const;
  void CollectUnknown(const entity::MailMetas& mails, entity::MailMetas* unknown) const;
  // Which row gathers a mail of the folder, whatever its conversation: kMailRow, none does; or the advertising, or that
  // of a rule and its key. As things are now, and on any thread. Null: this list gathers none.
  using Gathering = std::pair<MailCollectionType, std::string>;
  using GatherCallback = std::function<Gathering(const entity::MailMeta& mail)>;
  GatherCallback MakeGather() const;

  // How far back the list was read: the received date of the oldest mail. 0: there are no rows.
  int64_t GetOldestTime() const;
  void UpdateOldestTime(int64_t ms);  // below 0: forgets it; a later one changes nothing

 private:
  // What one row stands for. A conversation also has its mails of other folders, but never one of those as its face.
  struct Group {
    MailCollectionType type = kMailRow;
    std::string name;  // of groups_; "": of a single mail, which nobody looks up
    std::string key;   // of the rule
    std::vector<cache::MailId> mails;
    MailInfoPtr row;
    bool touched = false;  // it is among those whose rows are made anew
    size_t gone = 0;       // so many of its mails are being removed
  };
  using GroupPtr = std::shared_ptr<Group>;
  using Groups = std::vector<GroupPtr>;

  bool PromotionsApply() const;
  bool RulesApply() const;
  bool ConversationsApply() const;
  bool Accepts(const entity::MailMeta& mail) const;
  bool BelongsHere(const entity::MailMeta& mail, bool filtered) const;
  bool IsHere(const entity::MailMeta& mail) const;

  void Classify(entity::MailMetas mails, bool filtered);
  GroupPtr GetGroup(MailCollectionType type, const std::string& name, const std::string& key = {});
  void Join(const GroupPtr& group, const entity::MailMetas& mails, Groups* touched);
  void JoinAlone(const entity::MailMetaPtr& mail, Groups* touched);
  Groups TakeMails(const std::vector<cache::MailId>& mails, size_t* taken);
  void ForgetMails(const std::vector<cache::MailId>& mails, Groups gone);
  void RebuildRows(const Groups& touched);
  MailInfoPtr BuildRow(const Group& group) const;
  void ReplaceRows(const MailInfos& old_rows, MailInfos new_rows);
  int FindIndex(const MailInfo& row) const;
  int CountRowsBefore(int place) const;
  bool DropUnlisted(const std::vector<cache::MailId>& gone);

  cache::SearchMailCache* const found_;
  MailListKey key_;
  MailInfos rows_;  // sorted
  UnlistedRows unlisted_;
  uint64_t replacements_ = 0;
  std::unordered_map<std::string, GroupPtr> groups_;
  std::unordered_map<cache::MailId, GroupPtr, MailIdHash> group_of_;  // every mail that is known
  std::unordered_set<cache::MailId, MailIdHash> passed_;              // the filter, whatever became of them since
  int64_t oldest_time_ = INT64_MAX;
};

// That have left the list.
class MailModel::Rows final {
 public:
  ~Rows();
  const MailInfos& rows() const { return rows_; }
  // Also once they are back.
  bool Contains(const cache::MailId& mail) const { return model_ ? model_->Contains(mail) : group_of_.contains(mail); }
  bool ContainsHere(const cache::MailId& mail) const;  // likewise, but not what is only of their conversations
  size_t GetMailCount() const { return group_of_.size(); }

 private:
  friend class MailModel;
  const MailModel* model_ = nullptr;  // that has them again
  MailInfos rows_;
  std::unordered_map<std::string, GroupPtr> groups_;
  std::unordered_map<cache::MailId, GroupPtr, MailIdHash> group_of_;
};

}  // namespace ui

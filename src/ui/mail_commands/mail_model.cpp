/*
 * Keeps the sorted rows of a mail list and the groups behind them. Each listed mail belongs to one
 * group, and each group makes one row: a promotion or rule collection, a conversation or a single
 * mail. New mails are classified into groups, the touched groups are rebuilt, and their old rows
 * are exchanged for new ones at the right places. Rows are found by bisection, so a row in the
 * list is replaced rather than altered in its time, type or id. Places on screen count the rows
 * together with the mails in unlisted_, which have a time but no row yet.
 */
#include "ui/mail_commands/mail_model.h"

#include <algorithm>
#include <tuple>

#include "engine/people/promotion_filter.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mail_manage_rules_cache.h"
#include "model/lookup/mail_util.h"
#include "platform/base/free_elsewhere.h"
#include "ui/base/sys_setting.h"
#include "ui/mail_commands/mail_list_cache_util.h"

namespace ui {
namespace {

constexpr size_t kMany = 1000;  // to be freed elsewhere

// At equal times: advertising, rules, conversations, single mails.
int GetRank(const MailInfo& row) {
  // The rank separates rows only at equal times; a promotion collection then stands above a single
  // mail even if its id is greater.
  return row.type == kPromotionCollection ? 0 : row.type == kRuleCollection ? 1 : row.IsCollection() ? 2 : 3;
}

// A strict order of all rows, so that each is found by bisection.
bool IsBefore(const MailInfo& a, const MailInfo& b) {
  // The negated time puts the newest first: 200 comes before 100 because -200 < -100. The id
  // settles what time and rank leave equal.
  return std::tuple(-a.time, GetRank(a), a.id) < std::tuple(-b.time, GetRank(b), b.id);
}

bool IsRowBefore(const MailInfoPtr& a, const MailInfoPtr& b) {
  return IsBefore(*a, *b);
}

bool IsOneOf(int type, std::initializer_list<int> types) {
  return std::ranges::count(types, type) > 0;
}

}  // namespace

bool MailListKey::Passes(const entity::MailMeta& mail) const {
  switch (filter) {
    case kUnread:
      return mail.Unread;
    case kStarred:
      return mail.Starred;
    case kWithAttachments:
      return mail.HasAttachments;
    case kAtMe:
      return mail.IsAtMe();
    default:
      return true;
  }
}

// A row.

std::vector<cache::MailId> MailInfo::GetMailIds(RowPart part) const {
  std::vector<cache::MailId> ids;
  AppendMailIds(&ids, part);
  return ids;
}

// A row without children stands for itself and is added whatever part is asked for. In other rows,
// members that lie elsewhere or fail the filter come along only with kAll.
void MailInfo::AppendMailIds(std::vector<cache::MailId>* ids, RowPart part) const {
  if (!children) return ids->push_back(id);
  for (const MailInfo& child : *children) {
    if (child.is_here || part == RowPart::kAll) ids->push_back(child.id);
  }
}

bool MailInfo::Contains(const cache::MailId& mail) const {
  return id == mail || (children && std::ranges::count(*children, mail, &MailInfo::id) > 0);
}

// The children are held by a shared pointer, so copies of this MailInfo made after the first call
// see later additions too.
void MailInfo::AppendChildren(const std::vector<MailInfo>& rows) {
  if (!children) children = std::make_shared<std::vector<MailInfo>>();
  children->insert(children->end(), rows.begin(), rows.end());
}

// Newest first; the stable sort leaves members with equal times in the order they were added.
void MailInfo::SortChildren() {
  if (children) std::ranges::stable_sort(*children, std::greater(), &MailInfo::time);
}

MailInfoPtr MailModel::MakeMailInfo(const entity::MailMeta& mail) {
  return std::make_shared<MailInfo>(MailInfo{.id = mail.key(), .time = mail.ReceivedDate});
}

MailModel::MailModel() : MailModel(cache::GetSearchMailCache()) {}

// passed_ holds what the old filter accepted and would be wrong under the new key. The rows are
// not touched, so they still reflect the old key until they are reset.
void MailModel::SetKey(const MailListKey& key) {
  key_ = key;
  passed_.clear();
}

// Rows.

int MailModel::GetCount() const {
  return static_cast<int>(rows_.size());
}

MailInfoPtr MailModel::GetRow(int index) const {
  return index >= 0 && index < GetCount() ? rows_[index] : nullptr;
}

cache::MailId MailModel::GetKey(int index) const {
  const MailInfoPtr row = GetRow(index);
  return row ? row->id : cache::MailId();
}

const MailInfos& MailModel::GetRows() const {
  return rows_;
}

// Any member leads to its row, not just the mail whose id the row bears.
MailInfoPtr MailModel::FindRow(const cache::MailId& mail) const {
  const auto group = group_of_.find(mail);
  return group == group_of_.end() ? nullptr : group->second->row;
}

// Bisects by time, rank and id, so the row passed in may be a copy, but it must carry the values
// under which it was sorted in. The id is compared at the end because lower_bound returns a
// neighbour when the row is absent.
int MailModel::FindIndex(const MailInfo& row) const {
  const auto found = std::ranges::lower_bound(rows_, row, IsBefore,
                                              [](const MailInfoPtr& other) -> const MailInfo& { return *other; });
  return found != rows_.end() && (*found)->id == row.id ? static_cast<int>(found - rows_.begin()) : -1;
}

int MailModel::IndexOf(const cache::MailId& mail) const {
  const MailInfoPtr row = FindRow(mail);
  return row ? FindIndex(*row) : -1;
}

// The rows may stem from an earlier state of the list: the topmost is chosen by their own values,
// then its mail is looked up in the present rows.
int MailModel::GetFirstIndex(const MailInfos& rows) const {
  const auto first = std::ranges::min_element(rows, IsRowBefore);
  return first == rows.end() ? -1 : IndexOf((*first)->id);
}

// Places.

int MailModel::GetPlaceOf(int index) const {
  const MailInfoPtr row = GetRow(index);
  // With index 5 and three unlisted mails before the row's time, the place is 8.
  return row ? index + unlisted_.CountBefore(row->time) : -1;
}

// Works because places rise with the index. With rows at places 0, 1 and 4, the answer for place 3
// is 2, and for place 4 it is also 2.
int MailModel::CountRowsBefore(int place) const {
  int begin = 0, end = GetCount();
  while (begin < end) {
    const int middle = (begin + end) / 2;
    GetPlaceOf(middle) < place ? begin = middle + 1 : end = middle;
  }
  return begin;
}

bool MailModel::DropUnlisted(const std::vector<cache::MailId>& mails) {
  if (unlisted_.empty()) return false;
  std::unordered_set<int64_t> ids;
  // unlisted_ is searched by the bare mail_id, which can occur in another account too, so mails of
  // other accounts are left out first.
  for (const cache::MailId& mail : mails) {
    if (mail.account_id == key_.mailbox.account_id) ids.insert(mail.mail_id);
  }
  return !ids.empty() && unlisted_.Drop(ids);
}

MailInfoPtr MailModel::GetRowAt(int place) const {
  const int index = CountRowsBefore(place);
  return GetPlaceOf(index) == place ? rows_[index] : nullptr;
}

// What is not a row at that place is an unlisted mail. With rows at 0, 1 and 4, place 3 has two
// rows before it, so it is unlisted mail 3 - 2 = 1, counted from zero. Places out of range give 0.
int64_t MailModel::GetTimeAt(int place) const {
  const int index = CountRowsBefore(place), unlisted = place - index;
  if (place < 0 || place >= GetPlaceCount()) return 0;
  return GetPlaceOf(index) == place ? rows_[index]->time : unlisted_[unlisted].time;
}

// Records.

entity::MailMetaPtr MailModel::GetMeta(const cache::MailId& mail) const {
  if (key_.mode == MailListKey::kMailbox) return MailListCacheUtil::GetMailMeta(mail);
  const cache::SearchResultPtr result = found_->FindResult(mail);
  return result ? result->meta : nullptr;
}

// Outside mailbox mode, mails without a search result are left out, so the answer can be shorter
// than the question and must not be matched by position.
entity::MailMetas MailModel::GetMetas(const std::vector<cache::MailId>& mails) const {
  if (key_.mode == MailListKey::kMailbox) return MailListCacheUtil::GetMailMetas(mails);
  entity::MailMetas metas;
  metas.reserve(mails.size());
  for (const cache::MailId& mail : mails) {
    if (entity::MailMetaPtr meta = GetMeta(mail)) metas.push_back(std::move(meta));
  }
  return metas;
}

// Includes conversation members from other folders. The order is that of a hash table, so callers
// have to sort or group again.
entity::MailMetas MailModel::GetAllMetas() {
  std::vector<cache::MailId> mails;
  for (const auto& [mail, group] : group_of_) mails.push_back(mail);
  return GetMetas(mails);
}

// An unknown mail in a search gives an empty entry, whose meta callers have to check.
cache::MailListEntry MailModel::GetListEntry(const cache::MailId& mail) const {
  if (key_.mode == MailListKey::kMailbox) return MailListCacheUtil::GetMailState(mail, false, false);
  const cache::SearchResultPtr result = found_->FindResult(mail);
  if (!result) return {};
  return {.meta = result->meta, .send_state = result->send_state, .content_ready = result->content_ready};
}

cache::SearchResultPtr MailModel::GetSearchEntry(const cache::MailId& mail) const {
  return key_.mode == MailListKey::kSearch ? found_->FindResult(mail) : nullptr;
}

// Which mails belong together.

bool MailModel::PromotionsApply() const {
  return key_.mode == MailListKey::kMailbox && key_.filter != MailListKey::kAtMe &&
         key_.mailbox.Type == entity::kInbox && GetSysSettingConfig().AggregationPromotion;
}

bool MailModel::RulesApply() const {
  return key_.mode == MailListKey::kMailbox && key_.filter != MailListKey::kAtMe &&
         IsOneOf(key_.mailbox.Type,
                 {entity::kInbox, entity::kSpam, entity::kAdvertisements, entity::kSubscriptions, entity::kUserFolder});
}

// Narrower than RulesApply: conversations are formed in the inbox and in the user's own folders
// only, and only while the setting is on.
bool MailModel::ConversationsApply() const {
  return key_.mode == MailListKey::kMailbox && key_.filter != MailListKey::kAtMe &&
         IsOneOf(key_.mailbox.Type, {entity::kInbox, entity::kUserFolder}) && GetSysSettingConfig().ApplySession;
}

// In the starred folder the star decides instead of the folder id, since those mails lie in other
// folders.
bool MailModel::Accepts(const entity::MailMeta& mail) const {
  return (key_.mailbox.Type == entity::kStarred ? mail.Starred : mail.Mailbox == key_.mailbox.Id) && key_.Passes(mail);
}

// A mail that was once listed stays when the filter no longer holds: the user has just read it.
bool MailModel::BelongsHere(const entity::MailMeta& mail, bool filtered) const {
  return filtered ? Accepts(mail) : key_.mailbox.Type == entity::kStarred || mail.Mailbox == key_.mailbox.Id;
}

// Asks whether the filter has ever accepted the mail under this key, not whether it does now;
// passed_ keeps a mail after it has been read.
bool MailModel::IsHere(const entity::MailMeta& mail) const {
  return BelongsHere(mail, false) && (key_.filter == MailListKey::kAll || passed_.contains(mail.key()));
}

// The first letter of the name keeps the kinds apart: a rule with key 7 is "r7", a conversation 7
// is "c7". The key is used only when the group is made.
MailModel::GroupPtr MailModel::GetGroup(MailCollectionType type, const std::string& name, const std::string& key) {
  GroupPtr& group = groups_[name];
  if (!group) group = std::make_shared<Group>(Group{.type = type, .name = name, .key = key});
  return group;
}

void MailModel::Join(const GroupPtr& group, const entity::MailMetas& mails, Groups* touched) {
  for (const entity::MailMetaPtr& mail : mails) {
    // A mail that has a group already stays there; emplace refuses it, so no mail appears in two
    // rows.
    if (group_of_.emplace(mail->key(), group).second) group->mails.push_back(mail->key());
  }
  // The flag puts a group on the list once however often it is joined; RebuildRows clears it
  // again.
  if (!std::exchange(group->touched, true)) touched->push_back(group);
}

// The group has no name and is not entered in groups_, so it can be reached through group_of_
// alone.
void MailModel::JoinAlone(const entity::MailMetaPtr& mail, Groups* touched) {
  Join(std::make_shared<Group>(), {mail}, touched);
}

// Promotions come first, then rules, then conversations, and what is left stands alone. MakeGather
// follows the same order for promotions and rules and has to agree with it.
void MailModel::Classify(entity::MailMetas mails, bool filtered) {
  Groups touched;
  // Has to run before any row is built, because BuildRow asks IsHere, which reads passed_.
  for (const entity::MailMetaPtr& mail : mails) {
    if (key_.filter != MailListKey::kAll && Accepts(*mail)) passed_.insert(mail->key());
  }
  // Promotions and rules gather mails of this folder only. Those from elsewhere are set aside and
  // join again below, where they can complete a conversation.
  const auto elsewhere = std::stable_partition(
      mails.begin(), mails.end(), [this](const entity::MailMetaPtr& mail) { return mail->Mailbox == key_.mailbox.Id; });
  entity::MailMetas others(elsewhere, mails.end());
  mails.erase(elsewhere, mails.end());

  if (PromotionsApply()) {
    MailListCacheUtil::CheckPromotions(&mails);
    const auto rest =
        std::stable_partition(mails.begin(), mails.end(), [](const auto& mail) { return mail->IsPromotion; });
    entity::MailMetas promotions(mails.begin(), rest);
    mails.erase(mails.begin(), rest);
    // A promotion that does not belong here is dropped altogether; it does not fall through to the
    // rules or conversations.
    std::erase_if(promotions, [&](const auto& mail) { return !BelongsHere(*mail, filtered); });
    if (!promotions.empty()) Join(GetGroup(kPromotionCollection, "p"), promotions, &touched);
  }
  if (const auto* rules = cache::GetMailManageRulesCache(key_.mailbox.account_id); rules && RulesApply()) {
    for (const auto& [key, gathered] : rules->MatchMails(&mails)) {
      Join(GetGroup(kRuleCollection, "r" + key, key), gathered, &touched);
    }
  }
  mails.insert(mails.end(), others.begin(), others.end());

  std::unordered_map<std::string, entity::MailMetas> topics;
  const bool conversations = ConversationsApply();
  for (const entity::MailMetaPtr& mail : mails) {
    const std::string topic = conversations ? qx::MailUtil::GetConversationId(*mail) : "";
    if (!topic.empty()) {
      topics["c" + topic].push_back(mail);
    } else if (BelongsHere(*mail, filtered)) {
      JoinAlone(mail, &touched);
    }
  }
  for (const auto& [name, members] : topics) {
    // One fitting member is enough to bring in the whole conversation, including members from
    // other folders. If the conversation is already known, new members join even when none of them
    // fits.
    const bool shows = groups_.contains(name) || std::ranges::any_of(members, [&](const entity::MailMetaPtr& mail) {
                         return BelongsHere(*mail, filtered);
                       });
    if (shows) Join(GetGroup(kMailRow, name), members, &touched);
  }
  RebuildRows(touched);
}

// Only the rows of these groups are made anew.

MailInfoPtr MailModel::BuildRow(const Group& group) const {
  const entity::MailMetas mails = GetMetas(group.mails);
  // The records are read afresh, so a group whose mails have no records left loses its row.
  if (mails.empty()) return nullptr;
  const bool conversation = group.name.starts_with('c');
  // A conversation of one mail looks like a single mail and has no children. Rule and promotion
  // collections remain collections even with one member.
  if (mails.size() == 1 && group.type == kMailRow) {
    return conversation && !IsHere(*mails.front()) ? nullptr : MakeMailInfo(*mails.front());
  }
  auto row = std::make_shared<MailInfo>(MailInfo{.type = group.type, .key = group.key});
  std::vector<MailInfo> children;
  for (const entity::MailMetaPtr& mail : mails) {
    children.push_back({.id = mail->key(), .time = mail->ReceivedDate, .is_here = IsHere(*mail)});
    // Only mails of this folder may give a conversation its id and time. With an inbox mail at 200
    // and a sent answer at 300, the row stays at 200.
    const bool is_face = !conversation || mail->Mailbox == key_.mailbox.Id;
    if (is_face && (row->id == cache::MailId() || mail->ReceivedDate > row->time)) {
      row->id = mail->key();
      row->time = mail->ReceivedDate;
    }
  }
  // What is left of it lies in other folders, or the filter does not accept it.
  if (row->id == cache::MailId() || std::ranges::none_of(children, &MailInfo::is_here)) return nullptr;
  row->AppendChildren(children);
  row->SortChildren();
  return row;
}

void MailModel::RebuildRows(const Groups& touched) {
  MailInfos old_rows, new_rows;
  for (const GroupPtr& group : touched) {
    group->touched = false;
    // The old row is noted before it is overwritten, since ReplaceRows needs its values to find
    // it.
    if (group->row) old_rows.push_back(group->row);
    group->row = BuildRow(*group);
    if (group->row) {
      new_rows.push_back(group->row);
    } else {
      // Mails of a group without a row are forgotten entirely. They count as unknown afterwards,
      // so AddMails can bring them in later.
      for (const cache::MailId& mail : group->mails) group_of_.erase(mail);
      groups_.erase(group->name);
    }
  }
  ReplaceRows(old_rows, std::move(new_rows));
}

// The old rows must all be in the list. The replacements_ counter rises only if rows are taken
// out; pure insertion leaves it alone.
void MailModel::ReplaceRows(const MailInfos& old_rows, MailInfos new_rows) {
  constexpr size_t kFew = 16;
  std::vector<int> indexes;  // found while all rows are there
  int next = 0;              // mostly they follow each other
  for (const MailInfoPtr& row : old_rows) {
    // Rows removed together are often neighbours, so the next position is tried before bisecting.
    const int index = next < GetCount() && rows_[next] == row ? next : FindIndex(*row);
    indexes.push_back(index);
    next = index + 1;
  }
  if (!indexes.empty()) {
    // Emptied first and erased in one pass, which keeps the indexes valid. No lookup may happen in
    // between, as the comparison dereferences each row.
    for (const int index : indexes) rows_[index].reset();
    std::erase(rows_, nullptr);
    ++replacements_;
  }
  if (new_rows.size() <= kFew) {  // without a look at every row
    for (MailInfoPtr& row : new_rows) {
      // Up to 16 rows are placed one by one by bisection; more are sorted by themselves and merged
      // below, so that the tail is not shifted for each.
      const auto place = std::ranges::upper_bound(rows_, row, IsRowBefore);
      rows_.insert(place, std::move(row));
    }
    return;
  }
  std::ranges::sort(new_rows, IsRowBefore);
  const auto middle = static_cast<std::ptrdiff_t>(rows_.size());
  rows_.insert(rows_.end(), new_rows.begin(), new_rows.end());
  std::inplace_merge(rows_.begin(), rows_.begin() + middle, rows_.end(), IsRowBefore);
}

// Changes.

void MailModel::Clear() {
  // The returned rows are discarded at once, and their destructor passes large tables on. The key,
  // passed_ and the oldest time remain.
  TakeRows();
  unlisted_ = {};
}

MailModel::Rows::~Rows() {
  if (rows_.size() > kMany) platform::FreeElsewhere(std::move(rows_), std::move(groups_), std::move(group_of_));
}

bool MailModel::Rows::ContainsHere(const cache::MailId& mail) const {
  // After PutBack this object holds what the model had before, and the rows asked about are in the
  // model, so the search goes there.
  const auto& groups = model_ ? model_->group_of_ : group_of_;
  const auto group = groups.find(mail);
  if (group == groups.end() || !group->second || !group->second->row) return false;
  const MailInfo& row = *group->second->row;
  return !row.children ||
         std::ranges::any_of(*row.children, [&](const MailInfo& child) { return child.id == mail && child.is_here; });
}

// Swapping with empty tables costs the same for any number of rows. The caller may keep the result
// and give it to PutBack, or drop it.
std::shared_ptr<MailModel::Rows> MailModel::TakeRows() {
  auto taken = std::make_shared<Rows>();
  taken->rows_.swap(rows_);
  taken->groups_.swap(groups_);
  taken->group_of_.swap(group_of_);
  ++replacements_;
  return taken;
}

// An exchange, not a copy: what the model held until now ends up in the object passed in.
void MailModel::PutBack(Rows* rows) {
  rows->model_ = this;
  rows->rows_.swap(rows_);
  rows->groups_.swap(groups_);
  rows->group_of_.swap(group_of_);
  ++replacements_;
}

// Makes room for that many mails beyond the present ones, so that a large load does not regrow the
// tables again and again.
void MailModel::Reserve(size_t mails) {
  rows_.reserve(rows_.size() + mails);
  groups_.reserve(groups_.size() + mails);
  group_of_.reserve(group_of_.size() + mails);
}

// The records must be gathered before the call, because the groups are gone after the first line.
// Unfiltered, so that mails listed earlier survive a filter that no longer fits them.
void MailModel::ResetMails(const entity::MailMetas& mails) {
  TakeRows();
  Classify(mails, false);
}

void MailModel::CollectUnknown(const entity::MailMetas& mails, entity::MailMetas* unknown) const {
  std::ranges::copy_if(mails, std::back_inserter(*unknown),
                       [this](const entity::MailMetaPtr& mail) { return !group_of_.contains(mail->key()); });
}

bool MailModel::AddMails(const entity::MailMetas& mails, bool filtered) {
  entity::MailMetas unknown;
  CollectUnknown(mails, &unknown);
  const size_t known = group_of_.size();
  if (!unknown.empty()) Classify(unknown, filtered);
  // Mails that were turned away leave unlisted_ as well; otherwise they would keep a place that no
  // row ever fills.
  if (!unlisted_.empty()) unlisted_.Drop(unknown);
  // False also when mails were new but none found a place in the list.
  return group_of_.size() != known;
}

bool MailModel::AddSearchResults(const cache::SearchResults& results, bool) {
  Groups touched;
  for (const cache::SearchResultPtr& result : results) {
    // Join registers each mail at once, so a second result for the same mail in this batch is
    // skipped too.
    if (!result->meta || group_of_.contains(result->meta->key())) continue;
    JoinAlone(result->meta, &touched);
  }
  RebuildRows(touched);
  return !touched.empty();
}

// The order matters: TakeMails leaves empty entries in group_of_, the shrinking groups use them to
// see which members went, and ForgetMails clears them before rows are rebuilt. Of a group of three
// losing two, the count is 2 < 3, so it is rebuilt with one mail; losing three, its row goes.
bool MailModel::RemoveMails(const std::vector<cache::MailId>& mails) {
  size_t taken = 0;
  const bool dropped = DropUnlisted(mails);
  Groups gone = TakeMails(mails, &taken), changed;
  if (gone.empty()) return dropped;
  // Nothing known is left, so all tables are dropped at once instead of entry by entry.
  if (taken == group_of_.size()) {
    TakeRows();
    if (gone.size() > kMany) platform::FreeElsewhere(std::move(gone));
    return true;
  }
  MailInfos rows;
  for (const GroupPtr& group : gone) {
    if (group->gone < group->mails.size()) {
      std::erase_if(group->mails, [this](const cache::MailId& mail) { return !group_of_.find(mail)->second; });
      group->gone = 0;
      changed.push_back(group);
    } else if (group->row) {
      rows.push_back(std::move(group->row));
    }
  }
  // Shrunken groups had their count set back to 0 above, so only those that lost every mail stay
  // in the list to be forgotten.
  std::erase_if(gone, [](const GroupPtr& group) { return group->gone == 0; });
  ReplaceRows(rows, {});
  ForgetMails(mails, std::move(gone));
  RebuildRows(changed);
  return true;
}

// The groups of these mails, which have none afterwards.
MailModel::Groups MailModel::TakeMails(const std::vector<cache::MailId>& mails, size_t* taken) {
  Groups touched;
  for (const cache::MailId& mail : mails) {
    const auto known = group_of_.find(mail);
    // A mail named twice is counted once, because its entry is already empty the second time; the
    // counts in taken and gone rely on that.
    if (known == group_of_.end() || !known->second) continue;
    ++*taken;
    GroupPtr group = std::move(known->second);
    if (++group->gone == 1) touched.push_back(std::move(group));
  }
  return touched;
}

// When most of them go, those that stay move to new tables, which is less work.
void MailModel::ForgetMails(const std::vector<cache::MailId>& mails, Groups gone) {
  // With 1000 known mails, up to 500 are erased singly; from 501 on, the remaining ones are moved
  // to fresh tables. The entries emptied by TakeMails are still counted in that size.
  if (mails.size() <= group_of_.size() / 2) {
    for (const GroupPtr& group : gone) groups_.erase(group->name);
    for (const cache::MailId& mail : mails) {
      const auto known = group_of_.find(mail);
      if (known != group_of_.end() && !known->second) group_of_.erase(known);
    }
    return;
  }
  auto groups = std::exchange(groups_, {});
  auto group_of = std::exchange(group_of_, {});
  for (const auto& [mail, group] : group_of) {
    if (!group) continue;
    group_of_.emplace(mail, group);
    // Single mails have nameless groups, which never stand in groups_.
    if (!group->name.empty()) groups_.emplace(group->name, group);
  }
  if (group_of.size() > kMany) platform::FreeElsewhere(std::move(groups), std::move(group_of), std::move(gone));
}

// For a mail whose conversation id has become known or changed. Mails in rule or promotion
// collections stay where they are, and so do mails without an id.
bool MailModel::UpdateConversationOf(const entity::MailMetaPtr& mail) {
  const auto found = mail ? group_of_.find(mail->key()) : group_of_.end();
  if (found == group_of_.end() || found->second->type != kMailRow || !ConversationsApply()) return false;
  const std::string topic = qx::MailUtil::GetConversationId(*mail);
  const GroupPtr old = found->second;
  if (topic.empty() || old->name == "c" + topic) return false;
  group_of_.erase(found);
  std::erase(old->mails, mail->key());
  // Marked by hand because Join marks only the group it fills. If the old group is now empty,
  // RebuildRows removes it together with its row.
  old->touched = true;
  Groups touched{old};
  Join(GetGroup(kMailRow, "c" + topic), {mail}, &touched);
  RebuildRows(touched);
  return true;
}

// Here the filter holds strictly: mails that stayed merely because they had been listed before now
// go, as do the unlisted ones.
void MailModel::ApplyFilterToAll() {
  entity::MailMetas mails = GetAllMetas();
  std::erase_if(mails, [this](const entity::MailMetaPtr& mail) { return !Accepts(*mail); });
  unlisted_ = {};
  ResetMails(mails);
}

void MailModel::RegroupByRules() {
  if (RulesApply()) ResetMails(GetAllMetas());
}

// Once the setting is off, PromotionsApply is false although a collection may still be in the
// list; force regroups it all the same.
void MailModel::RegroupPromotions(bool force) {
  if (force || PromotionsApply()) ResetMails(GetAllMetas());
}

// Picks the mails worth adding before they are classified. Members of a known conversation always
// count; those of an unknown one count together as soon as one of them is accepted, so it does not
// arrive in pieces.
entity::MailMetas MailModel::SelectRelevant(const entity::MailMetas& mails) const {
  entity::MailMetas relevant;
  std::unordered_map<std::string, entity::MailMetas> topics;
  for (const entity::MailMetaPtr& mail : mails) {
    const std::string topic = qx::MailUtil::GetConversationId(*mail);
    if (topic.empty() ? Accepts(*mail) : groups_.contains("c" + topic)) {
      relevant.push_back(mail);
    } else if (!topic.empty()) {
      topics[topic].push_back(mail);
    }
  }
  for (const auto& [topic, members] : topics) {
    const bool accepted = std::ranges::any_of(members, [this](const auto& mail) { return Accepts(*mail); });
    if (accepted) relevant.insert(relevant.end(), members.begin(), members.end());
  }
  return relevant;
}

// The function returned carries its own copy of the rules and does not refer to the model, so
// later changes to either do not reach it. A null result means there is nothing to gather.
MailModel::GatherCallback MailModel::MakeGather() const {
  const int64_t account = key_.mailbox.account_id;
  const cache::MailManageRulesCache* const cached = cache::GetMailManageRulesCache(account);
  const auto rules = RulesApply() && cached ? *cached : cache::MailManageRulesCache();
  const auto is_promotion = PromotionsApply() ? qx::PromotionFilter::GetInstance()->MakeCheck(account) : nullptr;
  if (rules.IsEmpty() && !is_promotion) return nullptr;
  return [rules, is_promotion](const entity::MailMeta& mail) -> Gathering {
    if (is_promotion && is_promotion(mail)) return {kPromotionCollection, ""};
    const qx::MailManageRule* const rule = rules.FindMatch(mail);
    return rule ? Gathering{kRuleCollection, rule->key} : Gathering{kMailRow, ""};
  };
}

// How far back.

int64_t MailModel::GetOldestTime() const {
  return rows_.empty() ? 0 : oldest_time_;
}

// A negative value starts over, zero is ignored, and a positive one can only lower the mark: -1,
// 500, 300, 400 leaves 300. Clearing the rows does not reset it.
void MailModel::UpdateOldestTime(int64_t ms) {
  if (ms < 0) oldest_time_ = INT64_MAX;
  if (ms > 0) oldest_time_ = std::min(oldest_time_, ms);
}

}  // namespace ui

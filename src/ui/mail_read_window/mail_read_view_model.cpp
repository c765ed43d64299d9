/*
 * Keeps the set of mails of a read view and how far its page has got with them. The first cursor_
 * entries of mails_ have been handed to the page, and GetNextBatchMails moves that border on;
 * whatever changes mails_ must keep cursor_ in step. SetData decides whether a request continues
 * the set that is shown, through IsShown or Merge, or replaces it. What the page has to add,
 * remove or reload is left in changes_. Sets are sorted by date, except a selection, which keeps
 * the order it came in.
 */
#include "ui/mail_read_window/mail_read_view_model.h"

#include <algorithm>

#include "model/lookup/mail_util.h"
#include "ui/mail_read_window/mail_read_view.h"

namespace ui {
namespace {

entity::MailMetas Sorted(entity::MailMetas mails) {
  qx::MailUtil::SortMailsByDate(&mails, true);
  return mails;
}

// Later mails first, and for equal dates the larger id: (10, 5) stands before (10, 4) and before
// (11, 1) it does not. MergeMails and AppendMails rely on this agreeing with the order of Sorted.
// No mail stands before itself.
bool StandsBefore(const entity::MailMetaPtr& a, const entity::MailMetaPtr& b) {
  return std::pair(a->ReceivedDate, a->LocalId) > std::pair(b->ReceivedDate, b->LocalId);
}

std::set<entity::MailKey> KeysOf(const entity::MailMetas& mails) {
  std::set<entity::MailKey> keys;
  for (const entity::MailMetaPtr& mail : mails) keys.insert(mail->key());
  return keys;
}

}  // namespace

// Returns false only for an empty set, which also clears the model.
bool MailReadViewModel::SetData(const MailReadViewShowRequest& request, bool new_page) {
  const MailReadViewData& data = request.data;
  if (data.mails.empty()) {
    Clear();
    return false;
  }
  changes_ = {};
  if (page_mode_ == MailReadView::kPrintPage) {
    cursor_ = 0;
    mails_ = {data.mails.front()};
    return true;
  }
  // Compares with the session type of the set before, so it must run before session_type_ is
  // overwritten below. A move from a conversation to a rule is not another kind; one to or from a
  // selection is.
  changes_.other_kind =
      session_type_ == kNoSession || (session_type_ == kSelectionSession) != (data.session_type == kSelectionSession);
  const bool may_stay = !new_page && !changes_.other_kind;
  // A fixed set must have exactly the keys that are shown, while any other may bring new mails and
  // is merged. If neither fits, the set is replaced below.
  if (may_stay && (request.fixed_set ? IsShown(request) : Merge(request))) return true;
  cursor_ = 0;
  account_ = request.account_id;
  mailbox_ = request.mailbox_id;
  session_type_ = data.session_type;
  key_ = data.key;
  // Never less than the number of mails at hand; 0 stands for a set that was not counted.
  selected_ = data.is_counted ? std::max(data.selected, data.mails.size()) : 0;
  if (session_type_ == kSelectionSession) {
    SelectSeveral(data.mails, new_page || changes_.other_kind);
  } else {
    load_states_.clear();
    mails_ = Sorted(data.mails);
    page_mode_ = MailReadView::kMailPage;
  }
  return true;
}

// A list that is entered again asks for what its reader is in the middle of.
bool MailReadViewModel::IsShown(const MailReadViewShowRequest& request) {
  const MailReadViewData& data = request.data;
  // With cursor_ at 0 the page has been given nothing yet, so there is no reading to preserve and
  // the set starts anew.
  if (session_type_ == kSelectionSession || data.session_type != session_type_ || cursor_ == 0 ||
      request.account_id != account_ || request.mailbox_id != mailbox_ || data.key != key_ ||
      KeysOf(data.mails) != KeysOf(mails_)) {
    return false;
  }
  // The keys are the same, so cursor_ stays within range; only the records are exchanged for newer
  // ones.
  mails_ = Sorted(data.mails);
  changes_.show_all = false;
  return true;
}

// False: the request is for another set than the one that is shown.
bool MailReadViewModel::Merge(const MailReadViewShowRequest& request) {
  const MailReadViewData& data = request.data;
  if (data.session_type != session_type_ || mails_.empty()) return false;
  entity::MailMetas same;
  if (session_type_ == kRuleSession) {
    if (!data.key.empty() && data.key == key_) same = data.mails;
  } else if (request.account_id != 0 && request.account_id == account_ && !request.mailbox_id.empty() &&
             request.mailbox_id == mailbox_) {
    if (session_type_ == kPromotionSession) {
      same = data.mails;
    } else if (session_type_ == kConversationSession) {
      entity::MailMetas others;
      qx::MailUtil::SplitConversationMails(account_, mails_, data.mails, &same, &others);
      // Mails that the split puts elsewhere are still kept if they are on show already, so that a
      // merge does not take them from the reader.
      std::ranges::copy_if(others, std::back_inserter(same),
                           [this](const auto& mail) { return FindMail(mail->key()) != nullptr; });
    }
  }
  if (same.empty()) return false;
  MergeMails(same);
  return true;
}

void MailReadViewModel::SelectSeveral(const entity::MailMetas& mails, bool new_page) {
  const bool has_page = !new_page && page_mode_ == MailReadView::kMultiMailPage && !mails_.empty();
  // Must be taken before the page mode and mails_ are overwritten, as it tells what the page has
  // now.
  const entity::MailMetas before = has_page ? mails_ : entity::MailMetas();
  page_mode_ = MailReadView::kMultiMailPage;
  load_states_.clear();
  mails_ = mails;
  const std::set<entity::MailKey> old_keys = KeysOf(before), new_keys = KeysOf(mails);
  for (const entity::MailMetaPtr& mail : mails) {  // those above a new one are laid on it again
    // With A, B, C shown and A, X, C selected, X is new and C lies above it, so X and C are added
    // and B is removed. A stays untouched.
    const bool above_new = !changes_.pages_to_add.empty();
    if (above_new || !old_keys.contains(mail->key())) changes_.pages_to_add.push_back(mail->key());
  }
  for (const entity::MailMetaPtr& mail : before) {
    if (!new_keys.contains(mail->key())) changes_.pages_to_remove.push_back(mail->key());
  }
  changes_.reload_page = !has_page;
}

entity::MailMetas MailReadViewModel::GetNextBatchMails() {
  // A batch size of 0 or less counts as 1, so each call moves on until the end. With 45 mails and
  // batches of 20 the calls give 20, 20, 5 and then none.
  const int end = std::min<int>(cursor_ + std::max(batch_size_, 1), mails_.size());
  if (cursor_ >= end) return {};
  entity::MailMetas batch(mails_.begin() + cursor_, mails_.begin() + end);
  cursor_ = end;
  return batch;
}

void MailReadViewModel::MergeMails(const entity::MailMetas& mails) {
  if (mails.empty()) return;
  entity::MailMetas merged = Sorted(mails);
  if (cursor_ == 0) {
    mails_ = std::move(merged);
    return;
  }
  const entity::MailMetaPtr last = mails_[cursor_ - 1];
  // Measured against the old list, so it has to come before mails_ is replaced.
  changes_.all_handed = cursor_ >= static_cast<int>(mails_.size());
  const std::set<entity::MailKey> old_keys = KeysOf(mails_), new_keys = KeysOf(merged);
  // Only mails that the page has been given are reported as removed; it has never heard of the
  // others.
  for (int i = 0; i < cursor_; ++i) {
    if (!new_keys.contains(mails_[i]->key())) changes_.removed.push_back(mails_[i]);
  }
  // Finds where the handed part ends in the new list. With dates 9, 7, 5 and the first two handed,
  // a new mail of date 8 gives 9, 8, 7, 5: rest points to 7, the 8 is added, and cursor_ becomes
  // 2, then 3, because the last handed mail is still there.
  const auto rest = std::ranges::find_if_not(merged, [&](const auto& mail) { return StandsBefore(mail, last); });
  std::copy_if(merged.begin(), rest, std::back_inserter(changes_.added),
               [&](const auto& mail) { return !old_keys.contains(mail->key()); });
  cursor_ = rest - merged.begin();
  if (rest != merged.end() && (*rest)->key() == last->key()) ++cursor_;
  // None of the new list belongs to the part already handed over, so the page must begin again.
  changes_.show_all = cursor_ == 0;
  if (changes_.show_all) cursor_ = 0;
  mails_ = std::move(merged);
}

void MailReadViewModel::AppendMails(const entity::MailMetas& mails) {
  const entity::MailMetaPtr last = cursor_ > 0 ? mails_[cursor_ - 1] : nullptr;
  for (const entity::MailMetaPtr& mail : Sorted(mails)) {
    // Looks through mails_ as it grows, so a mail that is given twice is also added only once.
    if (FindMail(mail->key())) continue;
    mails_.push_back(mail);
    // Such a mail is sorted into the part already handed over. Without this step the border would
    // fall one short and the last handed mail would be given out again.
    if (last && StandsBefore(mail, last)) ++cursor_;  // the page gets it at once
  }
  mails_ = Sorted(std::move(mails_));
}

entity::MailMetas MailReadViewModel::RemoveMails(const std::map<int64_t, std::set<int64_t>>& ids) {
  const auto is_removed = [&](const entity::MailMetaPtr& mail) {
    const auto found = ids.find(mail->account_id);
    return found != ids.end() && found->second.contains(mail->LocalId);
  };
  entity::MailMetas removed;
  // Gives the removed mails from last to first.
  std::copy_if(mails_.rbegin(), mails_.rend(), std::back_inserter(removed), is_removed);
  // Counted before the erase, while cursor_ still matches the positions in the old list.
  cursor_ -= std::count_if(mails_.begin(), mails_.begin() + cursor_, is_removed);
  std::erase_if(mails_, is_removed);
  return removed;
}

void MailReadViewModel::Clear() {
  mails_.clear();
  load_states_.clear();
  cursor_ = 0;
  changes_ = {};
}

// For a page that has lost what it showed: the set stays, but all of it is to be handed out again.
void MailReadViewModel::StartAnew() {
  cursor_ = 0;
  changes_ = {};
  if (page_mode_ != MailReadView::kMultiMailPage) return;
  for (const entity::MailMetaPtr& mail : mails_) changes_.pages_to_add.push_back(mail->key());
}

entity::MailMetaPtr MailReadViewModel::FindMail(const entity::MailKey& mail) const {
  const auto found = std::ranges::find(mails_, mail, [](const auto& each) { return each->key(); });
  return found == mails_.end() ? nullptr : *found;
}

void MailReadViewModel::ReplaceMail(const entity::MailMetaPtr& mail) {
  const auto found = std::ranges::find(mails_, mail->key(), [](const auto& each) { return each->key(); });
  if (found != mails_.end()) *found = mail;
}

// Knows only mails for which a state was set; one that has none yet is not in the list.
std::vector<entity::MailKey> MailReadViewModel::GetUnloadedMails() const {
  std::vector<entity::MailKey> keys;
  for (const auto& [key, state] : load_states_) {
    if (state != kLoaded) keys.push_back(key);
  }
  return keys;
}

entity::MailMetas MailReadViewModel::GetHandedMails() const {
  // Of a selection only the last mail counts, as it lies on top of the others.
  if (page_mode_ == MailReadView::kMultiMailPage) return mails_.empty() ? mails_ : entity::MailMetas{mails_.back()};
  return {mails_.begin(), mails_.begin() + cursor_};
}

}  // namespace ui

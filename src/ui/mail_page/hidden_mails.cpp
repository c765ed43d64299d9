/*
 * Takes the mails of an operation out of the list and brings them back when it is undone. Hide has
 * two ways: single mails are noted in mails_, or by are_all_ alone when they are many, while a
 * whole list hands over its row objects to all_rows_. Finish lets go of what a return would need;
 * TakeBack restores the whole list in one step, or single mails in parts of kMany. by_ is the
 * operation that is pending, and leaving_, selection_ and all_rows_ belong to it.
 */
#include "ui/mail_page/hidden_mails.h"

#include <algorithm>

#include "platform/base/free_elsewhere.h"
#include "shared/thread_manager.h"
#include "ui/mail_commands/mail_operation.h"
#include "ui/mail_page/departures.h"

namespace ui {
namespace {

constexpr size_t kMany = 1000;  // mails at a time

}  // namespace

HiddenMails::HiddenMails(MailList* view, std::shared_ptr<MailModel> model, Departures* departures, List list)
    : view_(view), model_(std::move(model)), departures_(departures), list_(std::move(list)) {}

void HiddenMails::Hide(MailOperation* operation, bool may_return) {
  by_ = operation;
  leaving_.clear();
  // HideAllRows has emptied the list beforehand, so no rows of it are left to be removed.
  if (all_rows_) return;
  entity::MailMetas own;
  // With more mails in the operation than in the list, it is cheaper to go through the list. For
  // 50,000 mails and 3,000 listed ones, Holds is asked 3,000 times and the rest is never looked
  // at.
  const bool is_larger = operation->GetCount() > std::max(kMany, model_->GetMailCount());
  if (is_larger) {
    own = model_->GetAllMetas();
    std::erase_if(own, [&](const entity::MailMetaPtr& mail) { return !operation->Holds(mail->key()); });
  }
  const entity::MailMetas& mails = is_larger ? own : operation->mails();
  std::vector<cache::MailId> ids;
  ids.reserve(mails.size());
  for (const entity::MailMetaPtr& mail : mails) ids.push_back(mail->key());
  if (!may_return) return view_->RemoveFromList(ids);
  const auto is_selected = [this](const entity::MailMetaPtr& mail) {
    const MailInfoPtr row = model_->FindRow(mail->key());
    return row && view_->IsSelected(*row);
  };
  // If 1,500 mails are all selected, the flag stands for them and mails_ is spared 1,500 entries.
  // When the list has just these 1,500 and nothing unlisted, all rows go at once instead.
  are_all_ = !is_larger && mails.size() > kMany && std::ranges::all_of(mails, is_selected);
  selection_ = std::ranges::any_of(mails, is_selected) ? view_->GetSelectedRows() : MailInfos();
  if (are_all_ && mails.size() == model_->GetMailCount() && model_->unlisted().empty()) {
    HideAllRows(nullptr);
    return;
  }
  if (!are_all_) {
    // Only what was in the list is noted, since TakeBackPart lists again whatever it finds in
    // here, even against the filter.
    std::ranges::copy_if(ids, std::inserter(mails_, mails_.end()),
                         [this](const cache::MailId& mail) { return model_->Contains(mail); });
  }
  view_->RemoveFromList(ids);
}

std::shared_ptr<MailModel::Rows> HiddenMails::HideAllRows(std::shared_ptr<const WholeList> selected) {
  selection_.clear();
  are_all_ = false;
  list_.stop_loading();
  MailList::Selection selection = view_->TakeSelection();
  const std::shared_ptr<MailModel::Rows> rows = model_->TakeRows();
  all_rows_ = AllRows{.rows = rows,
                      .unlisted = model_->SetUnlisted({}),
                      .selection = std::move(selection),
                      .selected = std::move(selected),
                      .departures = departures_->Watch()};
  view_->OnAllRemoved();
  return rows;
}

std::set<cache::MailId> HiddenMails::SortOut(const entity::MailMetas& moved) {
  std::set<cache::MailId> gone;
  for (const entity::MailMetaPtr& mail : moved) {
    (by_ && by_->Holds(mail->key()) ? leaving_ : gone).insert(mail->key());
  }
  return gone;
}

void HiddenMails::NoteChanges(const std::set<cache::MailId>& mails) {
  if (!all_rows_) return;
  std::ranges::copy_if(mails, std::back_inserter(all_rows_->changed),
                       [this](const cache::MailId& mail) { return all_rows_->rows->Contains(mail); });
}

std::set<cache::MailId> HiddenMails::Finish() {
  // mails_ is not cleared: its mails would be listed otherwise, and they leave it by Remove,
  // TakeBack or Clear.
  by_ = nullptr;
  selection_.clear();
  are_all_ = false;
  ForgetAllRows();
  return std::exchange(leaving_, {});
}

void HiddenMails::Clear() {
  taking_back_.Cancel();
  mails_.clear();
  selection_.clear();
  are_all_ = false;
  ForgetAllRows();
}

void HiddenMails::ForgetAllRows() {
  if (all_rows_) platform::FreeElsewhere(std::move(all_rows_->selection.rows));
  all_rows_.reset();
}

void HiddenMails::TakeBack(MailOperation* operation) {
  const bool was_pending = IsBy(operation);
  if (was_pending) {
    by_ = nullptr;
    leaving_.clear();
    if (all_rows_) return PutAllRowsBack();
    if (operation->GetCount() > kMany && mails_.empty() && !are_all_) return;  // none of them were here
  }
  const entity::MailMetas& mails = operation->mails();
  if (mails.size() > kMany) model_->Reserve(mails.size());
  // are_all_ and selection_ describe the pending operation, so one that has failed later must not
  // use them up.
  TakeBackPart(std::make_shared<Return>(Return{.mails = mails,
                                               .are_all = was_pending && std::exchange(are_all_, false),
                                               .selected = was_pending ? std::exchange(selection_, {}) : MailInfos(),
                                               .since = view_->GetSelectedRows()}));
}

// What has come or changed since is listed as it is now.
void HiddenMails::PutAllRowsBack() {
  AllRows back = *std::exchange(all_rows_, std::nullopt);
  // Has to be read before the old rows return: these are the mails that were listed while those
  // were hidden.
  entity::MailMetas others = model_->GetAllMetas();
  std::ranges::copy(model_->GetMetas(back.changed), std::back_inserter(others));
  model_->PutBack(back.rows.get());
  model_->SetUnlisted(std::move(back.unlisted));
  view_->PutBack(std::move(back.selection));
  // Their old rows are out of date; restore lists them from `others` instead.
  if (!back.changed.empty()) model_->RemoveMails(back.changed);
  view_->Refresh();
  list_.restore({}, others, false);
  list_.go_on(back.selected);
}

// Many come back in parts, each in a task of its own, so that the window stays fluid.
void HiddenMails::TakeBackPart(const std::shared_ptr<Return>& back) {
  // 2,500 mails come back as 0 to 999, 1,000 to 1,999 and 2,000 to 2,499.
  const size_t end = std::min(back->done + kMany, back->mails.size());
  const entity::MailMetas part(back->mails.begin() + back->done, back->mails.begin() + end);
  back->done = end;
  entity::MailMetas listed;
  std::ranges::copy_if(part, std::back_inserter(listed),
                       [&](const entity::MailMetaPtr& mail) { return back->are_all || mails_.contains(mail->key()); });
  list_.restore(part, listed, back->are_all);
  // Not earlier, because `listed` is chosen by what mails_ contains.
  for (const entity::MailMetaPtr& mail : part) mails_.erase(mail->key());
  if (end < back->mails.size()) {
    shared::PostTaskToMain(taking_back_.ToWeakCallback([=, this] { TakeBackPart(back); }));
    return;
  }
  ShowReturned(back->mails);
  const auto is_listed = [this](const MailInfoPtr& row) { return model_->Contains(row->id); };
  if (std::ranges::none_of(back->selected, is_listed)) return;  // they went for good meanwhile
  // Who has chosen another mail while they came back stays with it.
  const MailInfos& now = view_->GetSelectedRows();
  // Only a return in several parts leaves time for that; up to 1,000 mails are done within one
  // call.
  if (end > kMany && !std::ranges::equal(now, back->since, {}, &MailInfo::id, &MailInfo::id)) return;
  list_.select(back->selected);
  view_->UpdateItemStates();
}

// The user sees what he has taken back.
void HiddenMails::ShowReturned(const entity::MailMetas& mails) {
  constexpr size_t kLookedAt = 100;
  int first = -1;
  for (size_t i = 0; i < std::min(mails.size(), kLookedAt); ++i) {
    const int place = model_->GetPlaceOf(model_->IndexOf(mails[i]->key()));
    if (view_->IsItemFullyVisible(place)) return;
    // The topmost one wins: if none of them shows, places 40, 12 and -1 lead to 12, as a negative
    // one is skipped.
    if (place >= 0 && (first < 0 || place < first)) first = place;
  }
  if (first >= 0) view_->EnsureVisible(first, false);
}

}  // namespace ui

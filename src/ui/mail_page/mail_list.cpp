/*
 * Makes the list control, fills its items from the mail model, and brings those in view up to date
 * when mails, contacts, photos or the time change. CreateElement makes an item, FillElement gives
 * it the row of a place, and later events find it among the visible items. A change inside a row
 * fills that row again, while mails that went elsewhere are handed to the removal code of the
 * selection. Portraits lie in a map by owner, read by each fill and written when the photo cache
 * answers. The controller must be set before Init, since its scroll callback uses it unchecked.
 */
#include "ui/mail_page/mail_list.h"

#include <algorithm>

#include "engine/usage/statistics.h"
#include "model/cache/cache_manager.h"
#include "model/cache/photo_cache.h"
#include "model/lookup/mailbox_util.h"
#include "platform/base/time.h"
#include "ui/base/sys_setting.h"
#include "ui/framework/window.h"
#include "ui/mail_page/mail_controller.h"
#include "ui/mail_page/mail_folder_tree_view.h"
#include "ui/utils/photo_helper.h"

namespace ui {

MailList::MailList() : show_photo_(GetSysSettingConfig().ShowMailPhoto) {}

// Init gave the window a plain pointer to the DragMailHandler base. It must be taken back with the
// same cast, or the window would go on sending messages to a list that is gone.
MailList::~MailList() {
  if (GetWindow()) GetWindow()->RemoveMessageFilter(static_cast<DragMailHandler*>(this));
}

void MailList::SetController(std::shared_ptr<MailController> controller) {
  controller_ = std::move(controller);
}

void MailList::SetFolderTree(MailFolderTreeView* tree) {
  tree_ = tree;
}

void MailList::SetOnSelectionChanged(std::function<void()> callback) {
  on_changed_ = std::move(callback);
}

void MailList::SetOnSelectionReplaced(std::function<void()> callback) {
  on_replaced_ = std::move(callback);
}

void MailList::SetOnItemClicked(std::function<void()> callback) {
  on_clicked_ = std::move(callback);
}

void MailList::Init() {
  constexpr int kRowHeight = 80;
  SetElementHeight(kRowHeight);
  SetDefaultDisplayScrollbar(false);
  EnableScrollBar(true, false);
  SetVerScrollUnitPixels(kRowHeight);
  GetWindow()->AddMessageFilter(static_cast<DragMailHandler*>(this));
  // SetSelected gets the focus state along with the selection, so the items in view have to be
  // told anew on both events.
  for (const EventType type : {kEventSetFocus, kEventKillFocus}) {
    AttachEvent(type, [this](const EventArgs&) {
      UpdateItemStates();
      return true;
    });
  }
  AttachEvent(kEventScrollChange, [this](const EventArgs&) {
    // Short of the end of the range the user has scrolled away from the end, and the End key holds
    // him there no longer.
    if (GetScrollPos().height < GetScrollRange().height) sent_to_end_ = false;
    controller_->ListInView();
    LoadPortraitsSoon();
    return true;
  });
}

// Rows.

Control* MailList::CreateElement() {
  auto* const item = new MailItem;
  item->AttachClick([this, item](const EventArgs&) {
    OnItemClicked(item);
    return true;
  });
  item->AttachEvent(kEventDoubleClick, [this, item](const EventArgs&) {
    if (!item->GetRow()) return true;
    qx::Statistics::IncreaseCount(item->GetRow()->IsCollection() ? "op_session_double_click" : "op_maillist_dbclick");
    SelectOnly(item->GetRow());
    OpenSelection();
    return true;
  });
  item->AttachEvent(kEventMenu, [this, item](const EventArgs&) {
    if (item->GetRow()) OnMenu(item->GetRow());
    return true;
  });
  // A star is set on the newest mail of the row but taken from every member: for a conversation of
  // three mails, on changes one mail and off changes three. The ids have to come newest first for
  // resize(1) to keep the right one.
  item->SetOnStarChanged([this](MailItem* starred, bool on) {
    qx::Statistics::IncreaseCount(on ? "op_maillist_star_select" : "op_maillist_star_deselect");
    std::vector<cache::MailId> mails = starred->GetRow()->GetMailIds();
    if (on) mails.resize(1);
    controller_->SetStarred(mails, on);
  });
  return item;
}

// Counts places, which may be more than the rows the model holds. Without a controller the list is
// empty, so it can be asked before SetController.
int MailList::GetDataCount() const {
  return controller_ ? controller_->GetModel()->GetPlaceCount() : 0;
}

void MailList::FillElement(Control* element, int place) {
  auto* const item = static_cast<MailItem*>(element);
  const MailModel& model = *controller_->GetModel();
  const MailInfoPtr row = model.GetRowAt(place);
  // A place whose row is not listed yet is drawn blank and asks the controller for the rows in
  // view. It looks selected when there is a whole selection, because no row is there yet that
  // could carry the mark.
  if (!row) {
    item->ShowNothing();
    item->SetSelected(controller_->GetWholeSelection() != nullptr, IsFocused());
    return controller_->ListInView();
  }
  item->SetShowPhoto(show_photo_);
  if (const cache::SearchResultPtr result = model.GetSearchEntry(row->id)) {
    item->ShowSearchResult(row, *result);
  } else {
    const entity::MailMetas members = model.GetMetas(row->GetMailIds());
    if (members.empty()) return;  // they have just gone, and the row goes next
    item->ShowRow(row, members, model.key().mailbox.Id, model.GetListEntry(row->id).send_state);
  }
  item->SetSelected(IsSelected(*row), IsFocused());
  // An owner missing from the map has not been asked about, so a request is due. One with an empty
  // file is known to have no photo for now, and the letter that the fill has set stays.
  const auto portrait = portraits_.find(item->GetPortraitOwner());
  if (portrait == portraits_.end()) return LoadPortraitsSoon();
  if (!portrait->second.file.empty()) item->ShowPortrait(portrait->second.file);
}

std::vector<MailItem*> MailList::GetItems() const {
  std::vector<MailItem*> items;
  for (Control* element : GetVisibleElements()) items.push_back(static_cast<MailItem*>(element));
  return items;
}

std::vector<cache::MailId> MailList::GetVisibleMailIds() const {
  std::vector<cache::MailId> ids;
  for (const MailItem* item : GetItems()) {
    if (!item->GetRow()) continue;
    const std::vector<cache::MailId> members = item->GetRow()->GetMailIds();
    ids.insert(ids.end(), members.begin(), members.end());
  }
  return ids;
}

void MailList::RefreshView() {
  for (const int place : GetVisibleItems()) RefreshItem(place);
}

// An index counts the rows the model holds, a place is a position in the control. RefreshItem
// takes a place, so the index has to be converted first.
void MailList::RefreshRowOf(const MailInfo& row) {
  const MailModel& model = *controller_->GetModel();
  RefreshItem(model.GetPlaceOf(model.IndexOf(row.id)));
}

void MailList::RefreshMails(const entity::MailMetas& mails) {
  for (const MailItem* item : GetItems()) {
    // A copy of the pointer, not a reference: refreshing fills the item anew and may replace the
    // row it holds, while RefreshRowOf still reads this one.
    const MailInfoPtr row = item->GetRow();
    const bool changed =
        row && std::ranges::any_of(mails, [&](const auto& mail) { return row->Contains(mail->key()); });
    if (changed) RefreshRowOf(*row);
  }
}

// Notes each listed row in view with its distance from the top place. With places 12, 13 and 14 in
// view and 13 not listed, the rows get 0 and 2. Has to be called before the model changes, as it
// reads the rows by place.
MailList::Anchor MailList::GetScrollAnchor() const {
  int top = 0;
  Anchor anchor;
  GetTopItemIndex(&top, &anchor.hidden);
  const std::vector<int> places = GetVisibleItems();
  for (const int place : places) {
    MailInfoPtr row = controller_->GetModel()->GetRowAt(place);
    if (row) anchor.rows.push_back({std::move(row), place - places.front()});
  }
  return anchor;
}

void MailList::RestoreScrollAnchor(const Anchor& anchor) {
  const MailModel& model = *controller_->GetModel();
  // A conversation that got a new mail is at the top of the list now: that one is not followed.
  const auto same = std::ranges::find_if(anchor.rows, [&](const Anchor::Row& old) {
    // FindRow can give a conversation that merely contains the mail, hence the comparison of ids.
    // The time tells whether a newer mail has moved the row.
    const MailInfoPtr now = model.FindRow(old.row->id);
    return now && now->id == old.row->id && now->time == old.row->time;
  });
  if (same == anchor.rows.end()) return;
  // The kept row goes back to its old distance from the top. If it had 2 and is at place 9 now,
  // place 7 becomes the top one, with the same pixels of it hidden. If it is at place 1, the
  // result of -1 is raised to 0.
  const int top = model.GetPlaceOf(model.IndexOf(same->row->id)) - same->below;
  SetScrollPosY(static_cast<int>(GetItemsHeight(std::max(top, 0))) + anchor.hidden);
}

// What changes in rows that are in view.

void MailList::BindNotifications() {
  mail_events_.OnMailMetaChanged = [this](const entity::MailMetaPtr& mail) { RefreshMails({mail}); };
  mail_events_.OnMailMetasChanged = [this](const entity::MailMetas& mails) { RefreshMails(mails); };
  mail_events_.OnMailsDeleted = [this](const std::vector<cache::MailId>& mails) { OnTakenByOthers(mails); };
  // The mails already carry their new mailbox here. The starred list draws from many mailboxes, so
  // a mail leaves it only when it has gone to an excluded one; any other list loses each mail
  // whose mailbox is not the shown one. Ids that have no row here do no harm, since RemoveFromList
  // stops when the model removed nothing.
  mail_events_.OnMailsMoved = [this](const entity::MailMetas& mails) {
    const MailListKey& key = controller_->GetListKey();
    const std::set<std::string> hidden_from_stars = qx::MailboxUtil::GetStarExcludedMailboxIds(key.mailbox.account_id);
    std::vector<cache::MailId> gone;
    for (const entity::MailMetaPtr& mail : mails) {
      const bool gone_from_here = key.mailbox.Type == entity::kStarred ? hidden_from_stars.contains(mail->Mailbox)
                                                                       : mail->Mailbox != key.mailbox.Id;
      if (gone_from_here) gone.push_back(mail->key());
    }
    OnTakenByOthers(gone);
  };
  send_events_.OnSendStatusChanged = [this](int64_t account, int64_t mail, int) {
    const MailInfoPtr row = controller_->GetModel()->FindRow({account, mail});
    if (!row) return;
    RefreshRowOf(*row);
    // Tells only the first callback: the same mail stays selected, and what is being read must not
    // start anew.
    if (IsSelected(*row)) FireSelection(kSelectionChanged);
  };
  contact_events_.OnContactViewsChangeEnd = [this] { RefreshView(); };
  contact_events_.OnContactViewsAdded = [this](const std::vector<entity::ContactView>&) { RefreshView(); };
  contact_events_.OnContactViewsRemoved = contact_events_.OnContactViewsAdded;
  switch_events_.OnShowMailPhotoChanged = [this](bool on) {
    show_photo_ = on;
    std::erase_if(portraits_,
                  [](const auto& portrait) { return portrait.second.file.empty(); });  // nobody was asked then
    RefreshView();
    LoadPortraits();
  };
  time_events_.OnTimeChanged = time_events_.OnDateChanged = [this] {
    for (MailItem* item : GetItems()) item->RefreshTime();
  };
  HearPhotos(&photo_events_, [this](const std::string& address, const std::string& path) {
    DidLoadPortrait({address, ""}, path);
  });
  // An unknown result leaves the entry as it is. Its time of asking stands, so the next request
  // waits for the usual pause.
  photo_events_.OnMerchPhotoQueried = [this](bool unknown, const std::string& merchant, const std::string& path) {
    if (!unknown) DidLoadPortrait({"", merchant}, path);
  };
  photo_events_.OnMerchPhotoReady = [this](const std::string& merchant, const std::string& path) {
    DidLoadPortrait({"", merchant}, path);
  };
  photo_events_.OnPhotoChanged = [this](const std::string& address) {
    // Without the entry the time of asking is 0 again, so a row in view is asked about at once and
    // not after the pause. The old picture stays until the answer comes.
    portraits_.erase({address, ""});
    LoadPortraits();
  };
}

void MailList::LoadPortraitsSoon() {
  constexpr int64_t kRestMs = 365;
  portrait_timer_.Start(kRestMs, [this] { LoadPortraits(); });
}

// Only for rows on which the user stays. Whoever had no photo, or another one, may have one after a while.
void MailList::LoadPortraits() {
  constexpr int64_t kPauseSeconds = 900;
  cache::PhotoCache* const photos = cache::GetPhotoCache();
  if (!show_photo_ || resizing_ || !photos) return;
  const int64_t now = platform::NowSeconds();
  for (const MailItem* item : GetItems()) {
    const MailItem::PortraitOwner owner = item->GetPortraitOwner();
    // A new owner gets an entry with time 0 and so passes. Asked at second 1000, he is left out up
    // to 1899 and asked again from 1900 on. A second row of the same owner finds the time just
    // set, so one request serves both. An owner with neither address nor merchant has only a
    // letter.
    if (owner == MailItem::PortraitOwner() || now - portraits_[owner].asked_at < kPauseSeconds) continue;
    portraits_[owner].asked_at = now;
    owner.merchant.empty() ? photos->RequestContactPhoto(owner.address) : photos->RequestHeadPortrait(owner.merchant);
  }
}

void MailList::DidLoadPortrait(const MailItem::PortraitOwner& owner, const std::string& file) {
  // Stored first, so that rows filled later find it. The items are compared by owner because they
  // may have been given other rows since the request; one answer can serve several of them.
  portraits_[owner].file = file;
  for (MailItem* item : GetItems()) {
    if (item->GetPortraitOwner() == owner) item->ShowPortrait(file);
  }
}

}  // namespace ui

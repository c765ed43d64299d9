/*
 * Turns what happens elsewhere in the client into changes of the model and script calls to the
 * read page. BindNotifications ties each event to a handler. Most handlers first ask model_
 * whether the event concerns mails that are shown, and where the set or its mails change, the
 * model is updated before the page hears of it. Changes of heads and photos gather in
 * changed_heads_ and changed_photos_ until their timers send each list in one call, while meetings
 * wait on calendar_timer_ and are looked up when it fires.
 */
#include <algorithm>

#include "engine/people/promotion_filter.h"
#include "entity/contact.h"
#include "model/cache/cache_manager.h"
#include "model/cache/photo_cache.h"
#include "model/lookup/mail_util.h"
#include "model/notify/read_view_event.h"
#include "platform/base/ascii.h"
#include "platform/files/files.h"
#include "shared/scheme_url.h"
#include "ui/base/sys_setting.h"
#include "ui/mail_read_window/mail_read_view_controller.h"
#include "ui/utils/photo_helper.h"
#include "ui/webview/page_script.h"

namespace ui {
namespace {

using shared::Json;

// Delays in milliseconds before something is passed on. The two meeting delays serve the same
// calendar_timer_: the short one after a meeting event, the long one after new mails with a
// calendar.
constexpr int64_t kCollectHeadsMs = 200, kCollectPhotosMs = 1, kMeetingMs = 200, kNewMeetingMs = 1000;

// The part by which the page knows the mail. Callers add their own fields to the same object.
Json MakeIds(const entity::MailKey& mail) {
  Json json = Json::MakeObject();
  json.Set("accountId", mail.account_id);
  json.Set("mailId", mail.mail_id);
  return json;
}

// True for an empty list as well, so both callers return on an empty list before they ask.
bool AreUnread(const entity::MailMetas& mails) {
  return std::ranges::all_of(mails, [](const entity::MailMetaPtr& mail) { return mail->Unread; });
}

}  // namespace

// The handlers hold a bare this, and the delegates that keep them are members of the controller.
void MailReadViewController::BindNotifications() {
  mail_events_.OnMailMetaChanged = [this](const entity::MailMetaPtr& mail) { OnMailChanged(mail); };
  mail_events_.OnMailMetasChanged = [this](const entity::MailMetas& mails) {
    for (const entity::MailMetaPtr& mail : mails) OnMailChanged(mail);
  };
  // RemoveShownMails wants the ids by account: the keys (1, 10), (1, 11) and (2, 5) become {1:
  // {10, 11}, 2: {5}}. The false says that the user did not do it here.
  mail_events_.OnMailsDeleted = [this](const std::vector<entity::MailKey>& mails) {
    std::map<int64_t, std::set<int64_t>> ids;
    for (const entity::MailKey& mail : mails) ids[mail.account_id].insert(mail.mail_id);
    RemoveShownMails(ids, false);
  };
  mail_events_.OnNewMails = [this](const entity::Mailbox& mailbox, const entity::MailMetas& mails) {
    OnNewMails(mailbox, mails);
  };
  mail_events_.OnCloseSysFakeChanged = [this](const entity::MailKey& mail, bool closed) {
    Json info = MakeIds(mail), more = Json::MakeObject();
    more.Set("closeSysFake", closed);
    info.Set("extraInfos", std::move(more));
    Call(PageCall("resetExtraInfos", {shared::JsonWrite(info)}), mail);
  };
  view_events_.OnReadViewEvent = [this](int64_t account, int64_t mail, int kind, const std::string& json) {
    OnReadViewEvent({account, mail}, kind, json);
  };
  attachment_events_.OnAttachmentStates = [this](int64_t account, int64_t mail,
                                                 const std::vector<std::pair<int64_t, int>>& states) {
    OnAttachmentStates({account, mail}, states);
  };
  contact_events_.OnContactViewChanged = [this](const entity::ContactView& view) { RefreshContactMails(view.email); };
  contact_events_.OnContactViewsAdded = [this](const std::vector<entity::ContactView>& views) {
    for (const entity::ContactView& view : views) RefreshContactMails(view.email);
  };
  // Copies the handler that was assigned just above, so it has to stay behind that assignment.
  contact_events_.OnContactViewsRemoved = contact_events_.OnContactViewsAdded;
  // Only the return of the network matters; going offline leaves the page as it is.
  network_events_.network_status_changed = [this](bool offline) {
    if (!offline) ReloadUnloadedMails();
  };
  HearPhotos(&photo_events_,
             [this](const std::string& address, const std::string& path) { OnPhoto(address, "", path); });
  // An unknown merchant changes nothing, so a photo that the page already has stays.
  photo_events_.OnMerchPhotoQueried = [this](bool unknown, const std::string& merchant, const std::string& path) {
    if (!unknown) OnPhoto("", merchant, path);
  };
  photo_events_.OnMerchPhotoReady = [this](const std::string& merchant, const std::string& path) {
    OnPhoto("", merchant, path);
  };
}

// The model takes the new head at once, the page up to 200 ms later. A mail that changes twice in
// that time is in the list twice, the newer state last. Without a summary the field is left out
// instead of being sent empty.
void MailReadViewController::OnMailChanged(const entity::MailMetaPtr& mail) {
  if (!model_->FindMail(mail->key())) return;
  model_->ReplaceMail(mail);
  Json status = MakeIds(mail->key());
  if (mail->Summary) status.Set("summary", *mail->Summary);
  status.Set("starred", mail->Starred);
  status.Set("unread", mail->Unread);
  status.Set("atMe", mail->IsAtMe());
  status.Set("replied", mail->Replied);
  status.Set("forwarded", mail->Forwarded);
  changed_heads_.Add(std::move(status));
  // A running timer is not started again, so a steady stream of changes cannot put off the call:
  // changes at 0 and 150 ms both go out at about 200 ms. The exchange leaves an empty list for the
  // next round.
  if (status_timer_.IsRunning()) return;
  status_timer_.Start(kCollectHeadsMs, [this] {
    CallSet(PageCall("updateMailStatus", {shared::JsonWrite(std::exchange(changed_heads_, {}))}));
  });
}

// The model returns only those that it really had, and if there are none, nothing else happens.
// is_chosen_ is set before emptied_ and Refresh run, because both can lead to the page opening
// another mail, which counts as read only if the user chose it.
void MailReadViewController::RemoveShownMails(const std::map<int64_t, std::set<int64_t>>& ids, bool by_user) {
  const entity::MailMetas removed = model_->RemoveMails(ids);
  if (removed.empty()) return;
  is_chosen_ = by_user;
  if (model_->empty() && emptied_) emptied_();
  if (model_->empty() || model_->session_type() == kSelectionSession) return;  // the list chooses others
  RemoveMails(removed);
  if (model_->session_type() == kConversationSession) ResetBigTitle();
  if (model_->mails().size() == 1) Refresh();  // a single mail is shown in another way
}

// Meetings are looked after before any filter, so a mail for another account or folder also has
// them reset. After that, only promotion and conversation sessions take new mails in.
void MailReadViewController::OnNewMails(const entity::Mailbox& mailbox, const entity::MailMetas& mails) {
  const bool is_own_folder = mailbox.Type == entity::kInbox || mailbox.Type == entity::kUserFolder;
  const int type = model_->session_type();
  // It may cancel the meeting that the user is about to accept.
  if (std::ranges::any_of(mails, [](const auto& mail) { return mail->has_calendar; })) {
    calendar_timer_.Start(kNewMeetingMs, [this] { ResetCalendarSrcOfMeetings(); });
  }
  // A folder other than the inbox or a user folder adds nothing while it is itself the one shown,
  // but its mails may still join a conversation that is shown from elsewhere.
  if (type == kSelectionSession || mails.empty() || model_->empty() || mailbox.account_id != model_->account() ||
      (!is_own_folder && mailbox.Id == model_->mailbox())) {
    return;
  }
  if (type == kPromotionSession) {
    entity::MailMetas added;
    std::ranges::copy_if(mails, std::back_inserter(added), [](const auto& mail) { return mail->IsPromotion; });
    if (mailbox.Id != model_->mailbox()) return;
    model_->AppendMails(added);
    SendMails(AreUnread(mails) ? "appendNewMail" : "addMails", added);
  } else if (type == kConversationSession && !fixed_set_ && GetSysSettingConfig().ApplySession) {
    AddToConversation(mails);
  } else {
    return;
  }
  // The set may have grown, and with it the mails that could be opened next. This also runs when
  // AddToConversation found nothing to add.
  StartPreload();
}

// Keeps of the new mails those that belong to the conversation and, if a mailbox is set, pass its
// filter. With an empty mailbox() all that join are kept.
void MailReadViewController::AddToConversation(const entity::MailMetas& mails) {
  entity::MailMetas joining, others;
  qx::MailUtil::SplitConversationMails(model_->account(), model_->mails(), mails, &joining, &others);
  qx::PromotionFilter::GetInstance()->CheckMails(&joining);
  if (!model_->mailbox().empty()) {
    joining = qx::MailUtil::FilterConversationMails(model_->account(), model_->mailbox(), joining);
  }
  if (joining.empty()) return;
  // One read mail among those that join is enough for "addMails"; "appendNewMail" needs all of
  // them unread.
  const bool unread = AreUnread(joining);
  entity::MailMetas added;
  for (const entity::MailMetaPtr& mail : joining) {
    // A mail that is already shown gets its head updated instead, so that it does not appear
    // twice.
    model_->FindMail(mail->key()) ? OnMailChanged(mail) : added.push_back(mail);
  }
  model_->AppendMails(added);
  SendMails(unread ? "appendNewMail" : "addMails", added);
}

// Anything but a JSON object is dropped, whatever the kind. A receipt event without a status is
// dropped too, and a recall event goes to the page with its text unchanged.
void MailReadViewController::OnReadViewEvent(const entity::MailKey& mail, int kind, const std::string& json) {
  Json payload = shared::JsonRead(json);
  if (!payload.IsObject()) return;
  if (kind == notify::kMeetingEvent) {
    calendar_timer_.Start(kMeetingMs, [this] { ResetCalendarSrcOfMeetings(); });
  } else if (kind == notify::kReadReceiptEvent) {
    int status = 0;
    if (!payload.Get("ReadReceiptStatus", &status)) return;
    Json receipt = MakeIds(mail);
    receipt.Set("status", status);
    Call(WebUICall("notifyReadReceiptStatusChanged", shared::JsonWrite(receipt)), mail);
  } else if (kind == notify::kRecallEvent) {
    Call(WebUICall("updateMailRecallStatus", json), mail);
  }
}

// Goes through the mails that are in the model when the timer fires, not those that were there
// when it was started.
void MailReadViewController::ResetCalendarSrcOfMeetings() {
  for (const entity::MailMetaPtr& mail : model_->mails()) {
    if (mail->has_calendar) ResetCalendarSrc(mail->key());
  }
}

// The states are not kept in the model; they go to the page in a single call for the mail.
void MailReadViewController::OnAttachmentStates(const entity::MailKey& mail,
                                                const std::vector<std::pair<int64_t, int>>& states) {
  if (!model_->FindMail(mail)) return;
  Json list = Json::MakeArray();
  for (const auto& [id, status] : states) {
    Json state = Json::MakeObject();
    state.Set("attachmentId", id);
    state.Set("status", status);
    list.Add(std::move(state));
  }
  Json changed = MakeIds(mail);
  changed.Set("statusList", std::move(list));
  Call(WebUICall("notifyAttachStatusChanged", shared::JsonWrite(changed)), mail);
}

// Photos. A mail without one has the letter that the page draws.

void MailReadViewController::OnPhoto(const std::string& address, const std::string& merchant, const std::string& path) {
  // An empty path or a file that is gone gives an empty url and remotePhoto false, which takes a
  // former photo away again.
  const std::string url = !path.empty() && platform::PathExists(path) ? qx::MakeImageCacheUrl(path) : "";
  for (const entity::MailMetaPtr& mail : model_->GetHandedMails()) {
    const std::string own_merchant = mail->GetMerchId();
    // A mail with a merchant goes by the merchant alone, so a photo for its sender's address does
    // not touch it. The others go by address, ignoring case; the test for an empty address keeps
    // merchant photos off mails whose sender has none.
    const bool is_meant = own_merchant.empty()
                              ? !address.empty() && platform::EqualsIgnoringCase(mail->Froms.mail, address)
                              : own_merchant == merchant;
    if (!is_meant) continue;
    Json photo = MakeIds(mail->key());
    photo.Set("url", url);
    photo.Set("remotePhoto", !url.empty());
    changed_photos_.Add(std::move(photo));
  }
  // Null means that no mail was meant and nothing is waiting. The short delay lets photos that are
  // reported in one go share a call.
  if (changed_photos_.IsNull() || photo_timer_.IsRunning()) return;
  photo_timer_.Start(kCollectPhotosMs, [this] {
    CallSet(WebUICall("resetAvatarUrl", shared::JsonWrite(std::exchange(changed_photos_, {}))));
  });
}

// The contact may be sender or recipient, so each address field is compared, and the loop goes on
// after a hit because several mails can name it. The photo is requested once, after the loop, and
// only if some mail does.
void MailReadViewController::RefreshContactMails(const std::string& address) {
  const auto is_it = [&](const entity::MailAddress& other) {
    return platform::EqualsIgnoringCase(other.mail, address);
  };
  bool is_shown = false;
  for (const entity::MailMetaPtr& mail : model_->mails()) {
    if (is_it(mail->Froms) || is_it(mail->Sender) || std::ranges::any_of(mail->Tos, is_it) ||
        std::ranges::any_of(mail->Ccs, is_it) || std::ranges::any_of(mail->Bccs, is_it)) {
      ResetMailHead(*mail);
      is_shown = true;
    }
  }
  if (!is_shown) return;  // thousands may come at once
  cache::GetPhotoCache()->RequestContactPhoto(address);
  if (model_->session_type() == kRuleSession) ResetBigTitle();
}

// An empty title leaves the present one, and outside a conversation the title is ignored. If the
// mail is not in the model, neither head nor title changes.
void MailReadViewController::UpdateMailHead(const entity::MailKey& key, const std::string& title) {
  const entity::MailMetaPtr mail = model_->FindMail(key);
  if (!mail) return;
  ResetMailHead(*mail);
  if (model_->session_type() == kConversationSession && !title.empty()) {
    ExecuteScript(PageCall("resetTitle", {JsonText(title)}), kDefaultWebReadyKey);
  }
}

}  // namespace ui

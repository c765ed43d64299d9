/*
 * Manages the small notices around the mail list: loading, empty, progress, failure and new mail.
 * They live in two boxes, new_tips_ for the notice shown in place of an empty list and tips_ for
 * the rest, and the helpers below find, create or remove each by its name. UpdateListTips chooses
 * between list and notice from the model's count. Failure notices share the timer load_tips_hide_,
 * which takes them away again.
 */
#include "engine/conversations/list_session_service.h"
#include "model/lookup/mail_util.h"
#include "shared/net_util.h"
#include "shared/thread_manager.h"
#include "ui/mail_page/list_tips.h"
#include "ui/mail_page/mail_controller.h"
#include "ui/mail_page/mail_list.h"
#include "ui/network/proxy_check.h"

namespace ui {
namespace {

// Each kind of tip is there once, and is found by its name.
template <class Tip>
Tip* Find(Box* box, const char* name) {
  // The cast is unchecked, so a name must be used with one tip class only. A null box gives null.
  return box ? static_cast<Tip*>(box->FindSubControl(name)) : nullptr;
}

// An existing tip is returned with the state it had, so callers set all they depend on. Unlike
// Find, this needs a box that is not null.
template <class Tip>
Tip* FindOrAdd(Box* box, const char* name) {
  if (Tip* const known = Find<Tip>(box, name)) return known;
  auto* const tip = new Tip;
  tip->SetName(name);
  box->Add(tip);
  return tip;
}

void Remove(Box* box, const char* name) {
  if (Control* const tip = Find<Control>(box, name)) tip->GetParent()->Remove(tip);
}

constexpr char kNew[] = "loading_new", kTop[] = "loading_top", kMore[] = "loading_more", kPop[] = "pop_loading",
               kNewMails[] = "new_mails", kFailed[] = "load_tips";

}  // namespace

void MailController::ShowLoadingNewTips() {
  FindOrAdd<MailLoadingNewTips>(new_tips_, kNew)->SetState(MailLoadingNewTips::kLoading);
  new_tips_->SetVisible(true);
}

void MailController::ShowLoadingTopTips() {
  FindOrAdd<MailLoadingTopTips>(tips_, kTop);
}

void MailController::ShowLoadingMoreTips() {
  // Removed first because FindOrAdd would keep an existing tip as it is; this way the tip is made
  // anew.
  Remove(tips_, kMore);
  FindOrAdd<MailLoadingMoreTips>(tips_, kMore);
}

void MailController::RemoveLoadingTopTips() {
  Remove(tips_, kTop);
}

// Takes the failure notice along and stops its timer, which would otherwise fire later and remove
// tips that belong to a newer load.
void MailController::RemoveLoadingMoreTips() {
  Remove(tips_, kMore);
  Remove(tips_, kFailed);
  load_tips_hide_.Stop();
}

void MailController::RemovePopLoadingTips() {
  Remove(tips_, kPop);
}

void MailController::RemoveAllTips() {
  Remove(new_tips_, kNew);
  for (const char* const name : {kTop, kMore, kPop, kNewMails, kFailed}) Remove(tips_, name);
  load_tips_hide_.Stop();
}

void MailController::UpdateListTips() {
  if (command_) command_("ListShown", "");
  if (model_->GetCount() > 0) {
    Remove(new_tips_, kNew);
    Remove(tips_, kFailed);
    new_tips_->SetVisible(false);
    return;
  }
  auto* const tip = FindOrAdd<MailLoadingNewTips>(new_tips_, kNew);
  // Correspondence is tested first, so its text wins even when the list is in search mode.
  tip->SetEmptyText(IsCorrespondence()                          ? MailLoadingNewTips::kCorrespondence
                    : GetListKey().mode == MailListKey::kSearch ? MailLoadingNewTips::kSearch
                                                                : MailLoadingNewTips::kMailbox);
  // While a search is still running an empty list reads as loading, so that "nothing found" isn't
  // shown too early.
  tip->SetState(found_mails_.IsSearching() ? MailLoadingNewTips::kLoading : MailLoadingNewTips::kEmpty);
  new_tips_->SetVisible(true);
}

void MailController::OnListMailProgressCallback(int done, int total) {
  Remove(new_tips_, kNew);
  if (model_->GetCount() > 0) new_tips_->SetVisible(false);
  auto* const tip = FindOrAdd<PopLoadingTips>(tips_, kPop);
  tip->SetVisible(true);
  tip->SetProgress(done, total);
}

void MailController::AddMailLoadTips(const std::string& text_id, const std::string& text, bool from_top,
                                     const std::string& color) {
  constexpr int64_t kShownMs = 3000;
  Remove(tips_, kFailed);
  auto* const tip = FindOrAdd<MailLoadTips>(tips_, kFailed);
  tip->SetTip(text_id, text, from_top, color);
  tip->SetFadeVisible(true);
  // After three seconds this removes the failure notice together with a loading_more tip, if there
  // is one by then.
  load_tips_hide_.Start(kShownMs, [this] { RemoveLoadingMoreTips(); });
}

// Tells a broken connection from a server that can't be reached, runs end, and then shows the
// matching notice. The order matters: end may clear tips, and a notice added before it could be
// lost.
void MailController::ProbeNetwork(WeakCallbackFlag* step, std::function<void()> end, bool from_top) {
  shared::IsNetDisconnection(step->ToWeakCallback([this, end = std::move(end), from_top](bool down) {
    if (!down) CheckProxyValidity();
    const auto finish = end;  // which drops this callback
    // Calling finish can destroy this lambda while it runs, and its captures with it. What is
    // needed afterwards is therefore copied to the stack first; down is a parameter and needs no
    // copy.
    const bool top = from_top;
    MailController* const self = this;
    finish();
    self->AddMailLoadTips(down ? "TOOLTIP_MAIN_NET_BROKEN" : "STRID_MAIL_READ_ERROR_LINK_SERVER", "", top, "");
  }));
}

void MailController::AddNewMailTips(const entity::MailMetas& mails) {
  const std::vector<cache::MailId> visible = view_->GetVisibleMailIds();
  entity::MailMetas joining, others;  // an answer in a conversation that is in view is seen there
  qx::MailUtil::SplitConversationMails(GetListKey().mailbox.account_id,
                                       IsConversationMode() ? model_->GetMetas(visible) : entity::MailMetas(), mails,
                                       &joining, &others);
  std::vector<cache::MailId> news;
  for (const entity::MailMetaPtr& mail : others) {
    // With mails 1 and 2 in view and 2 and 3 in others, only 3 is announced.
    if (std::ranges::find(visible, mail->key()) == visible.end()) news.push_back(mail->key());
  }
  if (news.empty()) return;
  auto* const tip = FindOrAdd<NewMailTips>(tips_, kNewMails);
  // When AddMails returns false the tip is left with the handlers it has.
  if (!tip->AddMails(news)) return;
  const auto remove = weak_.Bind([this] { Remove(tips_, kNewMails); });
  tip->SetOnClick(weak_.Bind([this, remove] {
    view_->HomeUp();
    // Posted instead of called, so that the tip is not removed from inside its own click handler.
    shared::PostTaskToMain(std::function<void()>(remove));
  }));
  tip->SetOnAllSeen(remove);
}

void MailController::MarkNewMailsSeen() {
  // Does nothing when there is no new-mail tip.
  if (auto* const tip = Find<NewMailTips>(tips_, kNewMails)) tip->Seen(view_->GetVisibleMailIds());
}

}  // namespace ui

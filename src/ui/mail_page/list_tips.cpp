/*
 * Fills the small controls that speak for a mail list. Each builds its skin from XML in DoInit and
 * finds its parts by name, so the setters that reach into these parts need DoInit to have run.
 * NewMailTips keeps a set of ids and shows its size until all are seen. UndoTipsBar observes the
 * MailOperationScheduler: a pending operation brings up a MailOperationUndoTips, and the end of
 * that operation or a timer removes it.
 */
#include "ui/mail_page/list_tips.h"

#include <algorithm>

#include "model/lookup/mailbox_cache_util.h"
#include "shared/thread_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/progress.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window_builder.h"
#include "ui/utils/mailbox_names.h"

namespace ui {
namespace {

std::string GroupDigits(size_t number) {  // 3,000
  std::string text = std::to_string(number);
  // Works from the end, so the places still to come do not shift: 1234567 becomes 1234,567 at 4
  // and 1,234,567 at 1, where the loop stops.
  for (size_t at = text.size(); at > 3;) text.insert(at -= 3, ",");
  return text;
}

}  // namespace

// In place of the list.

void MailLoadingNewTips::DoInit() {
  BuildBoxFromXmlCached(this, "main_window/tips/loading_new_tips.xml");
}

void MailLoadingNewTips::SetEmptyText(Place place) {
  // In the order of Place, which is the index.
  constexpr const char* kTexts[] = {"STRID_MAIN_NO_MAILS", "STRID_MAIN_SEARCH_NO_MAILS",
                                    "STRID_CORRESPONDENCE_NO_MAILS"};
  static_cast<Label*>(FindSubControl("label_no_mails"))->SetTextId(kTexts[place]);
}

void MailLoadingNewTips::SetState(State state) {
  FindSubControl("box_empty")->SetVisible(state == kEmpty);
  FindSubControl("box_loading")->SetVisible(state == kLoading);
  FindSubControl("box_no_select")->SetVisible(state == kNothingSelected);
}

void MailLoadingTopTips::DoInit() {
  BuildBoxFromXmlCached(this, "main_window/tips/loading_top_tips.xml");
}

void MailLoadingMoreTips::DoInit() {
  BuildBoxFromXmlCached(this, "main_window/tips/loading_more_tips.xml");
}

// A download from a POP3 server.

void PopLoadingTips::DoInit() {
  BuildBoxFromXmlCached(this, "main_window/tips/pop_loading_tips.xml");
  text_ = static_cast<Label*>(FindSubControl("pop_progress_text"));
  bar_ = static_cast<Progress*>(FindSubControl("pop_progress_state"));
}

void PopLoadingTips::SetProgress(int done, int total) {
  constexpr int kFull = 250;
  text_->SetText(FormatString(GetStringById("STRID_MAIN_POP_LOADING"), done, total));
  // 30 of 120 gives 30 * 250 / 120 = 62. The product is taken in 64 bits, as a large count of
  // bytes or mails times 250 may not fit an int. A total of 0 with 0 done counts as full and is
  // never divided by.
  const int target = done < total ? static_cast<int>(int64_t{done} * kFull / total) : kFull;
  // The bar only moves forward; a smaller share than the one it shows changes just the text.
  if (target <= progress_) return;
  runner_.Start(progress_, target, [this](int value) {
    progress_ = value;
    bar_->SetValue(value);
    // Hides when the animation has arrived, not when the last number comes in, so the bar is seen
    // to fill up.
    if (value >= kFull) SetVisible(false);
  });
}

// One line.

void MailLoadTips::DoInit() {
  BuildBoxFromXmlCached(this, "main_window/tips/load_mail_tips.xml");
}

void MailLoadTips::SetTip(const std::string& text_id, const std::string& text, bool from_top,
                          const std::string& color) {
  auto* const label = static_cast<Label*>(FindSubControl("lab_tips"));
  // An id goes before the plain text, which is used only when the id is empty.
  text_id.empty() ? label->SetText(text) : label->SetTextId(text_id);
  if (!color.empty()) label->SetStateTextColor(kStateNormal, color);
  SetAttribute("fadeinoutyfromtop", from_top ? "true" : "false");
  SetAttribute("fadeinoutyfrombottom", from_top ? "false" : "true");
  SetVerAlignment(from_top ? kAlignBegin : kAlignEnd);
}

// New mails above what shows.

NewMailTips::NewMailTips() {
  mail_events_.OnMailMetaChanged = [this](const entity::MailMetaPtr& mail) {
    // A mail that has been read counts as seen, wherever that was done.
    if (!mail->Unread) Seen({mail->key()});
  };
}

void NewMailTips::DoInit() {
  BuildBoxFromXmlCached(this, "main_window/tips/new_mail_tips.xml");
  AttachClick([this](const EventArgs&) {
    if (on_click_) on_click_();
    return true;
  });
}

void NewMailTips::SetOnClick(std::function<void()> callback) {
  on_click_ = std::move(callback);
}

bool NewMailTips::AddMails(const std::vector<cache::MailId>& mails) {
  const size_t before = new_ids_.size();
  new_ids_.insert(mails.begin(), mails.end());
  // The set ignores ids it has already, so an unchanged size means that none was new.
  if (new_ids_.size() == before) return false;
  UpdateText();
  return true;
}

void NewMailTips::Seen(const std::vector<cache::MailId>& mails) {
  const size_t before = new_ids_.size();
  for (const cache::MailId& mail : mails) new_ids_.erase(mail);
  if (new_ids_.size() == before) return;
  if (!new_ids_.empty()) return UpdateText();
  shared::PostTaskToMain(ToWeakCallback([this] {
    // Asked again, because new mails may have been added between the post and this task. The weak
    // callback covers the case that the control is gone by then.
    if (on_all_seen_ && new_ids_.empty()) on_all_seen_();
  }));
}

void NewMailTips::UpdateText() {
  auto* const label = static_cast<Label*>(FindSubControl("number"));
  label->SetText(FormatString(GetStringById("STRID_MAIN_NEW_MAILS"), new_ids_.size()));
}

// What was done, and can be undone.

void MailOperationUndoTips::DoInit() {
  BuildBoxFromXmlCached(this, "main_window/tips/mail_operation_undo_tips.xml");
  FindSubControl("btn_undo")->AttachClick([](const EventArgs&) {
    MailOperationScheduler::GetInstance()->Undo();  // whose observers may remove this
    return false;
  });
}

void MailOperationUndoTips::SetText(const std::string& text) {
  static_cast<Label*>(FindSubControl("lab_tips"))->SetText(text);
}

std::string MailOperationUndoTips::BuildUndoText(MailOperation& operation) {
  // Show takes the empty text as a sign to display nothing.
  if (operation.GetCount() == 0) return {};
  const bool moved = operation.GetType() == MailOperation::kMove || operation.GetType() == MailOperation::kMarkSpam;
  const size_t count = operation.GetToldCount();
  // One mail gets no number, 3000 are told as 3,000, and a count of 0 selects the text for all.
  const std::string mails = count == 1  ? ""
                            : count > 1 ? FormatString(GetStringById("STRID_UNDO_TIPS_MAILS"), GroupDigits(count))
                                        : GetStringById("STRID_UNDO_TIPS_ALL");
  if (!moved) return FormatString(GetStringById("STRID_UNDO_TIPS_DELETED"), mails);
  const entity::Mailbox mailbox = cache::GetMailboxById(operation.GetAccount(), operation.GetTargetMailbox());
  return FormatString(GetStringById("STRID_UNDO_TIPS_MOVED"), mails, GetMailboxDisplayName(mailbox));
}

UndoTipsBar::UndoTipsBar(Box* place) : place_(place) {
  const auto end = [this](const MailOperation& operation) {
    // Another operation may end while this one is shown, and must not take its tips away.
    if (&operation == shown_) Hide();
  };
  const auto show = [this](MailOperation& operation) {
    Show(MailOperationUndoTips::BuildUndoText(operation));
    // Only after Show, which calls Hide first and so resets shown_.
    shown_ = &operation;
  };
  MailOperationScheduler::GetInstance()->AddObserver(this, {.pending = show, .undone = end, .committed = end});
}

UndoTipsBar::~UndoTipsBar() {
  // The observers hold `this` and must not outlive it.
  MailOperationScheduler::GetInstance()->RemoveObserver(this);
}

void UndoTipsBar::Show(const std::string& text) {
  constexpr int64_t kShownMs = 5000;
  Hide();
  if (text.empty()) return;
  auto* const tips = new MailOperationUndoTips;
  tips->SetName("the_top_tips");
  place_->Add(tips);
  tips->SetText(text);
  hide_.Start(kShownMs, [this] { Hide(); });
}

void UndoTipsBar::Hide() {
  hide_.Stop();
  shown_ = nullptr;
  // Found by name, so calling it without any tips does nothing.
  if (Control* tips = place_->FindSubControl("the_top_tips")) place_->Remove(tips);
}

}  // namespace ui

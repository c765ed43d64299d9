/*
 * Runs the panel at the right side, which shows either contacts or templates, and the parts of the
 * window that depend on its room. ToggleSidePanel prepares the list, slides the panel and
 * remembers the choice, which InitSidePanel brings back in a later window. The search field
 * borrows the focus while contacts are open, and before_search_ holds the place to which it
 * returns.
 */
#include "engine/usage/statistics.h"
#include "ui/editor/mail_write_configs.h"
#include "ui/editor/recipients/contact_list.h"
#include "ui/framework/label.h"
#include "ui/mail_write_window/mail_write_window.h"

namespace ui {

void MailWriteWindow::UpdateSendButton() {
  // Needs a loaded page, at least one recipient and no send that is already waiting.
  FindControl("btnbox_send")->SetEnabled(edit_ready_ && !auto_send_ && !rows_->IsEmpty());
}

// One panel at a time. The last one is there again in the next window.
void MailWriteWindow::ToggleSidePanel(std::string_view box, bool shown) {
  const bool is_contacts = box == "checkbox_add_contact";
  // The focus is given back when a panel closes and when templates replace the contacts, as the
  // search field goes in both cases.
  if (!shown || !is_contacts) LeaveSearch();
  if (shown) {
    FindControl<CheckBox>(is_contacts ? "checkbox_mail_template" : "checkbox_add_contact")->Selected(false);
    is_contacts ? CreateContactList() : CreateTemplateList();
    FindControl("box_contact_list")->SetVisible(is_contacts);
    FindControl("box_template_panel")->SetVisible(!is_contacts);
  }
  SlideRightSide(shown);
  GetMailWriteConfigs().MailWriteRightListOpen = !shown        ? MailWriteConfigs::kNoList
                                                 : is_contacts ? MailWriteConfigs::kContactList
                                                               : MailWriteConfigs::kTemplateList;
  // Opening the panel from a program change is no click by the user, so it neither counts nor uses
  // up the first-time tip.
  if (!is_contacts || program_changes_ > 0) return;
  GetMailWriteConfigs().FirstTimeClickContactListSwitch = false;
  ShowFirstUseTips();
  qx::Statistics::IncreaseCount(shown ? "op_writemail_open_contact_list" : "op_writemail_close_contact_list");
}

// Only what is painted moves: the page beside it is laid out once.
void MailWriteWindow::SlideRightSide(bool shown) {
  constexpr int kWidth = 220, kStepIn = 15, kStepOut = 30;
  Control* const side = FindControl("box_right_side");
  const auto finish = [=, this] {
    side->SetRenderOffsetX(0);
    side->SetVisible(shown);
    FindControl("room_for_window_buttons")->SetVisible(!shown);
  };
  const bool moves = side->IsVisible() != shown && program_changes_ == 0;
  // A slide that still runs the other way is stopped first, or it would go on moving the panel.
  slide_.Stop();
  // When opening, the final layout is made at once and the panel slides into it. When closing, it
  // has to stay visible until the slide ends.
  if (shown || !moves) finish();
  if (!moves) return;
  const auto slide = [=](int value) {
    // Opening runs from -220 to 0, so a value of 15 gives -205; closing runs from 0 to -220. The
    // last value has to be exactly kWidth, because only that calls finish.
    side->SetRenderOffsetX(shown ? value - kWidth : -value);
    if (value == kWidth) finish();
  };
  // Puts the panel at its start before the first tick, so it is not painted at its end position
  // for a moment.
  slide(0);
  slide_.Start(0, kWidth, slide, shown ? kStepIn : kStepOut);
  Control* const search = FindControl("search_edit");
  if (!shown || !search->IsVisible()) return;
  // If the page has the focus, view_ is remembered in place of a focused control.
  before_search_ = platform::IsViewFocused(GetHandle()) ? view_ : GetFocusControl();
  search->SetFocus();
}

// Below the text, where there is no room for the time of a mail that is sent later, it stands in a row of its own.
void MailWriteWindow::FitOptions() {
  constexpr int kRow = 44, kLeastWide = 590;
  auto* const options = FindControl<Box>("box_options");
  const bool narrow = options->GetWidth() < ScaleInt(kLeastWide) && FindControl("box_timed_mail")->IsVisible();
  const int height = narrow ? 2 * kRow : kRow;
  // Before the first layout there is no width to judge by, and with the height already right (44
  // for one row, 88 for two) the layout need not be rebuilt.
  if (options->GetPos().empty() || options->GetFixedHeight(true) == height) return;
  narrow ? options->ReSetLayout(std::make_unique<VLayout>()) : options->ReSetLayout(std::make_unique<HLayout>());
  FindControl("box_timed_mail")->SetMargin(narrow ? 0 : 10, 0, 0, 0);
  options->SetFixedHeight(height);
}

// The keys go back to where they were.
void MailWriteWindow::LeaveSearch() {
  const WeakReference<Control> before = std::exchange(before_search_, {});
  // Only a search field that still has the focus gives it back; a user who has clicked elsewhere
  // is left there. The control may also be gone by now, hence the weak reference.
  if (before && FindControl("search_edit")->IsFocused()) before->SetFocus();
}

void MailWriteWindow::InitSidePanel() {
  // Relies on the order of MailWriteType: every type after Forward goes without templates.
  const bool takes_templates = model_->type() <= MailWriteType::Forward;
  FindControl("checkbox_mail_template")->SetVisible(takes_templates);
  const int last = GetMailWriteConfigs().MailWriteRightListOpen;
  if (last == MailWriteConfigs::kContactList) FindControl<CheckBox>("checkbox_add_contact")->Selected(true, true);
  if (last == MailWriteConfigs::kTemplateList && takes_templates) {
    FindControl<CheckBox>("checkbox_mail_template")->Selected(true, true);
  }
}

void MailWriteWindow::DidForgetContact(const std::string& address) {
  if (contact_list_) contact_list_->RemoveRecent(address);
}

// What is chosen there goes into the row that had the focus last.
void MailWriteWindow::CreateContactList() {
  // The list is kept once made, so opening the panel again does not load it anew.
  if (contact_list_) return;
  contact_list_ = new MailWriteContactList(ToWeakCallback([this](const std::vector<MWriteContact>& people) {
    std::vector<entity::MailAddress> chosen;
    for (const MWriteContact& person : people) chosen.emplace_back(person.name, person.address);
    rows_->AddToLast(chosen);
  }));
  FindControl<Box>("contacts_view")->Add(contact_list_);
  contact_list_->SetMyself(GetSenderAddress());
  contact_list_->Load();
}

}  // namespace ui

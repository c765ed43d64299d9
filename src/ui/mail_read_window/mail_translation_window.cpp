/*
 * Shows the translation of one mail in a window that switches between a loading page, the text and
 * an error page. The window registers a controller for the mail's key and then opens the view; the
 * outcome comes back through the controller to DidTranslate, which picks the page. The controller
 * also keeps a clock, running from the start or a retry until a result, to count how long
 * translations take and how long users wait before giving up.
 */
#include "ui/mail_read_window/mail_translation_window.h"

#include "engine/usage/statistics.h"
#include "platform/base/time.h"
#include "ui/base/sys_setting.h"
#include "ui/base/window_size_config.h"
#include "ui/framework/label.h"
#include "ui/mail_commands/mail_display_text.h"
#include "ui/mail_read_window/mail_read_view.h"
#include "ui/mail_read_window/mail_read_view_controller.h"
#include "ui/mail_write_window/external_mail_holder.h"

namespace ui {

using qx::MailTranslatorRegistry;

MailTranslationController::MailTranslationController(Translated translated) : translated_(std::move(translated)) {
  qx::Statistics::IncreaseCount("op_use_mail_trans_count");
  StartClock();
}

MailTranslationController::~MailTranslationController() {
  // A clock that still runs means that no result came before the end. The time is counted in whole
  // steps of two seconds: 7 seconds give 3, and 1 second gives 0 and is not counted.
  const int64_t steps = start_time_ ? (platform::NowSeconds() - start_time_) / 2 : 0;
  if (steps > 0) qx::Statistics::IncreaseCount("stat_mail_trans_terminated_time" + std::to_string(steps));
}

void MailTranslationController::StartClock() {
  start_time_ = platform::NowSeconds();
}

void MailTranslationController::OnTranslated(const shared::ErrorPtr& error, const Results& results) {
  // The clock is stopped before the result is passed on, for errors too, so the destructor does
  // not count a finished translation as broken off.
  const int64_t started = std::exchange(start_time_, 0);
  if (!error) qx::CountTranslationTime("stat_mail_trans_success_time", started);
  translated_(error, results);
}

// The mail must not be null. The window works on a copy, because DidTranslate overwrites the
// subject and the record others may hold has to keep the original one.
MailTranslationWindow::MailTranslationWindow(const entity::MailMetaPtr& mail)
    : mail_(std::make_shared<entity::MailMeta>(*mail)),
      external_(ExternalMailRegistry::GetInstance()->Find(mail->key())),
      translator_(std::make_shared<MailTranslationController>(
          ToWeakCallback([this](const shared::ErrorPtr& error, const qx::MailTranslator::Results& results) {
            DidTranslate(error, results);
          }))) {
  // Done in the constructor, so the controller is registered before InitView starts the page.
  MailTranslatorRegistry::GetInstance()->Register(mail->key(), translator_);
  if (GetSysSettingConfig().FirstTimeUseTranslate) {
    SetSysSetting(&config::SysSettingConfigValue::FirstTimeUseTranslate, false);
  }
}

MailTranslationWindow::~MailTranslationWindow() {
  // The key is the same as at registration, as only the subject of the copy changes.
  MailTranslatorRegistry::GetInstance()->Unregister(mail_->key());
}

void MailTranslationWindow::InitWindow() {
  CloseOnAccountEvent(mail_->account_id);
  platform::SetTitle(GetHandle(), GetMailSubjectText(*mail_));
  FindControl<Label>("label_subject")->SetText(GetMailSubjectText(*mail_));
  FindControl("error_btn")->AttachClick([this](const EventArgs&) {
    OnErrorButton();
    return true;
  });
  InitFrame(GetWindowSizeConfig().MailReadWindowPos);
  InitView();
  // Comes last, so the browser that InitView has just set up stays hidden until there is a text.
  ShowLoadingPage();
}

void MailTranslationWindow::InitView() {
  view_ = new MailReadView;
  FindControl<Box>("cef_browser_box")->Add(view_);
  // Closes from the timer and without looking at the model again, as this window has only the one
  // mail.
  const auto close = [this] { close_timer_.Start(1, [this] { Close(1); }); };
  view_->Start({.external = external_ != nullptr,
                .translation = true,
                .on_key = ToWeakCallback([this](const platform::KeyEvent& event) { return OnShortcut(event); }),
                .on_emptied = ToWeakCallback(close),
                .on_fetch_failed = ToWeakCallback([this] { ShowErrorPage(kNetworkError); })});
  view_->ShowMail({.fixed_set = true,
                   .show_at_once = true,
                   .account_id = mail_->account_id,
                   .mailbox_id = mail_->Mailbox,
                   .data = {.session_type = kConversationSession, .mails = {mail_}}});
}

// The pages. The browser has a window of its own, which lies over everything else.

void MailTranslationWindow::ShowLoadingPage() {
  // Each of the three page methods sets all three boxes, so any page can follow any other. The old
  // ones are hidden before the new one appears.
  error_ = kNoError;
  FindControl("cef_browser_box")->SetVisible(false);
  FindControl("box_error_page")->SetVisible(false);
  FindControl("box_loading_page")->SetVisible(true);
}

void MailTranslationWindow::ShowText() {
  error_ = kNoError;
  FindControl("box_loading_page")->SetVisible(false);
  FindControl("box_error_page")->SetVisible(false);
  FindControl("cef_browser_box")->SetVisible(true);
  // The focus comes after the browser has been made visible.
  view_->SetFocus();
}

void MailTranslationWindow::ShowErrorPage(ErrorKind error) {
  // Indexed by ErrorKind, so the texts must keep the order of its values. The first is empty and
  // belongs to kNoError, which is not a page to show.
  constexpr const char* kTexts[] = {"", "STRID_TRANS_ERROR_DEFAULT", "STRID_TRANS_ERROR_TIME_OUT",
                                    "STRID_TRANS_ERROR_NET_BROKEN", "STRID_TRANS_MAIL_ERROR_TOO_LARGE"};
  error_ = error;
  FindControl("cef_browser_box")->SetVisible(false);
  FindControl("box_loading_page")->SetVisible(false);
  FindControl("box_error_page")->SetVisible(true);
  FindControl<Label>("lab_error_content")->SetTextId(kTexts[error]);
  auto* const button = FindControl<Button>("error_btn");
  // Another try does not make a mail smaller, so for one that is too large the button only closes
  // the window.
  button->SetTextId(error == kTooLargeError ? "STRID_TRANS_MAIL_OK" : "STRID_TRANS_MAIL_RETRY");
  button->SetFocus();
}

bool MailTranslationWindow::HasText() const {
  // The view is null until InitView has run.
  return view_ && view_->IsBrowserVisible();
}

void MailTranslationWindow::DidTranslate(const shared::ErrorPtr& error, const qx::MailTranslator::Results& results) {
  // The position in the table is the error code, and a code of 4 or more falls back to the first
  // row. Code 2 gives the network page, whose empty name means that nothing is counted.
  constexpr std::pair<ErrorKind, const char*> kErrors[] = {{kDefaultError, "stat_mail_trans_defaut_error_count"},
                                                           {kTimeOutError, "stat_mail_trans_timeout_count"},
                                                           {kNetworkError, ""},
                                                           {kTooLargeError, "stat_mail_trans_text_outlimit_count"}};
  if (error) {
    const auto& [kind, event] = kErrors[error->code < std::size(kErrors) ? error->code : 0];
    if (*event) qx::Statistics::IncreaseCount(event);
    return ShowErrorPage(kind);
  }
  // The first result is the subject, so a success must bring at least one. If it is null or empty,
  // the original subject stays.
  if (results.front() && !results.front()->empty()) {
    mail_->Subject = *results.front();
    view_->GetController()->UpdateMailHead(mail_->key(), mail_->Subject);
  }
  ShowText();
}

void MailTranslationWindow::OnErrorButton() {
  if (error_ == kTooLargeError) return Close(1);
  // The clock was stopped by the last result, so a retry starts it anew and its time does not
  // include the reading of the error page.
  translator_->StartClock();
  ShowLoadingPage();
  view_->Refresh();
}

void MailTranslationWindow::OnClose() {
  ChangeWindowSizeConfig([this](config::WindowSizeConfigValue* sizes) {
    // The same fields as those of the reading window: whichever closes last sets the place for
    // both.
    sizes->MailReadWindowMaximize = platform::GetState(GetHandle()) == platform::WindowState::kMaximized;
    StorePlace(*this, &sizes->MailReadWindowPos);
  });
  ReadingWindow::OnClose();
}

}  // namespace ui

/*
 * Leads the client through a chain of checks before it ends: import, timed mails, signature,
 * template, unsaved mails, mails being sent. Each step goes straight on when it has nothing to
 * ask, and otherwise waits for an answer or for a window to call back. Once drafts are saved or
 * mails sent, the chain returns to CheckMailWriteWindows, because another mail may have been begun
 * meanwhile. The questions share one window id, by which Quit finds an open one and activates it
 * instead of starting a second chain.
 */
#include "ui/tray/main_tray_menu.h"

#include <algorithm>

#include "engine/lock/app_locker.h"
#include "engine/sending/mail_send_service.h"
#include "engine/sending/schedule_mail_checker.h"
#include "model/settings/services.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "ui/base/main_window_base.h"
#include "ui/base/unsaved_mails.h"
#include "ui/base/windows_manager.h"
#include "ui/mail_template/mail_template_window.h"
#include "ui/msgbox/msg_box.h"
#include "ui/signature/signature_edit_window.h"

namespace ui {
namespace {

constexpr char kQuestionId[] = "QuitQuestion";
constexpr int64_t kMenuGoneMs = 200;

struct Question {
  const char *subject, *yes, *no, *cancel = "";
  int icon = MsgBox::kIconWarning;
};

// Its owner is brought out first: a question above a minimised window would not be seen.
void Ask(const Question& question, std::function<void(int result)> answered) {
  MainWindowBase* window = GetMainWindow();
  if (window) window->ShowMainWindow();
  auto* box = new MsgBox;
  box->SetWindowId(kQuestionId);
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById(question.subject);
  box->SetButtonTexts(question.yes, question.no, question.cancel);
  box->SetIconType(question.icon);
  box->ShowModal(window ? window->GetHandle() : 0, std::move(answered));
}

bool HasTimedMails() {
  return !qx::ScheduleMailChecker::GetInstance()->IsEmpty();
}

void QuitNow() {
  // Looked up at this moment, since the window may have gone between posting the task and running
  // it.
  if (MainWindowBase* window = GetMainWindow()) window->Quit();
}

// Declared ahead because the steps after it lead back to it.
void CheckMailWriteWindows();

void AskAboutSending() {
  // This comes after a delay, in which another quit question may have been opened under the same
  // id.
  if (MsgBox* open = WindowsManager::GetInstance()->FindWindow<MsgBox>(kQuestionId)) return open->ActivateWindow();
  Ask({"STRID_TRAY_MAIL_ON_ITS_WAY", "STRID_TRAY_QUIT_WHEN_SENT", "STRID_MAIN_QUIT", "STRID_CANCEL"}, [](int result) {
    // No quits at once, with mails still on their way; yes waits for them first, and cancel does
    // neither.
    if (result == MsgBox::kNo) shared::PostTaskToMain(QuitNow);
    if (result != MsgBox::kYes) return;
    qx::AwaitSentMails([](bool all_sent) {
      if (all_sent) shared::PostTaskToMain(CheckMailWriteWindows);  // the user may have begun another
    });
  });
}

// A mail that is cut off stays in the outbox, and its sender believes that it has left. Most are gone in a moment, and
// one that fails has something to say.
void CheckSending() {
  constexpr int64_t kPatienceMs = 3000;
  if (!qx::IsSendingMails()) return void(shared::PostDelayedTask(shared::QX_MAIN, QuitNow, kMenuGoneMs));
  // Shared by both callbacks: the first to run sets it, and the other then does nothing. When all
  // mails are sent after one second, the question due after three is not asked. The flag is set
  // before all_sent is looked at, so a failed mail also stops the question, and the client stays
  // open.
  const auto decided = std::make_shared<bool>(false);
  qx::AwaitSentMails([decided](bool all_sent) {
    if (!std::exchange(*decided, true) && all_sent) shared::PostTaskToMain(CheckMailWriteWindows);
  });
  const auto ask = [decided] {
    if (!std::exchange(*decided, true)) AskAboutSending();
  };
  shared::PostDelayedTask(shared::QX_MAIN, ask, kPatienceMs);
}

// Saving goes back to look for unsaved mails, and only when all were saved. Not saving closes all
// compose windows and goes on to the mails being sent. After cancel nothing follows, so the client
// stays.
void DidAskAboutDrafts(int result) {
  if (result == MsgBox::kYes) {
    // The user may begin another mail while these are saved.
    SaveAllDrafts([](bool all_saved) {
      if (all_saved) shared::PostTaskToMain(CheckMailWriteWindows);
    });
  } else if (result == MsgBox::kNo) {
    for (ComposeWindow* window : GetComposeWindows()) window->CloseWithoutSaving();
    shared::PostTaskToMain(CheckSending);
  }
}

void CheckMailWriteWindows() {
  if (!GetMainWindow()) {
    LOG(ERROR) << "Main Window not exist.";
    return;
  }
  const std::vector<ComposeWindow*> unsaved = GetUnsavedMails();
  if (unsaved.empty()) return CheckSending();
  // One such mail among several is enough to change the question, which is asked once for all of
  // them.
  const bool huge = std::ranges::any_of(unsaved, &ComposeWindow::NeedsHugeAttachmentsAgain);
  Ask({huge ? "STRID_HUGE_ATTACHMENT_NEED_RE_ADD_SAVE_DRAFT" : "STRID_TRAY_QUERY_SAVE_DRAFT", "STRID_MAIL_WRITE_SAVE",
       "STRID_MAIL_WRITE_NOSAVE", "STRID_CANCEL"},
      DidAskAboutDrafts);
}

void CheckMailTemplate() {
  MailTemplateWindow* const templates = GetMailTemplateWindow();
  // An open window gets the next step as a callback, and the chain goes on only when it calls.
  templates ? templates->SaveBeforeQuitApp(CheckMailWriteWindows) : CheckMailWriteWindows();
}

void CheckSignature() {
  // Posted, so that the next check runs as a task of its own and not inside the signature window's
  // callback.
  const auto go_on = [] { shared::PostTaskToMain(CheckMailTemplate); };
  SignatureEditWindow* const signature = GetSignatureEditWindow();
  signature ? signature->SaveBeforeQuit(go_on) : CheckMailTemplate();
}

void CheckTimedMails() {
  if (!HasTimedMails()) return CheckSignature();
  Ask({"STRID_MAIL_WRITE_HAS_TIMED_MAIL_IN_DRAFT", "STRID_OK", "STRID_CANCEL"}, [](int result) {
    if (result == MsgBox::kYes) CheckSignature();
  });
}

void CheckMigration() {
  if (!qx::GetServices().import->IsRunning()) return CheckTimedMails();
  Ask({"STRID_MIGRATE_CONTENT_OF_INTERRUPT", "STRID_MIGRATE_CONTINUE", "STRID_MIGRATE_EXIT", "", MsgBox::kIconNormal},
      [](int result) {
        // Yes means here that the import continues, so it is the other answer that goes on with
        // quitting.
        if (result != MsgBox::kYes) CheckTimedMails();
      });
}

}  // namespace

void MainTrayMenu::Quit() {
  qx::AppLocker* locker = qx::AppLocker::GetInstance();
  // The code is asked for only when there is something to lose or to ask about; otherwise a locked
  // client may quit without it. After unlocking, Quit starts from the beginning and looks at
  // everything anew.
  if (locker->IsLocked() && (qx::GetServices().import->IsRunning() || HasTimedMails() || GetMailTemplateWindow() ||
                             GetSignatureEditWindow() || !GetUnsavedMails().empty() || qx::IsSendingMails())) {
    return locker->RunWhenUnlocked(Quit);
  }
  if (MsgBox* open = WindowsManager::GetInstance()->FindWindow<MsgBox>(kQuestionId)) return open->ActivateWindow();
  CheckMigration();
}

}  // namespace ui

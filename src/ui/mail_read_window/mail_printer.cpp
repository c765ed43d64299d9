/*
 * Prints one mail as soon as its text and pictures are there. Print starts a loop: Look asks the
 * page how far it is, DidLook judges the answer, and a timer looks again while something is still
 * coming. If that takes long or something is missing, a box lets the user wait, go on without or
 * cancel. DoPrint ends the loop and opens the print dialog. Each way out ends in Stop, which drops
 * answers still under way, and EndPaper gives the page back when the attempt is over.
 */
#include "ui/mail_read_window/mail_printer.h"

#include "platform/base/time.h"
#include "platform/window/dialogs.h"
#include "ui/framework/window.h"
#include "ui/mail_read_window/mail_read_view_controller.h"
#include "ui/msgbox/msg_box.h"

namespace ui {
namespace {

// The page is asked every 50 ms, but the user hears of the waiting only after 400 ms, so a mail
// that is ready by then prints without a box flashing up.
constexpr int64_t kLookMs = 50, kUnnoticedMs = 400;

}  // namespace

MailPrinter::~MailPrinter() {
  Stop();
}

void MailPrinter::Print(const entity::MailKey& mail) {
  Stop();
  // DidAnswer passes mail_ itself by reference, so Stop must leave mail_ alone.
  mail_ = mail;
  begun_ms_ = platform::TicksMs();
  Look();
}

void MailPrinter::GiveUp() {
  Stop();
  controller_->EndPaper();
}

void MailPrinter::Stop() {
  // This has to come before the box is closed: the box's callback is bound to steps_, and its
  // closing must not reach DidAnswer as if the user had answered.
  steps_.Invalidate();
  timer_.Stop();
  told_ = kNone;
  if (box_) box_->Close(1);
}

void MailPrinter::Look() {
  if (!controller_->model().FindMail(mail_)) return GiveUp();  // the user has turned to another
  controller_->GetPaper(steps_.Bind([this](const std::string& text, const std::string& pictures) {
    // Text is judged before pictures, which count only once the text is there. "there" with
    // "missing" gives kNoPictures. An unknown word is taken as still coming.
    DidLook(text == "missing"       ? kNoText
            : text != "there"       ? kTextComing
            : pictures == "missing" ? kNoPictures
            : pictures != "there"   ? kPicturesComing
                                    : kWhole);
  }));
}

void MailPrinter::DidLook(Stage stage) {
  if (!controller_->model().FindMail(mail_)) return GiveUp();  // while the page answered
  if (stage == kWhole) return DoPrint();
  const bool is_coming = stage == kTextComing || stage == kPicturesComing;
  // Each stage is told once, as told_ remembers it. What is missing is told at once, what is
  // coming only after the delay. A missing part also ends the timer's loop, for now the user has
  // to decide.
  if (stage != told_ && (!is_coming || platform::TicksMs() - begun_ms_ >= kUnnoticedMs)) ShowBox(stage);
  if (is_coming) timer_.Start(kLookMs, [this] { Look(); });
}

void MailPrinter::ShowBox(Stage stage) {
  struct Words {
    const char *subject, *yes;
  };
  // The stage is the index, so the order here must be that of the enum. The empty first entry
  // belongs to kNone, for which no box is shown.
  static constexpr Words kWords[] = {{},
                                     {"STRID_PRINT_TEXT_COMING", ""},
                                     {"STRID_PRINT_PICTURES_COMING", "STRID_PRINT_WITHOUT"},
                                     {"STRID_PRINT_NO_TEXT", "STRID_RETRY"},
                                     {"STRID_PRINT_NO_PICTURES", "STRID_PRINT_WITHOUT"}};
  if (box_) box_->Close(1);  // says nothing to anybody
  told_ = stage;
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_MENU_PRINT");
  box->SetSubjectById(kWords[stage].subject);
  box->SetButtonTexts(kWords[stage].yes, "", "STRID_CANCEL");
  box->ShowModal(controller_->view()->GetWindow()->GetHandle(),
                 steps_.Bind([this, stage](int answer) { DidAnswer(stage, answer); }));
  box_ = box;
}

void MailPrinter::DidAnswer(Stage stage, int answer) {
  const bool only_cancels = stage == kTextComing;  // whatever the Return key says
  if (answer != MsgBox::kYes || only_cancels) {
    GiveUp();
  } else if (stage != told_) {  // what was asked has been settled meanwhile
    return;
  } else if (stage == kNoText) {
    // The reload starts everything anew, the 400 ms included, so a quick success needs no further
    // box.
    controller_->ReloadUnloadedMails();
    Print(mail_);
  } else {
    DoPrint();
  }
}

void MailPrinter::DoPrint() {
  Stop();
  print_.Invalidate();  // the end of an earlier one takes no paper from this
  platform::web::WebView* const browser = controller_->view()->GetBrowser();
  if (!browser) return;
  // Another client may remove the mail while the user chooses a printer: the next one is not what he wants on paper.
  watch_.StartRepeating(kLookMs, [this] {
    if (controller_->model().FindMail(mail_)) return;
    // Stopped first, so that the dialogs are closed once and not again at the next tick.
    watch_.Stop();
    platform::CloseDialogs(controller_->view()->GetWindow()->GetHandle());
  });
  // The first callback says whether the mail is still in the view, and so whether printing may go
  // on. The second ends the watch and the paper, whether or not anything was printed.
  browser->Print(print_.Bind([this] { return controller_->model().FindMail(mail_) != nullptr; }),
                 print_.Bind([this](bool) {
                   watch_.Stop();
                   controller_->EndPaper();
                 }));
}

}  // namespace ui

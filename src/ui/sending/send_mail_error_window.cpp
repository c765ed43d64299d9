/*
 * Shows why a mail was not sent and carries out what the user chooses. ShowSendMailErrorWindow
 * replaces an earlier window about the same mail, and InitWindow then looks up the type in kPages,
 * builds the buttons and fills in the explanation. Clicks and the Return key both end in Act,
 * which goes by the name of the button, so the names in the skins, in the table and in Act have to
 * agree. Except for a new code picture and an appeal, Act works once and closes the window before
 * it resends, edits, cancels or opens the server settings.
 */
#include "ui/sending/send_mail_error_window.h"

#include <algorithm>

#include "engine/sending/send_failure.h"
#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "shared/address_text.h"
#include "shared/mail_domains.h"
#include "shared/service_settings.h"
#include "shared/url_text.h"
#include "shared/utf8.h"
#include "shared/win.h"
#include "ui/base/window_hooks.h"
#include "ui/base/window_util.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/memory_image.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/window_builder.h"
#include "ui/login_window/reverify_util.h"
#include "ui/mail_write_window/compose.h"
#include "ui/sending/main_window_sending.h"
#include "ui/utils/mail_window_util.h"

namespace ui {
namespace {

using enum qx::SendFailure::Page;

struct Page {
  int type;
  const char* skin;       // with its buttons
  const char* on_return;  // the button for which the Return key stands
};
// A type without a row here gets neither buttons nor an explanation. Types may share a skin, so
// what differs between them is settled by type_ in ShowButtons and ShowExplanation.
constexpr Page kPages[] = {
    {SendMailErrorWindow::kNetworkBroke, "net_break.xml", "resend"},
    {kInvalidRecipient, "contact_invalid.xml", "rewrite"},
    {kInvalidAttachment, "attachment_invalid.xml", "rewrite"},
    {kServerConnection, "link_server.xml", "retry"},
    {kVerifyCode, "need_verify_code.xml", "retry"},
    {kVerifyCodeAgain, "need_verify_code.xml", "retry"},
    {kSchedule, "attachment_invalid.xml", "rewrite"},
    {kRejected, "mta_reject_error.xml", "rewrite"},
    {kRejectedWithAppeal, "mta_reject_error_with_feedback.xml", "complain"},
    {kRejectedWithEdit, "mta_reject_error_with_reedit.xml", "rewrite"},
    {kOther, "link_server.xml", "retry"},
};
constexpr int kLongestText = 4000;  // subjects and a server's words have no limit of their own

const Page* FindPage(int type) {
  // The URL is empty exactly when no appeal host is set, whatever the address. The page then falls
  // back to the plain rejection, whose Return key means rewrite instead of complain.
  if (type == kRejectedWithAppeal && GetComplaintUrl("").empty()) type = kRejected;
  const auto found = std::ranges::find(kPages, type, &Page::type);
  return found == std::end(kPages) ? nullptr : found;
}

// Only where the user typed the servers and the password can their settings help.
bool OffersServerSettings(int64_t account) {
  const cache::AccountInfoPtr info = cache::GetAccount(account);
  if (!info || entity::TraitsOf(info->meta.type).shares_login) return false;
  // Accounts in a QQ mail domain are decided by the login switch alone, before the OAuth test is
  // reached.
  if (shared::IsQQMailDomain(shared::GetMailDomain(info->meta.email))) return GetQQLoginSwitch() == kQQLoginByCode;
  return !SignsInWithOAuth(info->config);
}

// The addresses alone, when the text ends in some.
std::string_view GetRefusedAddresses(std::string_view text) {
  const size_t bracket = text.find('<');
  const bool has_address = text.find('.', text.find('@')) != text.npos;
  return has_address && bracket != text.npos ? text.substr(bracket) : text;
}

}  // namespace

SendMailErrorWindow::SendMailErrorWindow(int type, SendMailError error) : type_(type), error_(std::move(error)) {
  // ShowSendMailErrorWindow and MainWindowSending look for the window by this same id, so the
  // format must stay the same in all of them.
  SetWindowId(FormatAccountMailId(error_.account, error_.mail));
  CloseOnAccountEvent(error_.account);
  mail_events_.OnMailsDeleted = [this](const std::vector<entity::MailKey>& mails) {
    if (std::ranges::count(mails, entity::MailKey{error_.account, error_.mail}) > 0) Close(1);
  };
}

// What it shows.

void SendMailErrorWindow::InitWindow() {
  const std::string subject(shared::Utf16Prefix(error_.subject, kLongestText));
  FindControl<Label>("mail_info")->SetText(subject.empty() ? GetStringById("STRID_MAIL_NO_SUBJECT") : subject);
  if (!FindPage(type_)) return;
  static_cast<Box*>(GetRoot())->AttachBubbledEvent(kEventClick, [this](const EventArgs& args) {
    Act(args.sender->GetName());
    return true;
  });
  // The buttons have to exist before the explanation is filled in: on a page with a code,
  // ShowExplanation leads to ReloadVerifyCode, which disables the retry button.
  ShowButtons();
  ShowExplanation();
}

void SendMailErrorWindow::ShowButtons() {
  auto* const buttons = new HBox;
  FindControl<Box>("tab_page")->Add(buttons);
  BuildBoxFromXmlCached(buttons, GetResourcePath() + FindPage(type_)->skin);
  // kOther uses the same skin as kServerConnection, so the button has to be hidden there by type.
  if (Control* const settings = FindControl("server_config")) {
    settings->SetVisible(type_ == kServerConnection && OffersServerSettings(error_.account));
  }
}

void SendMailErrorWindow::ShowExplanation() {
  const std::string_view text = shared::Utf16Prefix(error_.text, kLongestText);
  Label* const info = FindControl<Label>("error_info");
  if (type_ == kInvalidRecipient) {
    info->SetTextId("STRID_SEND_MAIL_ERROR_CONTACT_INVALID");
    ShowErrorDetail(GetRefusedAddresses(text));
  } else if (type_ == kOther) {
    info->SetVisible(false);
    ShowErrorDetail(text);
  } else if (type_ == kVerifyCode || type_ == kVerifyCodeAgain) {
    info->SetTextId(type_ == kVerifyCode ? "STRID_SEND_MAIL_ERROR_NEED_VERIFY_CODE"
                                         : "STRID_SEND_MAIL_ERROR_INVALIED_VERIFY_CODE");
    ShowVerifyCode();
  } else {
    info->SetText(text);
    if (error_.leaves_later) ShowErrorDetail(GetStringById("STRID_SEND_MAIL_ERROR_LEAVES_LATER"));
  }
}

// A long one stands in a field that scrolls.
void SendMailErrorWindow::ShowErrorDetail(std::string_view text) {
  if (text.empty()) return;
  Control* const box = FindControl("error_box");
  Label* const label = FindControl<Label>("error_detail");
  RichEdit* const field = FindControl<RichEdit>("rch_etc");
  const int width = box->GetParent()->GetFixedWidth();
  // The text is measured in the label's font at the fixed width of the surrounding box. If it is
  // higher than the field, it goes into the field, and just one of the two is shown.
  const bool fits = platform::MeasureText(text, GetFont(label->GetFont()), 0, width).height <= field->GetFixedHeight();
  if (fits) {
    label->SetText(text);
  } else {
    field->SetText(text);
  }
  label->SetVisible(fits);
  field->SetVisible(!fits);
  box->SetVisible(true);
}

void SendMailErrorWindow::ShowVerifyCode() {
  auto* const content = new VBox;
  FindControl<Box>("box_content")->Add(content);
  BuildBoxFromXmlCached(content, GetResourcePath() + "need_verify_code_content.xml");
  code_image_ = new MemoryImage;
  FindControl<Box>("box_code_image")->Add(code_image_);
  code_ = FindControl<RichEdit>("rch_code");
  code_->AttachTextChange([this](const EventArgs&) {
    EnableRetry();
    return true;
  });
  code_->SetFocus();
  // Comes after code_ and code_image_ are set, because the answer to the loading uses both.
  ReloadVerifyCode();
}

void SendMailErrorWindow::ReloadVerifyCode() {
  FindControl("btn_refresh")->SetEnabled(false);
  FindControl("retry")->SetEnabled(false);
  if (const auto& load = GetWindowHooks().load_verify_code_image) {
    load(error_.account, ToWeakCallback(std::bind_front(&SendMailErrorWindow::DidLoadVerifyCode, this)));
  }
}

void SendMailErrorWindow::DidLoadVerifyCode(const shared::ErrorPtr& error, const std::string& picture) {
  // After a failure the earlier picture stays, and the refresh button is enabled again for another
  // try. Retry depends only on whether a code has been typed.
  if (!error && !picture.empty()) code_image_->SetImageData(picture);
  FindControl("btn_refresh")->SetEnabled(true);
  EnableRetry();
}

void SendMailErrorWindow::EnableRetry() {
  FindControl("retry")->SetEnabled(code_->GetTextLength() > 0);
}

// What the user does.

bool SendMailErrorWindow::OnKey(const platform::KeyEvent& event) {
  const Page* const page = FindPage(type_);
  const bool on_button = dynamic_cast<Button*>(GetFocusControl());  // which takes the key itself
  if (page && event.down && event.key == platform::kKeyReturn && !on_button) {
    const Control* const button = FindControl(page->on_return);
    // A key that is still held would answer each new failure before anybody has read it.
    if (!event.repeated && (!button || button->IsEnabled())) Act(page->on_return);
    return true;
  }
  return OnShortcut(event) || WindowEx::OnKey(event);
}

void SendMailErrorWindow::Act(const std::string& button) {
  if (button == "btn_refresh") return ReloadVerifyCode();
  if (button == "complain") {
    const cache::AccountMetaPtr account = cache::GetAccountMeta(error_.account);
    if (account) shared::win::SafeOpenUrlOnWokerPool(GetComplaintUrl(account->email));
    return;
  }
  // A second click or key press while the window is closing must not send the mail twice. The
  // branches below still read error_ and retry_, so Close has to leave the object alive until Act
  // returns.
  if (std::exchange(acted_, true)) return;
  Close(1);
  if (button == "resend" || button == "retry") {
    Resend();
  } else if (button == "rewrite") {
    EditMail({error_.account, error_.mail});
  } else if (button == "cancel" && error_.leaves_later) {  // who only closes the window cancels nothing
    CancelSending({error_.account, error_.mail});
  } else if (button == "server_config") {
    MendServers(error_.account);
  }
}

void SendMailErrorWindow::Resend() {
  const std::string code = code_ ? code_->GetText() : "";
  // With a callback set, the stored mail is not touched; the code is empty on pages that do not
  // ask for one.
  if (retry_) return retry_(code);
  SendMailWithoutWindow(error_.account, error_.mail, code);
}

SendMailErrorWindow* ShowSendMailErrorWindow(int type, const SendMailError& error, platform::Show how) {
  if (!cache::GetAccountMeta(error.account)) return nullptr;
  const std::string id = FormatAccountMailId(error.account, error.mail);
  // Both windows would have the same id, so the earlier one goes before the new one is made.
  if (auto* const earlier = WindowsManager::GetInstance()->FindWindow<SendMailErrorWindow>(id)) earlier->Destroy();
  const WindowId owner = GetMainWindowHWND();
  auto* const window = new SendMailErrorWindow(type, error);
  if (!window->Create({.owner = owner, .rect = CalcPopupAnchor(owner)})) return nullptr;
  // The size is known only after Create, when the page has its contents. The window is resized
  // first, then centred by its new size, and shown last, so it does not jump before the user's
  // eyes.
  const Rect place = window->GetPos(true);
  const Size size = window->GetInitSize();  // with all that it explains
  window->SetPos({place.left, place.top, place.left + size.width, place.top + size.height}, true);
  window->CenterWindow();
  window->ShowWindow(true, how);
  return window;
}

std::string GetComplaintUrl(const std::string& address) {
  const std::string host = shared::GetServiceText("antispam_host");
  // The address is encoded because it is a query value, in which a bare & or + would be read as
  // syntax.
  return host.empty() ? "" : "https://" + host + "/antispam/complain.php?user=" + shared::PercentEncode(address);
}

}  // namespace ui

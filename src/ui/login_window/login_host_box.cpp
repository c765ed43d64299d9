#include "ui/login_window/login_host_box.h"

#include "model/cache/accounts.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/string_util.h"
#include "ui/msgbox/msg_box.h"

namespace ui {
namespace {

// The main button, which Enter presses, gives nothing away.
constexpr int kRefuse = MsgBox::kYes, kAllow = MsgBox::kNo;

MsgBox* MakeBox(const std::string& address, const std::string& host, qx::LoginPurpose purpose) {
  const char* const question =
      purpose == qx::LoginPurpose::kMails ? "STRID_LOGIN_HOST_QUESTION" : "STRID_LOGIN_HOST_CALENDARS";
  auto* const box = new MsgBox;
  box->SetIconType(MsgBox::kIconWarning);
  box->SetTitleById("STRID_LOGIN_HOST");
  box->SetSubject(FormatString(GetStringById(question), address.c_str(), host.c_str()));
  box->SetButtonTexts("STRID_LOGIN_HOST_REFUSE", "STRID_LOGIN_HOST_ALLOW", "");
  return box;
}

}  // namespace

void AskForLoginHostModal(platform::WindowId owner, const std::string& address, const std::string& host,
                          qx::LoginPurpose purpose, std::function<void(bool may_have_login)> done) {
  MakeBox(address, host, purpose)->ShowModal(owner, [done = std::move(done)](int result) { done(result == kAllow); });
}

void AskForLoginHost(const std::string& address, const std::string& host, qx::LoginPurpose purpose,
                     std::function<void(bool may_have_login)> done) {
  MsgBox* const box = MakeBox(address, host, purpose);
  if (const cache::AccountInfoPtr account = cache::FindAccountByEmail(address)) {
    box->CloseOnAccountEvent(account->meta.id);
  }
  const auto answered = [done = std::move(done)](int result) {
    if (result == kAllow || result == kRefuse) done(result == kAllow);
  };
  box->Show(answered, platform::Show::kNoActivate);
}

}  // namespace ui

/*
 * Small helpers that the mail group windows share. They tell group addresses from others by the
 * domains in the service settings, look up the user's accounts and the portraits in the caches,
 * and open the common message boxes. The lookups keep no state of their own, so each call sees the
 * settings and the cache as they are now. QunWait is the exception: it holds a timer and the toast
 * that the timer may have opened.
 */
#include "ui/mail_qun/qun_util.h"

#include <algorithm>

#include "model/cache/account_cache.h"
#include "model/cache/cache_manager.h"
#include "model/cache/photo_cache.h"
#include "platform/base/ascii.h"
#include "shared/service_settings.h"
#include "ui/base/window_hooks.h"
#include "ui/framework/string_util.h"

namespace ui {
namespace {

std::string GetDomain(std::string_view address) {
  return platform::ToLowerAscii(address.substr(std::min(address.find('@') + 1, address.size())));
}

}  // namespace

std::string GetQunDomain() {
  const std::vector<std::string> domains = shared::GetServiceTexts("group_domains");
  if (domains.empty()) return "";
  return domains.front().starts_with('@') ? domains.front() : "@" + domains.front();
}

// An entry in the settings may be written with or without its leading '@', and the case of letters
// does not count. With no entries at all, no address is that of a group.
bool IsQunAddress(const std::string& address) {
  return std::ranges::any_of(shared::GetServiceTexts("group_domains"), [&](const std::string& domain) {
    return GetDomain(address) == (domain.starts_with('@') ? GetDomain(domain) : platform::ToLowerAscii(domain));
  });
}

int64_t FindMyAccount(const std::string& address) {
  const cache::AccountCache* const account = cache::GetCacheManager()->FindAccountCacheByUserName(address);
  return account ? account->GetAccountInfo()->meta.id : 0;
}

// The owner's address must be the login name of an account in this client, and that account must
// have Authentication set. An account that is merely present is not enough.
bool IsOwnQun(const entity::QunProfile& profile) {
  const cache::AccountCache* const account = cache::GetCacheManager()->FindAccountCacheByUserName(profile.OwnerEmail);
  return account && account->GetAccountInfo()->config.Authentication;
}

std::string GetQunAvatar(const std::string& address) {
  std::string url, large_url;
  cache::GetPhotoCache()->GetPhotoInfo(address, &url, &large_url);
  return url;
}

std::string FormatNamedAddress(const std::string& name, const std::string& address) {
  return FormatString("\"%s\"<%s>", name, address);
}

void ShowQunBox(WindowId owner, int icon, const char* text_id) {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById(text_id);
  box->SetIconType(icon);
  box->SetButtonTexts("STRID_OK", "", "");
  box->ShowModal(owner);
}

void AskQun(WindowId owner, const std::string& question, std::function<void()> yes) {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubject(question);
  box->SetIconType(MsgBox::kIconNone);
  box->SetButtonTexts("STRID_OK", "", "STRID_CANCEL");
  // Whatever other answer the box gives, the action is dropped without a word to the caller.
  box->ShowModal(owner, [yes = std::move(yes)](int answer) {
    if (answer == MsgBox::kYes) yes();
  });
}

void ShowCloudLogin(WindowId owner) {
  // The hook may be unset, and then nothing opens.
  if (const auto& show = GetWindowHooks().show_cloud_login_window) show(owner, {});
}

void QunWait::Start(Window* window) {
  constexpr int64_t kShownAfterMs = 500;
  // A second Start begins the delay anew and takes away a toast of the first. Work that ends after
  // 300 ms shows nothing; work of 800 ms shows the toast from about 500 ms on.
  Stop();
  delay_.Start(kShownAfterMs,
               [this, owner = window->GetHandle()] { toast_ = ShowModalToast(owner, ToastWindow::kIconBusy, ""); });
}

void QunWait::Stop() {
  // The timer callback holds a plain pointer to this object, so it has to be stopped before the
  // object goes; the destructor relies on that. The toast may have gone by itself, hence the test.
  delay_.Stop();
  if (ToastWindow* const toast = toast_.get()) toast->FadeOut();
  toast_ = {};
}

}  // namespace ui

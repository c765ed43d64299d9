#pragma once

// A refused login goes to PromptIfVerifyFailed, which asks once for all the work that fails with it; those that no work
// tells of, such as of polling, come to OnLoginRefused (engine/accounts/heard_logins.h). Whoever stores new
// servers or a new password calls StoreAccountServers; what waited for it starts at kVerified. Mails that were refused
// with the password leave then, also those of an earlier run, but only when the login for sending is a new one or has
// worked again.

#include <cstdint>
#include <string>

#include "entity/account.h"
#include "platform/window/window.h"
#include "shared/error.h"

// When the password of an account stops working: which errors say so, and what follows from a verification and from the
// user's answers. UI thread.
namespace ui {

bool IsLoginVerifyError(const entity::AccountKey& account, const shared::ErrorPtr& error);  // tells the observers, too
// False: the error is another. Else the account is marked, and the user is asked.
bool PromptIfVerifyFailed(const entity::AccountKey& account, const shared::ErrorPtr& error);

void OnLoginRefused(const entity::AccountMeta& account);  // unasked: the same, without taking the focus

void ShowVerifyFailedMsgBox(int64_t account, platform::Show how = platform::Show::kNormal);  // one for each account
// Another window asks for the same login, or has just been answered: the message box goes, and does not come meanwhile.
enum class LoginQuestion { kOpen, kAnswered };
void SetLoginAsked(int64_t account, LoginQuestion question);
void ReverifyAccount(int64_t account);  // opens the window that takes a new password
// Tries the stored login of an account that was activated or imported, once and unseen.
void LoginOrVerify(const entity::AccountMeta& account);

// The ends of verifications.
void OnAccountVerifyResult(const entity::AccountKey& account, const shared::ErrorPtr& error);

// The answer to the message box that tells of a refused login; 1 is its first button.
void OnVerifyFailedChoice(const entity::AccountInfo& account, int result);
bool SignsInWithOAuth(const entity::AccountConfig& config);

// How a QQ mail account gets its authorisation code: the user types it, or with any other value a web login brings it.
inline constexpr int kQQLoginByCode = 3;
int GetQQLoginSwitch();
void ShowQQWebReverifyWindow(const entity::AccountInfo& account);  // asks the switch first
void OnQQLoginSwitch(const entity::AccountInfo& account, int value);

}  // namespace ui

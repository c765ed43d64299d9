/*
 * Keeps one fault for each account that could not be reached and shows the bar for the first one
 * that counts. Results come in through the reach observer and the account events, DidReach changes
 * the map, and Update works out the bar and the next timer anew from it. A removed account is
 * treated like one that was reached.
 */
#include "ui/main_window/missing_mails_tip.h"

#include <algorithm>

#include "engine/accounts/heard_logins.h"
#include "model/cache/accounts.h"
#include "platform/base/time.h"
#include "protocol/base/error_meaning.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/string_util.h"
#include "ui/login_window/login_failure.h"
#include "ui/main_window/main_bottom_tips.h"
#include "ui/network/network_status_manager.h"

namespace ui {
namespace {

constexpr int64_t kShortBreakMs = 60'000;  // of a connection: it comes back by itself, and nobody need know

}  // namespace

MissingMailsTip::MissingMailsTip(MainBottomTips* tips) : tips_(tips) {
  accounts_.OnAccountRemoved = [this](const entity::AccountMeta& account) { DidReach(account.id, nullptr); };
  qx::SetReachObserver([this](int64_t account, const shared::ErrorPtr& error) { DidReach(account, error); });
}

MissingMailsTip::~MissingMailsTip() {
  // The observer holds a plain `this`, so it has to go before the object does.
  qx::SetReachObserver({});
}

void MissingMailsTip::DidReach(int64_t account, const shared::ErrorPtr& error) {
  if (!error || mail::MeaningOf(error) == mail::Meaning::kLoginRefused) {
    if (faults_.erase(account) == 0) return;
  } else {
    // try_emplace leaves an existing fault alone, so `since` stays at the first failure while the
    // error set below is the latest.
    const auto [fault, is_new] = faults_.try_emplace(account, error, platform::TicksMs());
    fault->second.error = error;
  }
  Update();
}

void MissingMailsTip::Update() {
  const bool offline = NetworkStatusManager::GetInstance()->GetConnectionState() == NetworkStatusManager::kOffline;
  int64_t next = kShortBreakMs;
  bool waits = false;
  const auto counts = [&](const auto& entry) {
    const Fault& fault = entry.second;
    if (mail::MeaningOf(fault.error) != mail::Meaning::kNoConnection) return true;
    // A connection fault that is 20 s old has 40,000 ms left; the timer takes the shortest such
    // rest.
    const int64_t left = fault.since + kShortBreakMs - platform::TicksMs();
    if (left > 0) next = std::min(next, left), waits = true;
    // While the client is offline a lost connection is passed over, however old; other errors have
    // counted above already.
    return left <= 0 && !offline;
  };
  const auto shown = std::ranges::find_if(faults_, counts);
  const cache::AccountMetaPtr account = shown == faults_.end() ? nullptr : cache::GetAccountMeta(shown->first);
  if (account) {
    const std::string reason = GetStringById(DescribeMissingMails(account->id, shown->second.error));
    auto* const label = dynamic_cast<Label*>(tips_->FindSubControl("lab_missing_mails"));
    if (label) label->SetText(FormatString(GetStringById("STRID_MAIN_MAILS_MISSING"), account->email, reason));
  }
  tips_->Show(MainBottomTips::kMissingMails, account != nullptr, true);
  waits ? lasts_.Start(next, [this] { Update(); }) : lasts_.Stop();
}

}  // namespace ui

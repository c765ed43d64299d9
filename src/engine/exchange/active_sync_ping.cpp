/*
 * Keeps a loop of waiting requests alive for one account. DoPing chooses the folders and has new
 * ones listed first, Send puts the request to the server, and DidPing turns the answer into the
 * next step: list what changed, fetch the folder list, or adjust the interval or the number of
 * folders. These paths come back to DoPing through GoOn or DelayDoPing, which both use the timer.
 * A failed sign-in ends the loop until Start is called.
 */
#include "engine/exchange/active_sync_ping.h"

#include <algorithm>

#include "engine/downlink/downlink_service.h"
#include "engine/exchange/exchange_account.h"
#include "engine/folders/folder_service.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "protocol/base/error_meaning.h"

namespace qx {
namespace {

constexpr int kPriority = 2, kFirstDelay = 10, kLongestDelay = 640;
constexpr size_t kMostFolders = 11;  // unless the server wants fewer

// The inbox first: some servers watch only a few.
std::vector<std::string> ChooseFolders(int64_t account, size_t most) {
  entity::Mailboxes mailboxes = cache::GetRemindMailboxes(account);
  std::erase_if(mailboxes, [](const entity::Mailbox& mailbox) { return mailbox.SyncState != entity::kOnServer; });
  if (mailboxes.empty()) mailboxes = cache::SelectMailboxes(account, {entity::kInbox}, true);
  // Stable, so that the other folders keep their order: DoPing compares the whole list with the
  // last one, and a mere change of order would make it name them all again.
  std::ranges::stable_partition(mailboxes, [](const auto& mailbox) { return mailbox.Type == entity::kInbox; });
  mailboxes.resize(std::min(mailboxes.size(), most));
  std::vector<std::string> ids;
  for (const entity::Mailbox& mailbox : mailboxes) ids.push_back(mailbox.Id);
  return ids;
}

// One folder that the server cannot list must not keep the news of the others away.
bool IsOfAllFolders(const shared::ErrorPtr& error) {
  if (!error || mail::IsSignInError(error)) return error != nullptr;
  const mail::Meaning meaning = mail::MeaningOf(error);
  const bool has_answered = mail::SourceOf(*error) == mail::ErrorSource::kExchange;
  // A lost connection concerns all folders only if the error did not come from Exchange itself;
  // otherwise the server is there and the next folder can be tried.
  return meaning == mail::Meaning::kLater || (meaning == mail::Meaning::kNoConnection && !has_answered);
}

}  // namespace

bool IsWatched(const entity::Mailbox& mailbox) {
  return std::ranges::count(ChooseFolders(mailbox.account_id, kMostFolders), mailbox.Id) > 0;
}

ActiveSyncPing::ActiveSyncPing(int64_t account) : account_(account), most_folders_(kMostFolders) {}

void ActiveSyncPing::Start() {
  // Comes first, so that no answer bound in an earlier round can step into the new one.
  weak_.Invalidate();
  timer_.Stop();
  turn_.reset();
  command_.reset();
  // With an empty list the next request differs from the last one and names its folders in full.
  // The error paths below clear it for the same reason.
  folders_.clear();
  retry_delay_ = kFirstDelay;
  quick_answers_ = 0;
  interval_ = kLongestInterval;
  DoPing();
}

void ActiveSyncPing::DoPing() {
  const as::ServerPtr server = GetExchangeServer(account_);
  // No timer is set here, nor when the command is unsupported, so the loop rests until the next
  // Start.
  if (!server) return;
  if (!(static_cast<uint32_t>(server->supported_command) & as::kPing)) {
    LOG(ERROR) << "Exchange.Ping is not supported by the server of account " << account_;
    return;
  }
  const std::vector<std::string> folders = ChooseFolders(account_, most_folders_);
  if (folders.empty()) {  // they come with the first list of folders
    LOG(ERROR) << "Exchange.No Subscribe folders!";
    return DelayDoPing();
  }
  // Of a folder that it has never listed a server tells nothing.
  std::set<std::string> unlisted(folders.begin(), folders.end());
  std::erase_if(unlisted, [this](const std::string& id) { return listed_.contains(id); });
  if (!unlisted.empty()) {
    // Noted before the listing has run, so that one folder that cannot be listed does not bring
    // DoPing back here each time. DidBringIntoStep clears the set when the fault concerns all
    // folders.
    listed_.insert(unlisted.begin(), unlisted.end());
    return BringIntoStep(std::move(unlisted));
  }
  as::PingRequestSerializer command;
  command.heartbeat_interval = interval_;
  if (folders != folders_) {  // else it knows them from the last time
    for (const std::string& id : folders) command.folders.push_back({id});
  }
  folders_ = folders;
  constexpr const char* kPing = "Ping";  // no folder's id
  // The turn is for a key of its own, not for the watched folders, so those can be listed while
  // the request waits for its answer.
  AccountTurns::GetInstance()->Wait(account_, {kPing}, false, weak_.Bind([this, command](AccountTurns::Turn turn) {
    turn_ = std::move(turn);
    Send(command);
  }));
}

// Nobody else speaks while the server takes it in.
void ActiveSyncPing::Send(const as::PingRequestSerializer& command) {
  constexpr int64_t kBeginMs = 300;
  timer_.Start(kBeginMs, [this] { turn_.reset(); });
  started_at_ = platform::TicksMs();
  command_ = std::make_unique<ExchangeCommand>();
  command_->Run(account_, command,
                weak_.Bind([this](const std::shared_ptr<as::PingResponse>& answer, const shared::ErrorPtr& error) {
                  // An answer may come before the timer fires. The listing that follows needs a
                  // turn of its own, so this one must not be held any longer.
                  turn_.reset();
                  DidPing(answer, error);
                }));
}

void ActiveSyncPing::DidPing(const std::shared_ptr<as::PingResponse>& answer, const shared::ErrorPtr& error) {
  enum Status { kExpired = 1, kChanges = 2, kInterval = 5, kTooManyFolders = 6, kFoldersChanged = 7 };
  constexpr int64_t kQuickMs = 1000;
  if (error) {
    LOG(WARNING) << "Exchange.Ping of account " << account_ << " failed: " << error;
    folders_.clear();
    if (mail::IsSignInError(error)) return;  // the next login that works starts it again
    // The interval is shortened only when the answer was lost. If the request had waited for a
    // while, the next one goes out without the growing delay.
    return mail::IsAnswerLost(*error) && ShortenInterval() ? GoOn() : DelayDoPing();
  }
  LOG(INFO) << "Exchange.Ping returned with status : " << answer->status;
  // Counts answers in a row that came in under a second; one slower answer sets it back to zero.
  // GoOn slows down by this count.
  quick_answers_ = platform::TicksMs() - started_at_ < kQuickMs ? quick_answers_ + 1 : 0;
  switch (answer->status) {
    case kExpired:
      retry_delay_ = kFirstDelay;
      return GoOn();
    case kChanges: {
      // Keeps only folders that were watched. If none is left, BringIntoStep goes straight on to
      // the next request.
      std::set<std::string> changed(folders_.begin(), folders_.end());
      std::erase_if(changed,
                    [&](const std::string& id) { return std::ranges::count(answer->changed_folders, id) == 0; });
      retry_delay_ = kFirstDelay;
      return BringIntoStep(std::move(changed));
    }
    case kInterval: {
      constexpr int kMost = 3540;  // that the protocol knows
      const int wanted = std::min(answer->heartbeat_interval, kMost);
      LOG(ERROR) << "Exchange.Invalid heartbeat interval: " << interval_;
      folders_.clear();
      // The same interval again would bring the same answer, so this waits. Otherwise, with 900
      // sent and 480 wanted, the next request goes out with 480.
      if (wanted <= 0 || wanted == interval_) return DelayDoPing();
      interval_ = wanted;
      return GoOn();
    }
    case kTooManyFolders: {
      // At least one less than before, whatever limit the server names, but not below one: 11
      // folders with a limit of 6 give 6, with no limit 10, and a single folder stays 1.
      const size_t fewer = std::max<size_t>(folders_.size(), 2) - 1;
      most_folders_ = answer->max_folders > 0 ? std::min(fewer, static_cast<size_t>(answer->max_folders)) : fewer;
      return DelayDoPing();
    }
    case kFoldersChanged:
      folders_.clear();
      return SyncFolders(account_, kPriority,
                         weak_.Bind([this](int64_t, const entity::Mailboxes&, const shared::ErrorPtr& fault) {
                           DidSyncFolders(fault);
                         }));
    default:
      folders_.clear();
      return DelayDoPing();
  }
}

// A relay on the way may end requests that wait for long. True: it has let this one wait for a while.
bool ActiveSyncPing::ShortenInterval() {
  constexpr int kShortest = 10, kShortestUnseen = 120;  // a server that is down refuses at once, too
  const auto lasted = static_cast<int>((platform::TicksMs() - started_at_) / 1000);
  const bool has_waited = lasted > kShortest;
  // Lost after 400 seconds, an interval of 900 becomes 300. Lost after 2 seconds, it becomes 450,
  // then 225, then 120 and stays there; one that is already below 120 is not raised.
  interval_ = has_waited ? std::max(kShortest, std::min(interval_, lasted * 3 / 4))
                         : std::min(interval_, std::max(kShortestUnseen, interval_ / 2));
  return has_waited;
}

void ActiveSyncPing::BringIntoStep(std::set<std::string> changed) {
  if (changed.empty()) return DidBringIntoStep(nullptr);
  // Takes one folder out and hands the rest on through the callback, so the folders are listed one
  // after the other. One that the cache does not know is passed over.
  const std::string id = changed.extract(changed.begin()).value();
  const entity::Mailbox mailbox = cache::GetMailboxById(account_, id);
  if (mailbox.Id.empty()) return BringIntoStep(std::move(changed));
  qx::BringIntoStep(mailbox, kPriority, weak_.Bind([this, changed](const shared::ErrorPtr& error) {
    IsOfAllFolders(error) ? DidBringIntoStep(error) : BringIntoStep(changed);
  }));
}

void ActiveSyncPing::DidBringIntoStep(const shared::ErrorPtr& error) {
  if (error) {
    // Some folders may not have been reached, so the next DoPing lists all chosen ones again
    // before it waits at the server.
    listed_.clear();
    return DelayDoPing();
  }
  GoOn();
}

void ActiveSyncPing::DidSyncFolders(const shared::ErrorPtr& error) {
  LOG(INFO) << "Exchange.DidSyncFolder of account " << account_ << ", continue Ping" << (error ? " later" : "");
  error ? DelayDoPing() : GoOn();
}

// A server that does not wait, or tells of changes while there are none, must not be asked without end.
void ActiveSyncPing::GoOn() {
  // The first two quick answers cost no pause, the third to the nineteenth one second, and later
  // ones thirty.
  Wait(quick_answers_ < 3 ? 0 : quick_answers_ < 20 ? 1000 : 30'000);
}

void ActiveSyncPing::DelayDoPing() {
  LOG(INFO) << "Exchange.DoPing delay after " << retry_delay_ << " seconds";
  // Waits with the present value and doubles it afterwards: 10, 20, 40 and so on up to 640
  // seconds. An expired wait, reported changes or Start set it back to 10.
  Wait(int64_t{1000} * retry_delay_);
  retry_delay_ = std::min(2 * retry_delay_, kLongestDelay);
}

void ActiveSyncPing::Wait(int64_t ms) {
  timer_.Start(ms, [this] { DoPing(); });
}

}  // namespace qx

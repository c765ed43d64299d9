/*
 * Runs the contact synchronisation of one account as a chain of steps, in which the callback of
 * one starts the next: token, upload, download, a second upload if there is cause, then the
 * company's book. A run ends in Finish, which tells the problem and answers all who wait. The
 * scheduler holds the running flow of each account, so that a call during a run joins it, and
 * remembers problems and marks for a restore. The static service functions are the way in from
 * outside and reach the scheduler through FlowManager.
 */
#include "engine/contacts/sync_contact_flow.h"

#include "engine/contacts/address_books.h"
#include "engine/contacts/enterprise_book.h"
#include "engine/contacts/find_contact_server.h"
#include "engine/frame/flow_manager.h"
#include "engine/usage/perf_stat.h"
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/lookup/access_token.h"
#include "model/notify/notification_center.h"
#include "model/settings/services.h"
#include "platform/base/log.h"
#include "protocol/cloud/token_registry.h"
#include "shared/thread_manager.h"

namespace qx {
namespace {

constexpr uint32_t kNoAnswer = -1, kUnauthorized = 401;

}  // namespace

void SyncContactFlow::Start(DoneCallback done) {
  // Queued before the check, so that one who joins a run is answered by its Finish too; only the
  // first call starts the steps.
  callbacks_.push_back(std::move(done));
  if (std::exchange(started_, true)) return;
  LOG(INFO) << "Contact sync account_id " << account_id_ << " start.";
  DoGetToken();
}

void SyncContactFlow::DoGetToken() {
  if (account_id_ == kLocalBook) {
    const cloud::CloudContext* const cloud = protocol::TokenRegistry::GetInstance()->GetQunService()->GetContext();
    if (!cache::GetAppCloudCache()->HasAnyBinding() || !cloud || cloud->token.empty()) {
      return Finish(shared::MakeLogicError(0, "qx::SyncContactFlow", "No cloud account."));
    }
    cloud_ = *cloud;
    return DoUplink();
  }
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account_id_);
  if (!config) return Finish(MakeNoAccountError("qx::SyncContactFlow"));
  // Accounts without a token go on with the user name and password that MakeContext adds.
  if (!UsesAccessToken(*config) || !cache::HasContactServer(account_id_)) return DoUplink();
  GetAccessToken(*config, weak_.Bind([this](const std::string& token, bool refused) {
    if (!token.empty()) {
      access_token_ = token;
      return DoUplink();
    }
    LOG(WARNING) << "Contact sync account " << account_id_ << " access token empty.";
    constexpr char kDomain[] = "qx::SyncContactFlow", kText[] = "No access token.";
    // A refusal becomes a logic error, which FindProblem shows as kLogin; anything else carries -1
    // and shows as kNoAnswer. Either way the run ends before its first upload.
    Finish(refused ? shared::MakeLogicError(0, kDomain, kText) : shared::MakeNetError(-1, kDomain, kText));
  }));
}

// Runs at most twice. The first time uplinked_again_ is false: cards that are new to the server
// wait, and the downlink follows. The second time they go too, and the company's book is next. The
// context is made anew, since the downlink may have found and saved a path in between.
void SyncContactFlow::DoUplink() {
  const auto context = MakeContext(false);
  uplink_ = std::make_unique<SyncUplinkContactFlow>(context, uplinked_again_, [this](const shared::ErrorPtr& error) {
    refused_ = uplink_->refused();
    // The error of the first uplink is not kept: the downlink asks the same server next and brings
    // its own if the trouble lasts.
    if (!uplinked_again_) return DoDownlink(false);
    if (!first_error_) first_error_ = error;
    DoEnterpriseDownlink();
  });
  uplink_->Start();
}

void SyncContactFlow::DoDownlink(bool enterprise) {
  // This can replace the personal downlink while its callback is still running; that works because
  // its Finish calls a copy of done_.
  downlink_ = std::make_unique<SyncDownlinkContactFlow>(
      MakeContext(enterprise), [this, enterprise](const shared::ErrorPtr& error) { DidDownlink(enterprise, error); });
  downlink_->Start();
}

void SyncContactFlow::DidDownlink(bool enterprise, const shared::ErrorPtr& error) {
  if (!first_error_) first_error_ = error;
  if (enterprise) {
    // An error does not prevent this: some cards may have been stored before it.
    if (downlink_->changed_any()) RebuildEnterpriseBook(account_id_);
    return Finish(first_error_);
  }
  lost_ = downlink_->lost();
  // A server that answers, but cannot list its cards, gets new ones nevertheless: it may never be able to.
  const bool is_away = error && (error->code == kNoAnswer || error->code == kUnauthorized);
  // With one new contact here and no change there, CallsForUplink() is false but has_left_any() is
  // true, so the uplink runs again. A listing that fails with 403 does not prevent that; 401 does.
  if (is_away || !(downlink_->CallsForUplink() || uplink_->has_left_any())) return DoEnterpriseDownlink();
  // Set before the call: it lets new cards go and leads the callback on to the company's book.
  // Without it uplink and downlink would follow each other without end.
  uplinked_again_ = true;
  DoUplink();
}

void SyncContactFlow::DoEnterpriseDownlink() {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account_id_);
  const bool has_book = config && config->EPContactConfig && !config->EPContactConfig->host.empty();
  // Without a book the downlink runs all the same: its host is empty, so it ends at once without
  // an error, and DidDownlink finishes the run.
  if (!has_book || !LogInToEnterpriseBook) return DoDownlink(true);
  LogInToEnterpriseBook(account_id_, weak_.Bind([this](bool ready) {
    if (!ready) LOG(WARNING) << "Contact downlink enterprise contacts failure.";
    DoDownlink(true);
  }));
}

// Only one problem is shown, the gravest first: an error hides lost cards, and these hide a
// refused one. With no error, 12 lost cards and contact 7 refused, the result is kLostCards with
// 12.
ContactSyncProblem SyncContactFlow::FindProblem(const shared::ErrorPtr& error) const {
  const bool no_token = error && error->category == shared::Error::kLogic;
  if (error && (no_token || error->code == kUnauthorized)) {
    if (account_id_ == kLocalBook) return {};  // the cloud account itself asks for a new login
    return {.kind = ContactSyncProblem::kLogin};
  }
  if (error) return {.kind = error->code == kNoAnswer ? ContactSyncProblem::kNoAnswer : ContactSyncProblem::kOther};
  if (lost_ > 0) return {.kind = ContactSyncProblem::kLostCards, .cards = lost_};
  if (refused_ > 0) return {.kind = ContactSyncProblem::kRefusedCard, .contact = refused_};
  return {};
}

void SyncContactFlow::Finish(const shared::ErrorPtr& error) {
  // An abort and a step that ends later can both come here; the callers are answered once.
  if (completed()) return;
  // An account that is gone has no problem to show, whatever the error says.
  const bool is_there = account_id_ == kLocalBook || cache::GetAccount(account_id_);
  // Told before the callbacks run, so that a caller who looks at GetProblems() finds the state of
  // this run.
  tell_problem_(is_there ? FindProblem(error) : ContactSyncProblem());
  uplink_.reset();
  downlink_.reset();
  for (const DoneCallback& done : std::exchange(callbacks_, {})) done(error);
  if (const auto account = cache::GetAccount(account_id_)) {
    PerfStat::GetInstance()->RecordContactSync(account->meta.email, error != nullptr);
  }
  Complete();
}

// Without a server the host is empty, and every step ends at once.
std::shared_ptr<const ContactSyncContext> SyncContactFlow::MakeContext(bool enterprise) const {
  // Read from the settings at each step, so that a later step sees the path and the tag that an
  // earlier one saved.
  ContactSyncParam param = {.account_id = account_id_,
                            .enterprise = enterprise,
                            .access_token = access_token_,
                            .cloud = cloud_,
                            .restore = restore_};
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account_id_);
  std::shared_ptr<const entity::ContactConfig> server;
  if (config) {
    server = enterprise ? config->EPContactConfig : config->ContactConfig;
    param.user = config->GetUserName();
    param.password = config->GetPassword();
  } else if (account_id_ == kLocalBook && !enterprise) {
    server = cache::GetAppCloudCache()->GetContactSettings();
  }
  if (server) {
    param.https = server->ssl;
    // A host kept as "name//" becomes "name"; one of slashes alone becomes empty, and so counts as
    // no server.
    param.host = server->host;
    while (param.host.ends_with('/')) param.host.pop_back();
    param.path = server->path;
    param.ctag = server->ctag;
  }
  return std::make_shared<ContactSyncContext>(param);
}

void SyncContactFlowScheduler::Sync(int64_t account, DoneCallback done) {
  SyncContactFlow* flow = flows_.Find(account);
  if (!flow) {
    const auto tell_problem = [this, account](const ContactSyncProblem& problem) { SetProblem(account, problem); };
    // Only a run that starts here takes the restore mark, and uses it up; when a call joins a run,
    // the mark waits for the next one.
    flow = flows_.Add(account, std::make_shared<SyncContactFlow>(account, restored_.erase(account) > 0, tell_problem));
  }
  flow->Start(std::move(done));
}

void SyncContactFlowScheduler::DelaySync(int64_t account) {
  constexpr int64_t kDelayMs = 5000;
  // Each call sets the delay anew: with changes at 0 and 3 seconds the run starts at 8.
  delayed_[account].Start(kDelayMs, [this, account] {
    // A run that is under way may have read the changes already.
    if (flows_.Find(account)) return DelaySync(account);
    SyncContactService::SyncAccount(account, [account](const shared::ErrorPtr& error) {
      if (error && account == kLocalBook) GetServices().cloud->SyncSettings();  // which goes on until it can be reached
    });
  });
}

void SyncContactFlowScheduler::Restore(int64_t account) {
  restored_.insert(account);
}

void SyncContactFlowScheduler::Stop(int64_t account) {
  // The timer goes first, so that it cannot start a new run for an account that is being stopped.
  delayed_.erase(account);
  flows_.AbortAccount(account, MakeNoAccountError("qx::SyncContactFlow"));
  restored_.erase(account);
  // Last, because the Finish of the aborted run may still report a problem while the account can
  // be found.
  SetProblem(account, {});
}

void SyncContactFlowScheduler::SetProblem(int64_t account, const ContactSyncProblem& problem) {
  const auto known = problems_.find(account);
  // No entry means kNone, so a run without trouble changes nothing and observers are left alone.
  // From 12 lost cards to 11 is a change, since the whole problem is compared.
  if (problem == (known == problems_.end() ? ContactSyncProblem() : known->second)) return;
  problems_[account] = problem;
  if (problem.kind == ContactSyncProblem::kNone) problems_.erase(account);
  notify::ContactsNotification::GetList()->Notify(&notify::ContactsNotification::Observer::OnContactsChanged);
}

void SyncContactService::SyncAccount(int64_t account, DoneCallback done) {
  const auto complete = [account, done = std::move(done)](const shared::ErrorPtr& error) {
    if (error) LOG(WARNING) << "Sync contacts account " << account << " error " << shared::ToText(error);
    if (done) done(error);
  };
  FlowManager::GetInstance()->Get<SyncContactFlowScheduler>()->Sync(account, complete);
}

void SyncContactService::SyncLater(const std::set<int64_t>& accounts) {
  for (const int64_t account : accounts) {
    const bool has_server =
        account == kLocalBook ? cache::GetAppCloudCache()->HasAnyBinding() : cache::HasContactServer(account);
    // Without a server there is nothing to wait for, and no timer is kept.
    if (has_server) FlowManager::GetInstance()->Get<SyncContactFlowScheduler>()->DelaySync(account);
  }
}

void SyncContactService::SyncLater(const StoredContacts& changed) {
  std::set<int64_t> accounts;
  for (const ContactInfoPtr& contact : changed.contacts) accounts.insert(contact->contact.AccountId);
  for (const GroupInfoPtr& group : changed.groups) accounts.insert(group->account_id);
  SyncLater(accounts);
}

const std::map<int64_t, ContactSyncProblem>& SyncContactService::GetProblems() {
  return FlowManager::GetInstance()->Get<SyncContactFlowScheduler>()->problems();
}

void SyncContactService::RestoreAndSync(int64_t account, DoneCallback done) {
  auto* const scheduler = FlowManager::GetInstance()->Get<SyncContactFlowScheduler>();
  // Marked before Sync: if no run is under way, the one that starts takes the mark at once;
  // otherwise it is left for the run below.
  scheduler->Restore(account);
  // One that runs already may have listed the server before.
  scheduler->Sync(account, [account, done = std::move(done)](const shared::ErrorPtr&) {
    // Finish calls this before Complete(), when a direct call could still join the run that is
    // ending. The error of the first run is dropped; `done` hears of the second.
    shared::PostTaskToMain([=] { SyncAccount(account, done); });
  });
}

void SyncContactService::Stop(int64_t account) {
  FlowManager::GetInstance()->Get<SyncContactFlowScheduler>()->Stop(account);
}

void SyncContactService::FindServerAndSync(int64_t account, DoneCallback done, bool anew) {
  // The search hands over no result: the synchronisation follows whether or not it found a server.
  FindContactServer(account, anew, [account, done = std::move(done)] { SyncAccount(account, done); });
}

}  // namespace qx

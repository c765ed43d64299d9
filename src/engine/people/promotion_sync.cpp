/*
 * Runs the requests that keep the promotion lists in step with the service, one flow per kind of
 * request and account. The scheduler finds or creates the flow, Start queues the callback and
 * begins the work if none is running, and each path through DoSync has to end in Finish, which
 * answers everybody who waits. The flows keep no lists themselves: they read keys and lists from
 * PromotionFilter and store the answers there. User flows first find out who asks, then download,
 * and the uplink uploads after that.
 */
#include "engine/people/promotion_sync.h"

#include "engine/people/promotion_filter.h"
#include "model/cache/accounts.h"
#include "model/notify/notification_center.h"
#include "platform/base/log.h"
#include "protocol/rorav/token_manager.h"
#include "protocol/services/promotion_call.h"

namespace qx {
namespace {

using rorav::PromotionCall;

PromotionFilter* Filter() {
  return PromotionFilter::GetInstance();
}

// Null: all went well.
shared::ErrorPtr ToError(const xqp::JsonResult& result, const char* what) {
  if (result.success) return nullptr;
  LOG(ERROR) << "DidSync: " << what << " fail, code " << result.error_code;
  return shared::MakeNetError(static_cast<uint32_t>(result.error_code), "Net", result.error_message);
}

void TellListChanged(int64_t account) {
  notify::MailNotification::GetList()->Notify(&notify::MailNotification::Observer::OnPromotionListChanged, account);
}

// The rule and the system lists apply to every account, so a change in them is told for each one.
void TellAllListsChanged() {
  for (const int64_t account : cache::GetAccountIds()) TellListChanged(account);
}

class SyncPromotionRuleFlow final : public SyncPromotionFlow {
  void DoSync() override {
    const std::string key = Filter()->GetRuleSyncKey();
    PromotionCall::GetRules(key, weak_.Bind([this, key](const std::shared_ptr<rorav::GetRulesResult>& answer) {
      const shared::ErrorPtr error = ToError(*answer, "Sync rule");
      // The key that was sent is compared with the version that came back. If "7" was sent and "7"
      // or nothing returns, the stored rule stays and nobody is notified.
      if (!error && !answer->version.empty() && answer->version != key) {
        Filter()->SetRule(answer->version, answer->rules);
        TellAllListsChanged();
      }
      // Comes after storing, so that a waiting caller already finds the new rule in the filter.
      Finish(error);
    }));
  }
};

class SyncPromotionSysListFlow final : public SyncPromotionFlow {
  void DoSync() override {
    const std::string key = Filter()->GetSysListSyncKey();
    const auto store = [this, key](const std::shared_ptr<rorav::SysFilterDatasResult>& answer) {
      const shared::ErrorPtr error = ToError(*answer, "Sync sys list");
      if (!error && !answer->version.empty() && answer->version != key) {
        Filter()->SetSysLists(answer->version,
                              {answer->common_domains, answer->subjects, answer->domains, answer->senders});
        TellAllListsChanged();
      }
      Finish(error);
    };
    PromotionCall::GetSysFilterDatas(key, weak_.Bind(store));
  }
};

// For one account, which proves itself where its mail is the maker's own.
class SyncPromotionUserFlow : public SyncPromotionFlow {
 public:
  explicit SyncPromotionUserFlow(int64_t account) : account_(account) {}

 protected:
  // Fills `user_` and goes on to DoAsk, either at once or when the login has answered. Each
  // failure ends the flow here, so DoAsk can rely on a filled `user_`.
  void FindUser() {
    const cache::AccountInfoPtr account = cache::GetAccount(account_);
    if (!account) return Finish(shared::MakeLogicError(0, "Logical", "Account not exist"));
    user_.uid = account->meta.email;
    const auto& login = account->config.RoravServerConfig;
    // Without a login configuration the mail address alone identifies the user; `main_uid` and
    // `session` keep their defaults.
    if (!login) return DoAsk();
    const auto use = [this](const rorav::TokenInfoPtr& token, const shared::ErrorPtr& error) {
      // The error is tested first, since the token is read only when there is none. A token with
      // an empty cookie counts as a failed login.
      if (error || token->brln_sess_cookie.empty()) {
        return Finish(error ? error : rorav::MakeInvalidSessionError("the token lacks a value"));
      }
      user_.main_uid = token->user;
      user_.session = token->brln_sess_cookie;
      DoAsk();
    };
    rorav::TokenManager::GetInstance()->Login(account_, login->user, login->pass, weak_.Bind(use));
  }
  virtual void DoAsk() = 0;

  // A failed request ends the flow and `then` is not called. An answer that is unauthorised or has
  // no version is only logged and still handed on, so `then` must check it with IsNew before using
  // its lists.
  void DownloadLists(std::function<void(const rorav::UserFilterDatasResult& answer)> then) {
    PromotionCall::GetUserFilterDatas(
        Filter()->GetSysListSyncKey(), Filter()->GetUserDownSyncKey(account_), user_,
        weak_.Bind([this, then = std::move(then)](const std::shared_ptr<rorav::UserFilterDatasResult>& answer) {
          if (const auto error = ToError(*answer, "Sync user list downlink")) return Finish(error);
          if (!answer->authorised) LOG(WARNING) << "DidSync: authRes=false.";
          if (answer->version.empty()) LOG(WARNING) << "Server result without [ver].";
          then(*answer);
        }));
  }
  // Reads the stored key when the answer is there, not when the request was sent, so a version
  // that was stored in between is not merged a second time.
  bool IsNew(const rorav::UserFilterDatasResult& answer) const {
    return answer.authorised && !answer.version.empty() && answer.version != Filter()->GetUserDownSyncKey(account_);
  }

  const int64_t account_;
  rorav::PromotionUser user_;
};

class SyncPromotionUserDownlinkFlow final : public SyncPromotionUserFlow {
  using SyncPromotionUserFlow::SyncPromotionUserFlow;

  void DoSync() override {
    // A flag that is not empty means that changes of the user still wait for their upload; the
    // flow then ends with an error before any request is made.
    if (Filter()->GetUserUpSyncFlag(account_).empty()) return FindUser();
    LOG(WARNING) << "DoSync: User list haven't uplink.";
    Finish(shared::MakeLogicError(0, "Logical", ""));
  }

  // What the user has said meanwhile counts, and goes to the service with the next run.
  void DoAsk() override {
    DownloadLists([this](const rorav::UserFilterDatasResult& answer) {
      if (IsNew(answer) && Filter()->MergeUserLists(account_, answer.version, answer.white, answer.black)) {
        TellListChanged(account_);
      }
      Finish(nullptr);
    });
  }
};

// The service takes whole lists. What another computer has sent since the last time must not be lost by that, so they
// are fetched first.
class SyncPromotionUserUplinkFlow final : public SyncPromotionUserFlow {
  using SyncPromotionUserFlow::SyncPromotionUserFlow;

  // With nothing to upload this succeeds without a request, and Finish runs while Start is still
  // on the stack.
  void DoSync() override { Filter()->GetUserUpSyncFlag(account_).empty() ? Finish(nullptr) : FindUser(); }

  void DoAsk() override {
    DownloadLists([this](const rorav::UserFilterDatasResult& answer) {
      if (IsNew(answer) && Filter()->MergeUserLists(account_, answer.version, answer.white, answer.black)) {
        TellListChanged(account_);
      }
      // Uploads even if the download brought nothing new, because the user's own changes are still
      // waiting.
      DoUpload();
    });
  }

  void DoUpload() {
    PromotionFilter::Addresses white, black;
    Filter()->GetUserLists(account_, &white, &black);
    // Remembers which state of the lists is being sent. If the flag was "a" here and is "b" when
    // the answer comes, the user has made another change meanwhile; "b" then stays and that change
    // waits for the next upload.
    const std::string flag = Filter()->GetUserUpSyncFlag(account_);
    const auto finish = [this, flag](const std::shared_ptr<rorav::UpdateUserFilterDatasResult>& answer) {
      const shared::ErrorPtr error = ToError(*answer, "Sync user list uplink");
      if (!error && !answer->authorised) LOG(WARNING) << "DidSync: authRes=false.";
      const bool is_last = Filter()->GetUserUpSyncFlag(account_) == flag;
      if (!error && answer->authorised && is_last) Filter()->SetUserUpSyncFlag(account_, "");
      Finish(error);
    };
    PromotionCall::UpdateUserFilterDatas(user_, white, black, weak_.Bind(finish));
  }
};

}  // namespace

void SyncPromotionFlow::Start(DoneCallback done) {
  // Queued before DoSync, which may finish at once and must find the callback. Only the first in
  // the queue starts the work; later ones just wait for its answer.
  waiting_.push_back(std::move(done));
  if (waiting_.size() == 1) DoSync();
}

void SyncPromotionFlow::Finish(const shared::ErrorPtr& error) {
  // Empties the member before anyone is called, so that a callback which calls Start again finds
  // an empty queue and begins a new run. The loop below works on the local list alone.
  const std::vector<DoneCallback> waiting = std::exchange(waiting_, {});
  Complete();  // first: who is told may ask again
  for (const DoneCallback& done : waiting) {
    if (done) done(error);
  }
}

template <class Flow>
void SyncPromotionFlowScheduler::Sync(Flows* flows, int64_t account, DoneCallback done) {
  SyncPromotionFlow* flow = flows->Find(account);
  // Flows for one account take its id in their constructor; those for everybody are made without
  // arguments.
  if constexpr (std::is_constructible_v<Flow, int64_t>) {
    if (!flow) flow = flows->Add(account, std::make_shared<Flow>(account));
  } else {
    if (!flow) flow = flows->Add(account, std::make_shared<Flow>());
  }
  flow->Start(std::move(done));
}

void SyncPromotionFlowScheduler::SyncRule(DoneCallback done) {
  Sync<SyncPromotionRuleFlow>(&for_all_rule_, 0, std::move(done));
}

void SyncPromotionFlowScheduler::SyncSysList(DoneCallback done) {
  Sync<SyncPromotionSysListFlow>(&for_all_lists_, 0, std::move(done));
}

void SyncPromotionFlowScheduler::SyncUserDownlink(int64_t account, DoneCallback done) {
  Sync<SyncPromotionUserDownlinkFlow>(&downlinks_, account, std::move(done));
}

void SyncPromotionFlowScheduler::SyncUserUplink(int64_t account, DoneCallback done) {
  Sync<SyncPromotionUserUplinkFlow>(&uplinks_, account, std::move(done));
}

// The upload goes first because the downlink refuses to run while changes wait. If the upload
// fails, its error is the answer and no download follows. A change made during the upload leaves
// the flag set, and then the downlink's refusal is what the caller gets.
void SyncPromotionFlowScheduler::SyncUserLists(int64_t account, DoneCallback done) {
  SyncUserUplink(account, [this, account, done = std::move(done)](const shared::ErrorPtr& error) {
    if (!error) return SyncUserDownlink(account, done);
    if (done) done(error);
  });
}

void SyncPromotionFlowScheduler::OnAccountEvent(const entity::AccountMeta& account) {
  // The rule and system list flows belong to no account and run on. The error also keeps a waiting
  // SyncUserLists from going on to its download.
  for (Flows* flows : {&uplinks_, &downlinks_}) {
    flows->AbortAccount(account.id, MakeNoAccountError("SyncPromotionFlowScheduler"));
  }
}

}  // namespace qx

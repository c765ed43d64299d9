#include "engine/cloud/cloud_service.h"

#include "engine/cloud/cloud_lifespan.h"
#include "engine/cloud/cloud_login.h"
#include "engine/cloud/cloud_syncer.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/notify/notification_center.h"
#include "platform/base/exit_manager.h"
#include "platform/system/system_info.h"
#include "protocol/base/error_meaning.h"
#include "protocol/cloud/cloud_bodies.h"
#include "protocol/cloud/token_registry.h"
#include "protocol/services/mail_promotion.h"

namespace qx {
namespace {

using shared::Json;
using namespace xqp::cloud;

void TellBindingsChanged() {
  notify::CloudNotification::GetList()->Notify(&notify::CloudNotification::Observer::OnCloudBindingsChanged);
}

// `read` is one of the readers of cloud_replies.h.
template <class T>
void Ask(cloud::CommandKind kind, const std::string& body, bool (*read)(const Json&, T*),
         CloudService::Callback<T> callback) {
  protocol::TokenRegistry::GetInstance()->GetTavikService()->CreateCommand(kind).Execute(
      body, [read, callback = std::move(callback)](const cloud::CloudCommandResult& result) {
        T answer{};
        const bool readable = !result.error && read(result.body, &answer);
        if (callback) callback(result.error || readable ? result.error : cloud::MakeCloudError(-1), answer);
      });
}

void Tell(cloud::CommandKind kind, const std::string& body, DoneCallback done) {
  protocol::TokenRegistry::GetInstance()->GetTavikService()->CreateCommand(kind).Execute(
      body, [done = std::move(done)](const cloud::CloudCommandResult& result) {
        if (done) done(result.error);
      });
}

bool ParseMuid(const Json& body, std::string* muid) {
  SyncTagMuid result;
  const bool readable = ParseSyncTagMuidResult(body, &result);
  *muid = result.muid;
  return readable;
}

bool ParseInfo(const Json& body, CloudSettings* settings) {
  const Json* const info = body.FindPath("data.global.cloudInfo");
  settings->relate_emails = cache::GetAppCloudCache()->GetRelateEmails();  // unless it names others
  return info && ParseCloudSettingsResult(*info, settings);
}

// An account to which the user was not logged in has a token by now. muid "": it has got no name.
void BeginAccount(const std::string& muid, DoneCallback done) {
  cloud::CloudContext* const context = protocol::TokenRegistry::GetInstance()->GetTavikService()->GetContext();
  const cloud::CloudContext login = *context;
  CloudLifespan::GetInstance()->LeaveAccount(muid, [muid, done = std::move(done)](bool left) {
    if (left) cache::GetAppCloudCache()->SetCloudId(muid);
    done(left ? nullptr : shared::MakeDatabaseError(0, "qx::CloudService", "The former login was not forgotten."));
  });
  SetCloudToken(login.token);
  context->cookies = login.cookies;
}

bool IsBound(const std::string& account) {
  constexpr int kKinds[] = {cache::CloudBinding::kMobile, cache::CloudBinding::kWeixin, cache::CloudBinding::kQQ,
                            cache::CloudBinding::kWeibo};
  return std::ranges::any_of(kKinds,
                             [&](int kind) { return cache::GetAppCloudCache()->GetBinding(kind).openid == account; });
}

// Whoever proves a login while he is logged in adds it to his account.
struct Proof {
  static Proof* GetInstance() { return platform::Lazy<Proof>::Get(); }
  bool is_further_login = false;
};

void DidBind(const std::string& account, const std::string& muid, DoneCallback done) {
  cache::AppCloudCache* const cloud = cache::GetAppCloudCache();
  // One that was rebuilt has got no name: it is known by its logins.
  const bool is_named = !muid.empty() && !cloud->GetCloudId().empty();
  const bool is_same =
      is_named ? muid == cloud->GetCloudId() : IsBound(account) || Proof::GetInstance()->is_further_login;
  if (!cloud->HasAnyBinding() || !is_same) return BeginAccount(muid, std::move(done));
  if (!muid.empty()) cloud->SetCloudId(muid);
  SetCloudToken(protocol::TokenRegistry::GetInstance()->GetTavikService()->GetContext()->token);
  done(nullptr);
}

}  // namespace

void CloudService::SendSMS(const std::string& mobile, DoneCallback done) {
  Tell(cloud::kSendSms, BuildMobileBody(mobile), std::move(done));
}

void CloudService::VerifySMS(const std::string& mobile, const std::string& code, const Addresses& emails,
                             Callback<xqp::cloud::BindStep> callback) {
  Proof::GetInstance()->is_further_login = HasCloudLogin();
  Ask(cloud::kCheckVerifyCode, BuildMobileVerifyBody(mobile, code, emails), ParseBindStepResult, std::move(callback));
}

void CloudService::ThirdLogin(const std::string& access_token, const std::string& state,
                              Callback<BindUserInfo> callback) {
  Proof::GetInstance()->is_further_login = HasCloudLogin();
  constexpr bool kEncrypted = true;
  Ask(cloud::kThirdLoginCheck, BuildThirdLoginBody(kEncrypted, "", access_token, state), ParseBindUserInfoResult,
      std::move(callback));
}

void CloudService::Bind(const std::string& account, BindType bind_type, bool force, const std::string& old_mobile,
                        DoneCallback done) {
  const auto bound = [account, done = std::move(done)](const shared::ErrorPtr& error, const std::string& muid) {
    error ? done(error) : DidBind(account, muid, done);
  };
  Ask<std::string>(cloud::kBind, BuildBindAccountBody(account, bind_type, force, GetDeviceInfoJson(), old_mobile),
                   ParseMuid, bound);
}

void CloudService::UnBind(int kind, DoneCallback done) {
  Tell(cloud::kUnbind, BuildStateBody(GetBindTypeName(kind)), [kind, done = std::move(done)](const auto& error) {
    cache::AppCloudCache* const cloud = cache::GetAppCloudCache();
    if (!error) {
      const bool was_last = cloud->IsBound(kind) && cloud->CountBindings() == 1;
      if (was_last) CloudLifespan::GetInstance()->AfterLogout();
      cloud->ClearBinding(kind);
      TellBindingsChanged();
    }
    if (done) done(error);
  });
}

void CloudService::RebuildCloud(const std::string& account, const std::string& dev_info,
                                Callback<std::string> bound_account) {
  Tell(cloud::kBindRebuild, BuildBindRebuildBody(account, dev_info),
       [account, bound_account = std::move(bound_account)](const auto& error) {
         const auto begun = [account, bound_account](const auto& failed) { bound_account(failed, account); };
         error ? begun(error) : BeginAccount("", begun);
       });
}

void CloudService::SendAuthMail(const std::string& email, const std::string& mobile, const std::string& muid,
                                const std::string& dev_info, int auth_type, Callback<std::string> verify_code) {
  Ask(cloud::kSendAuthMail, BuildMobileAuthBody(email, mobile, auth_type, muid, dev_info), ParseVerifyCodeResult,
      std::move(verify_code));
}

void CloudService::CheckAuthStatus(const std::string& verify_code, Callback<bool> verified) {
  Ask(cloud::kCheckAuthStatus, BuildVerifyCodeBody(verify_code), ParseVerifyResult, std::move(verified));
}

void CloudService::RetrieveCloudAccount(const std::string& mobile, const std::string& email,
                                        Callback<std::string> muid) {
  Ask(cloud::kRetrieveAccount, BuildMobileEmailBody(mobile, email), ParseMuid, std::move(muid));
}

void CloudService::GetRelateEmails(Callback<Addresses> callback) {
  const Json asked = Json::Object{{"global", Json::Object{{"cloudInfo", Json::Object{{"syncTag", ""}}}}}};
  Ask<CloudSettings>(cloud::kGetSettings, shared::JsonWrite(asked), ParseInfo,
                     [callback = std::move(callback)](const auto& error, const CloudSettings& settings) {
                       if (!error) cache::GetAppCloudCache()->SetRelateEmails(settings.relate_emails);
                       if (callback) callback(error, settings.relate_emails);
                     });
}

void CloudService::HandleRelateEmails(const Addresses& add, const Addresses& remove, DoneCallback done) {
  cache::AppCloudCache* const cloud = cache::GetAppCloudCache();
  // Only what is really new here is taken back.
  Addresses added = add, removed = remove;
  const auto is_known = [cloud](const std::string& email) {
    return std::ranges::count(cloud->GetRelateEmails(), email) > 0;
  };
  std::erase_if(added, is_known);
  std::erase_if(removed, std::not_fn(is_known));
  if (add.empty() && remove.empty()) {
    if (done) done(nullptr);
    return;
  }
  cloud->AddRelateEmails(added);
  cloud->RemoveRelateEmails(removed);
  TellBindingsChanged();
  Ask<RelateEmails>(cloud::kHandleRelateEmails, BuildRelateEmailsBody(add, remove), ParseRelateEmailsResult,
                    [=, done = std::move(done)](const shared::ErrorPtr& error, const RelateEmails& answer) {
                      if (!error) {
                        cloud->RemoveUntoldEmails(add);
                        cloud->RemoveUntoldEmails(remove);
                        Addresses refused = added;  // else it would seem that another computer has removed them
                        std::erase_if(refused, [&](const std::string& email) {
                          const auto result = answer.added.find(email);
                          return result == answer.added.end() || result->second;
                        });
                        cloud->RemoveRelateEmails(refused);
                        if (!refused.empty()) TellBindingsChanged();
                      } else if (HasCloudLogin()) {
                        cloud->AddUntoldEmails(add, true);
                        mail::IsAnswerLost(*error) ? cloud->AddDoubtfulEmails(remove)
                                                   : cloud->AddUntoldEmails(remove, false);
                        cloud->RemoveRelateEmails(added);
                        cloud->AddRelateEmails(removed);
                        TellBindingsChanged();
                      }
                      CloudSyncOccasion::DidRun("addresses", !error);
                      if (done) done(error);
                    });
}

void CloudService::ReportNewUser(const std::string& email) {
  xqp::MailPromotionService::Send(shared::JsonWrite(Json::Object{{"type", "newUser"}, {"email", email}}),
                                  [](const Json&) {});
}

std::string GetBindTypeName(int kind) {
  constexpr const char* kNames[] = {"", "mobile", "weixin", "qq", "weibo"};
  return kind >= 0 && kind < static_cast<int>(std::size(kNames)) ? kNames[kind] : "";
}

std::string GetDeviceInfoJson() {
  const platform::OsVersion version = platform::GetOsVersion();
  return shared::JsonWrite(Json::Object{{"name", platform::GetHostName()},
                                        {"model", "PC"},
                                        {"sys_name", platform::GetOsName()},
                                        {"sys_version", std::to_string(version.major)}});
}

}  // namespace qx

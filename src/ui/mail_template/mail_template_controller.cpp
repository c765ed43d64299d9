/*
 * Carries out changes to the user's own templates and keeps the draft of an unfinished one. A
 * change goes to the storing service, then into the cache, then to the observers, who can thus
 * read the new state from the cache as soon as they are told. The built-in example lives in the
 * same cache, but is put there and removed without the service. The draft is kept apart from all
 * this, as JSON text in a setting.
 */
#include "ui/mail_template/mail_template_controller.h"

#include <algorithm>
#include <set>
#include <vector>

#include "engine/cloud/cloud_data_services.h"
#include "model/cache/cache_manager.h"
#include "model/cache/cloud_data_cache.h"
#include "model/notify/notification_center.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/ids.h"
#include "platform/base/time.h"
#include "shared/json.h"
#include "ui/base/html_loader.h"
#include "ui/framework/global_resources.h"

namespace ui {
namespace {

using Observer = notify::CloudDataNotificationObserver;
using Event = decltype(&Observer::OnCreated);

constexpr char kBuiltin[] = "funny_write_mail_temp";
constexpr char kDraftSetting[] = "MailTemplateDraft";
constexpr char kBuiltinName[] = "Quorvane会议纪要";
constexpr int kOwn = 0, kCommon = 1;

auto* GetCache() {
  return cache::GetMailTemplateCache(kOwn);
}

void Tell(Event event, const std::string& id) {
  notify::NotificationCenter::GetInstance()->mail_templates(kOwn)->Notify(event, std::vector{id}, 1);
}

}  // namespace

// The flag picks the cache: the user's own templates or the common ones. The same id is not looked
// for in the other.
MailTemplatePtr GetMailTemplate(bool custom, const std::string& id) {
  return cache::GetMailTemplateCache(custom ? kOwn : kCommon)->GetItem(id);
}

void MailTemplateController::CreateTemplate(const std::string& name, const std::string& html) {
  cloud::MailTemplate record;
  record.name = name;
  record.content = html;
  CreateTemplateFrom(std::move(record));
}

// An id already in the record is replaced, so a copy of a template never overwrites its source.
// The timestamp is in whole seconds.
void MailTemplateController::CreateTemplateFrom(cloud::MailTemplate record, Stored stored) {
  record.uid = platform::NewGuid();
  record.timestamp = platform::NowMs() / 1000;
  const auto one = std::make_shared<const cloud::MailTemplate>(std::move(record));
  qx::MailTemplateService::CreateMailTemplates({one}, std::move(stored));
  // This does not depend on what `stored` is told later: the template is in the cache and on show
  // even if storing it fails.
  GetCache()->UpdateItems({one});
  Tell(&Observer::OnCreated, one->uid);
}

void MailTemplateController::UpdateTemplate(const cloud::MailTemplate& record, Stored stored) {
  const auto one = std::make_shared<const cloud::MailTemplate>(record);
  qx::MailTemplateService::UpdateMailTemplates({one}, std::move(stored));
  GetCache()->UpdateItems({one});
  Tell(&Observer::OnUpdated, one->uid);
}

void MailTemplateController::DeleteTemplate(const std::string& id) {
  qx::MailTemplateService::DeleteMailTemplates({id});
  GetCache()->RemoveItems({id});
  Tell(&Observer::OnDeleted, id);
}

// Returns the base itself when it is free, else the base with the first free number: with "Plan"
// and "Plan1" taken it gives "Plan2". Only the user's own templates are compared.
std::string MailTemplateController::MakeUniqueName(std::string base) {
  constexpr int64_t kUsualTries = 10'000;
  std::set<std::string> names;
  for (const MailTemplatePtr& one : GetCache()->GetAllItems()) names.insert(one->name);
  std::string name = base;
  for (int64_t number = 1; names.contains(name); ++number) {
    // Past the usual number of tries the base grows by a letter each round, "PlanX10001" and then
    // "PlanXX10002", which leaves the crowded range of names.
    if (number > kUsualTries) base += 'X';
    name = base + std::to_string(number);
  }
  return name;
}

std::string MailTemplateController::DefaultTemplateName() {
  return MakeUniqueName(GetStringById("STRID_MAIL_TEMPLATE"));
}

// The template with this id is left out, so saving one under its unchanged name is no clash.
bool MailTemplateController::IsNameUsedByOther(const std::string& id, const std::string& name) {
  return std::ranges::any_of(GetCache()->GetAllItems(),
                             [&](const MailTemplatePtr& one) { return one->uid != id && one->name == name; });
}

// A limit of zero or less means none. With a limit of 20, the twentieth template makes it full;
// the built-in example counts while it is in the cache.
bool MailTemplateController::IsFull() {
  const int most = config::GetAppInt("Templates");
  return most > 0 && static_cast<int>(GetCache()->GetAllItems().size()) >= most;
}

void MailTemplateController::StoreDraft(const cloud::MailTemplate& record) {
  shared::Json json = record.ToJson();
  // The id and the content are set explicitly, because GetDraft rejects a draft that lacks either.
  json.Set("uid", record.uid);
  json.Set("content", record.content);
  config::StoreAppText(kDraftSetting, shared::JsonWrite(json));
}

MailTemplatePtr MailTemplateController::GetDraft() {
  const std::string text = config::GetAppString(kDraftSetting);
  const auto record = std::make_shared<cloud::MailTemplate>();
  const shared::Json json = text.empty() ? shared::Json() : shared::JsonRead(text);
  // The draft is returned whole or not at all: one failed read gives null, not a half-filled
  // record.
  if (!record->FromJson(json) || !json.Get("uid", &record->uid) || !json.Get("content", &record->content)) {
    return nullptr;
  }
  return record;
}

void MailTemplateController::ForgetDraft() {
  // The setting is written only if there is something to clear.
  if (!config::GetAppString(kDraftSetting).empty()) config::StoreAppText(kDraftSetting, "");
}

bool MailTemplateController::IsBuiltin(const std::string& id) {
  return id == kBuiltin;
}

void MailTemplateController::DeleteBuiltin() {
  // CreateBuiltinMailTemplates checks this flag, so the example does not come back at the next
  // start.
  config::SetAppBool("FunnyTemplateDeleted", true);
  GetCache()->RemoveItems({kBuiltin});
  Tell(&Observer::OnDeleted, kBuiltin);
}

void CreateBuiltinMailTemplates() {
  if (config::GetAppBool("FunnyTemplateDeleted")) return;
  const auto one = std::make_shared<cloud::MailTemplate>();
  one->uid = kBuiltin;
  one->name = kBuiltinName;
  one->timestamp = platform::NowMs() / 1000;
  one->content = HtmlLoader::GetInstance()->GetMailTemplateFunnyPage();
  // With no page text there is no example, and the observers are not told.
  if (one->content.empty()) return;
  GetCache()->UpdateItems({one});
  notify::NotificationCenter::GetInstance()->mail_templates(kOwn)->Notify(&Observer::OnReloaded);
}

}  // namespace ui

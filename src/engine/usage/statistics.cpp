#include "engine/usage/statistics.h"

#include <algorithm>
#include <map>

#include "engine/rules/filter_manager.h"
#include "engine/usage/counter_keys.h"
#include "engine/usage/statistic_log.h"
#include "engine/usage/stored_stat.h"
#include "entity/signature.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mail_manage_rules_cache.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/exit_manager.h"
#include "platform/base/time.h"
#include "platform/base/timer.h"
#include "platform/base/weak.h"
#include "shared/thread_manager.h"
#include "shared/win.h"

namespace qx {
namespace {

template <class T>
using ByKey = std::map<std::string, T, std::less<>>;

constexpr char kAttachmentTypesKey[] = "stat_writemail_attachment_type";

struct Day {
  int64_t date = 0;      // when it began, in seconds; 0: not yet
  bool loading = false;  // the stored one is on its way and must not be overwritten
  ByKey<int32_t> counters;
  ByKey<bool> flags = {{"stat_zephyrine_running", false},
                       {"stat_viroded_running", false},
                       {"stat_outlook_running", false},
                       {"stat_viroded_installed", false},
                       {"stat_auto_run", false},
                       {"stat_play_audio", false},
                       {"stat_new_mail_float_window", false},
                       {"stat_float_window_show_subject", false},
                       {"stat_tablet_device", false},
                       {"op_has_modified_qun_avatar", false},
                       {"stat_in_col_tow", false},
                       {"op_schedule_mail_rorav", false},
                       {"op_schedule_mail_not_rorav", false}};
  ByKey<std::string> texts = {{"stat_os_version", ""}, {"stat_monitor_resolution", ""}, {"stat_skin_select", ""}};
  ByKey<int32_t> attachment_types = {{"pic", 0}, {"word", 0}, {"excel", 0}, {"ppt", 0},
                                     {"pdf", 0}, {"txt", 0},  {"rar", 0},   {"other", 0}};
  std::map<int64_t, std::shared_ptr<StatAccountInfo>> accounts;
  platform::Timer detection;
  platform::WeakBinder weak;
};

Day& Today() {
  return *platform::Lazy<Day>::Get();
}

struct Desktop {
  std::function<StatDesktop()> describe;
};

StatDesktop GetDesktop() {
  const auto& describe = platform::Lazy<Desktop>::Get()->describe;
  return describe ? describe() : StatDesktop();
}

// QX_FILE.
ByKey<bool> DetectOtherClients() {
  const bool viroded = shared::IsVirodedRunning();
  return {{"stat_zephyrine_running", shared::IsZephyrineRunning()},
          {"stat_viroded_running", viroded},
          {"stat_viroded_installed", viroded || shared::IsVirodedRegistered()},
          {"stat_outlook_running", shared::IsOutlookRunning()}};
}

void DetectOtherClientsSoon() {
  constexpr int64_t kDelayMs = 3000;
  Today().detection.Start(kDelayMs, [] {
    shared::PostTaskForResult(shared::QX_FILE, DetectOtherClients, Today().weak.Bind([](const ByKey<bool>& found) {
      for (const auto& [key, value] : found) Statistics::SetValue(key, value);
    }));
  });
}

void ApplyStoredDay(const shared::Json& stored) {
  Day& day = Today();
  stored.Get("date", &day.date);
  for (auto& [key, count] : day.counters) count = stored.Get(key, 0);
  for (auto& [key, flag] : day.flags) stored.Get(key, &flag);
  if (const shared::Json* accounts = stored.Find("accounts_info")) {
    for (const shared::Json& account : accounts->items()) {
      if (int64_t id = 0; account.Get("id", &id)) Statistics::GetAccountStat(id)->FromJson(account);
    }
  }
  if (const shared::Json* types = stored.Find(kAttachmentTypesKey)) {
    for (auto& [key, count] : day.attachment_types) types->Get(key, &count);
  }
}

void CountAggregations(int64_t account_id) {
  const cache::MailManageRulesCache* rules = cache::GetMailManageRulesCache(account_id);
  if (!rules) return;
  const auto count = [&](int32_t kind) { return std::ranges::count(rules->GetRules(), kind, &MailManageRule::Type); };
  const auto stat = Statistics::GetAccountStat(account_id);
  stat->stat_aggregation_contact_count = count(MailManageRule::kSender);
  stat->stat_aggregation_subject_count = count(MailManageRule::kSubject);
}

}  // namespace

void Statistics::IncreaseCount(std::string_view key, int32_t delta) {
  if (!HasStatisticServer()) return;
  int32_t& count = Today().counters[std::string(key)];
  count = std::clamp<int64_t>(int64_t{count} + delta, INT32_MIN, INT32_MAX);
}

void Statistics::SetCount(std::string_view key, int32_t value) {
  if (HasStatisticServer()) Today().counters[std::string(key)] = value;
}

void Statistics::SetValue(std::string_view key, bool value) {
  if (HasStatisticServer()) Today().flags[std::string(key)] = value;
}

void Statistics::SetText(std::string_view key, const std::string& text) {
  if (HasStatisticServer()) Today().texts[std::string(key)] = text;
}

void Statistics::CountAttachmentType(std::string_view file_name) {
  if (!HasStatisticServer()) return;
  static constexpr std::pair<std::string_view, const char*> kTypes[] = {
      {"bmp", "pic"},  {"gif", "pic"},  {"jpg", "pic"},   {"jpeg", "pic"},  {"png", "pic"},
      {"webp", "pic"}, {"doc", "word"}, {"docx", "word"}, {"xls", "excel"}, {"xlsx", "excel"},
      {"ppt", "ppt"},  {"pptx", "ppt"}, {"pdf", "pdf"},   {"txt", "txt"},   {"rar", "rar"}};
  const std::string_view extension = file_name.substr(file_name.rfind('.') + 1);
  const auto type = std::ranges::find_if(kTypes, [&](const auto& known) { return known.first == extension; });
  ++Today().attachment_types[type == std::end(kTypes) ? "other" : type->second];
}

std::shared_ptr<StatAccountInfo> Statistics::GetAccountStat(int64_t account_id) {
  if (!HasStatisticServer()) return std::make_shared<StatAccountInfo>();
  std::shared_ptr<StatAccountInfo>& stat = Today().accounts[account_id];
  if (!stat) stat = std::make_shared<StatAccountInfo>();
  stat->id = account_id;
  return stat;
}

void Statistics::InitAccountStat(const entity::AccountKey& key) {
  const auto stat = GetAccountStat(key.id);
  stat->protocol = key.kind;
  const cache::AccountInfoPtr account = cache::GetAccount(key.id);
  if (!account) return;
  stat->name = account->meta.email;
  const auto& settings = account->config.WebMailSettings;
  if (!settings) return;
  stat->sender_name_modified = std::ranges::any_of(
      settings->senders, [](const entity::SenderEntry& sender) { return !sender.address.name.empty(); });
  const bool custom = settings->localSignature != entity::kClientSignature;
  if (settings->useSignature) {
    stat->signature_state = custom ? StatAccountInfo::kCustom : StatAccountInfo::kDefault;
  } else {
    stat->signature_state = custom ? StatAccountInfo::kCustomDisabled : StatAccountInfo::kDefaultDisabled;
  }
}

void Statistics::RemoveAccountStat(int64_t account_id) {
  Today().accounts.erase(account_id);
}

void Statistics::SetDesktop(std::function<StatDesktop()> desktop) {
  platform::Lazy<Desktop>::Get()->describe = std::move(desktop);
}

void Statistics::Init() {
  if (!HasStatisticServer()) return;
  Day& day = Today();
  day.date = platform::NowSeconds();
  for (const std::string_view key : GetCounterKeys()) SetCount(key, 0);
  for (auto& [type, count] : day.attachment_types) count = 0;
  std::erase_if(day.accounts, [](const auto& account) { return !cache::GetAccount(account.first); });
  for (const auto& [id, stat] : day.accounts) stat->ResetDailyCounts();

  const StatDesktop desktop = GetDesktop();
  SetText("stat_os_version", shared::win::GetOSVersionString());
  SetText("stat_monitor_resolution",
          std::to_string(desktop.screen_width) + "x" + std::to_string(desktop.screen_height));
  SetValue("stat_auto_run", config::GetAppBool("AutoRun"));
  SetValue("stat_play_audio", config::GetAppBool("PlayAudio"));
  SetValue("stat_new_mail_float_window", config::GetAppBool("NewMailFloatWindow"));
  SetValue("stat_float_window_show_subject", config::GetAppBool("FloatWindowShowSubject"));
  DetectOtherClientsSoon();
}

void Statistics::LoadStat() {
  if (!HasStatisticServer()) return;
  Today().loading = true;
  shared::PostTaskForResult(
      shared::QX_DB, [] { return ReadStoredStat(kTodayStatKey); }, Today().weak.Bind([](const shared::Json& stored) {
        Today().loading = false;
        if (stored.IsObject()) ApplyStoredDay(stored);
        CollectStatistics();
      }));
}

void Statistics::SaveStat() {
  if (HasStatisticServer() && Today().date != 0 && !Today().loading) PostStoredStat(kTodayStatKey, BuildRecord(false));
}

int64_t Statistics::GetDate() {
  return Today().date;
}

void Statistics::CollectStatistics() {
  const std::vector<cache::AccountInfoPtr> accounts = cache::GetAccounts();
  int32_t reminding = 0, renamed = 0;
  for (const cache::AccountInfoPtr& account : accounts) {
    reminding += account->config.RemindNewMails;
    renamed += !account->meta.name.empty() && account->meta.name != account->meta.email;
    CountAggregations(account->meta.id);
    GetAccountStat(account->meta.id)->UpdateRuleStats(FilterManager::GetInstance()->GetRules(account->meta.id));
  }
  SetCount("stat_account_remind_open_count", reminding);
  SetCount("stat_account_remind_close_count", accounts.size() - reminding);
  SetCount("stat_account_name_modified_count", renamed);
  SetCount("stat_num_accounts", accounts.size());
  SetText("stat_skin_select", GetDesktop().skin);
}

shared::Json Statistics::BuildRecord(bool for_report) {
  const Day& day = Today();
  shared::Json record, types, accounts = shared::Json::MakeArray();
  for (const auto& [key, count] : day.counters) record.Set(key, count);
  for (const auto& [key, flag] : day.flags) record.Set(key, flag);
  for (const auto& [key, text] : day.texts) record.Set(key, text);
  for (const auto& [key, count] : day.attachment_types) types.Set(key, count);
  int32_t named = 0;
  for (const auto& [id, stat] : day.accounts) {
    accounts.Add(stat->ToJson(for_report));
    named += stat->sender_name_modified;
  }
  record.Set("date", shared::Json::Number(day.date));
  record.Set("accounts_info", std::move(accounts));
  record.Set("stat_sender_name_set_count", named);
  record.Set(kAttachmentTypesKey, std::move(types));
  if (for_report) record.Set("stat_monitor_dpi", GetDesktop().scale_percent);
  return record;
}

}  // namespace qx

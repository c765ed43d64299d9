#include "model/settings/key_tables.h"

namespace config {

const ConfigValueMap& GetAppKeyTable() {
  static const ConfigValueMap keys = {
      {"AutoRun", true},
      {"BalloonTipped", false},
      {"DefaultClient", false},
      {"EnableGPU", false},
      {"EnableQuestionnaire", false},
      {"FloatWindowShowSubject", true},
      {"FunnyTemplateDeleted", false},
      {"IsVip", false},
      {"LockGuidingBubbled", false},
      {"NewMailFloatWindow", true},
      {"PlayAudio", true},
      {"RemoveWebmailAdTail", true},
      {"TimedMailRemind", true},

      {"MailZoom", 100},             // percent, of the mails that are read
      {"MainWindowCloseAction", 0},  // 1: closing the main window ends the client
      {"SignatureMaxNum", 10},
      // So many the user may have; 0: any number.
      {"Aggregations", 30},
      {"ClassifyRules", 30},
      {"Templates", 10},

      {"AccountListStatus", ""},
      {"AccountSetting", ""},
      {"MailWriteConfigs", ""},
      {"MailTemplateDraft", ""},
      {"MailsAsText", ""},
      {"CalendarPageType", ""},
      {"CalendarSetting", ""},
      {"CalendarOfLastEvent", ""},  // into which the user has put it
      {"CloudContacts", ""},
      {"CloudHotkeys", ""},
      {"CloudInfo", ""},
      {"CloudMailTemplates_Common", ""},
      {"CloudMailTemplates_Custom", ""},
      {"CloudProfiles", ""},
      {"CloudSignatures", ""},
      {"DataPath", ""},
      {"HotkeySetting", ""},
      {"HotmailOAuthSwitchStatus", ""},
      {"LoginHosts", ""},
      {"OAuthSwitchStatus", ""},
      {"PromotionRule", ""},
      {"PromotionSysList", ""},
      {"QQLogin", ""},
      {"QuestionnaireUrl", ""},
      {"RecentBrowseFolder", ""},
      {"SelectSkin", ""},
      {"SignatureTemplates", ""},
      {"SkipInstallVersion", ""},
      {"VipExpirationTime", ""},

      // Records: see ConfigService::GetRecord.
      {"SysSetting", ""},
      {"WindowSizeInfo", ""},
  };
  return keys;
}

const ConfigValueMap& GetAccountKeyTable() {
  static const ConfigValueMap keys = {
      {"CloudRules", ""},         {"CloudSenderName", ""}, {"CloudSyncData", ""},        {"EnableCalendar", true},
      {"ForwardTemplate", ""},    {"MailBackupType", 0},   {"MailManageRules", ""},      {"ReplyTemplate", ""},
      {"SentAutoSaveType", 0},    {"SignatureInfo", ""},   {"UseCloudSignature", false}, {"UserPromotionList", ""},
      {"CalendarsRefused", 0},     // the day on which the server that was found did not take the login; 0: never
      {"ContactsRefused", 0},      // likewise
      {"EnterpriseAsked", false},  // the maker, whether the account belongs to the enterprise mail
      {"LargestMailKB", 0},        // that the server takes which sends; 0: it names no limit
      {"WriteTemplate", ""},
  };
  return keys;
}

}  // namespace config

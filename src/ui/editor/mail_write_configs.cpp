/*
 * Holds the settings for writing in one object for the whole process and carries them to and from
 * JSON text. Loading puts the stored text over the defaults, and saving is split in two: the text
 * is made at once, the storing is left to a task. The two font getters replace an empty setting
 * with a default, so callers need not check for it.
 */
#include "ui/editor/mail_write_configs.h"

#include "model/settings/config_service_manager.h"
#include "platform/base/log.h"
#include "storage/app/app_config_provider.h"
#include "storage/app/main_storage.h"
#include "ui/framework/global_resources.h"

namespace ui {

shared::Json MailWriteConfigs::ToJson() const {
  shared::Json json;
  json.Set("DefaultFontName", DefaultFontName);
  json.Set("DefaultFontSize", DefaultFontSize);
  json.Set("MailWriteRightListOpen", MailWriteRightListOpen);
  json.Set("FirstTimeSelectSenderList", FirstTimeSelectSenderList);
  json.Set("SendMailAfterHugeAttachUploaded", SendMailAfterHugeAttachUploaded);
  json.Set("FirstTimeClickContactListSwitch", FirstTimeClickContactListSwitch);
  json.Set("ReadReceiptEnabled", ReadReceiptEnabled);
  return json;
}

bool MailWriteConfigs::FromJson(const shared::Json& value) {
  // Anything but an object is refused before a field is touched, so the defaults stay.
  if (!value.IsObject()) return false;
  // The keys must be those of ToJson. The results are not looked at, so a text without some of the
  // keys is still accepted.
  value.Get("DefaultFontName", &DefaultFontName);
  value.Get("DefaultFontSize", &DefaultFontSize);
  value.Get("MailWriteRightListOpen", &MailWriteRightListOpen);
  value.Get("FirstTimeSelectSenderList", &FirstTimeSelectSenderList);
  value.Get("SendMailAfterHugeAttachUploaded", &SendMailAfterHugeAttachUploaded);
  value.Get("FirstTimeClickContactListSwitch", &FirstTimeClickContactListSwitch);
  value.Get("ReadReceiptEnabled", &ReadReceiptEnabled);
  return true;
}

MailWriteConfigs& GetMailWriteConfigs() {
  static MailWriteConfigs configs;
  return configs;
}

void LoadMailWriteConfigs() {
  const std::string text = config::GetAppString("MailWriteConfigs");
  // Nothing stored, as on a first run, leaves the defaults of the struct.
  if (!text.empty()) GetMailWriteConfigs().FromJson(shared::JsonRead(text));
}

platform::Task MakeMailWriteConfigsSaver() {
  // The text is captured by value, so the task never reads the shared object from its own thread,
  // and changes made after this call are not in it.
  return [text = shared::JsonWrite(GetMailWriteConfigs().ToJson())] {
    storage::AppConfigProvider* const settings = storage::GetAppConfigProvider();
    if (!settings || !settings->SetMailWriteConfigs(text)) LOG(ERROR) << "The settings for writing were not stored.";
  };
}

std::string GetDefaultFontFamily() {
  const std::string& name = GetMailWriteConfigs().DefaultFontName;
  return name.empty() ? GetDefaultFontName() : name;
}

std::string GetDefaultFontSize() {
  const std::string& size = GetMailWriteConfigs().DefaultFontSize;
  return size.empty() ? "14px" : size;
}

}  // namespace ui

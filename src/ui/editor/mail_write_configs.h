#pragma once

#include <string>

#include "platform/base/task.h"
#include "shared/json.h"

// What all compose windows share, and keep from one run to the next: the setting "MailWriteConfigs". UI thread.
namespace ui {

struct MailWriteConfigs final : shared::JsonSeriable {
  shared::Json ToJson() const override;
  bool FromJson(const shared::Json& value) override;

  std::string DefaultFontName, DefaultFontSize;  // "": those of the client
  enum SideList { kNoList = 0, kContactList = 1, kTemplateList = 2 };
  int MailWriteRightListOpen = kNoList;   // at the side of the window that was used last
  bool FirstTimeSelectSenderList = true;  // its hint is still to be shown; so is the next one
  bool FirstTimeClickContactListSwitch = true;
  bool SendMailAfterHugeAttachUploaded = false;  // without asking
  bool ReadReceiptEnabled = false;               // of earlier versions; it is kept
};
MailWriteConfigs& GetMailWriteConfigs();

void LoadMailWriteConfigs();
platform::Task MakeMailWriteConfigsSaver();  // the task is for QX_DB, and writes the values of now

std::string GetDefaultFontFamily();  // in which mails are written
std::string GetDefaultFontSize();    // "14px"

}  // namespace ui

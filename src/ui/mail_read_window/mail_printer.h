#pragma once

#include <cstdint>
#include <string>

#include "entity/mail.h"
#include "platform/base/timer.h"
#include "platform/base/weak.h"
#include "shared/json.h"
#include "ui/framework/weak_callback.h"

namespace ui {

class MailReadViewController;
class MsgBox;

// Prints what a read page shows, as soon as all of it is there. The user is told what he waits for, and what cannot be
// had: he may do without pictures, never without the text. One for each view. UI thread.
class MailPrinter {
 public:
  explicit MailPrinter(MailReadViewController* controller) : controller_(controller) {}
  ~MailPrinter();
  void Print(const entity::MailKey& mail);  // with those that are shown with it

 private:
  enum Stage { kNone, kTextComing, kPicturesComing, kNoText, kNoPictures, kWhole };

  void Look();
  void DidLook(Stage stage);
  void ShowBox(Stage stage);
  void DidAnswer(Stage stage, int answer);
  void DoPrint();
  void GiveUp();
  void Stop();  // whatever has begun, but for what is being printed

  MailReadViewController* const controller_;
  entity::MailKey mail_;
  int64_t begun_ms_ = 0;
  Stage told_ = kNone;
  WeakReference<MsgBox> box_;
  platform::Timer timer_, watch_;
  platform::WeakBinder steps_, print_;
};

}  // namespace ui

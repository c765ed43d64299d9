#pragma once

#include <functional>
#include <memory>
#include <string>

#include "engine/translation/mail_translator.h"
#include "platform/base/timer.h"
#include "ui/mail_read_window/reading_window.h"

namespace ui {

class ExternalMailHolder;

// Translates the mail of one window when its page asks for the text.
class MailTranslationController final : public qx::MailTranslator {
 public:
  using Translated = std::function<void(const shared::ErrorPtr& error, const Results& results)>;
  explicit MailTranslationController(Translated translated);
  ~MailTranslationController() override;
  void StartClock();

 private:
  void OnTranslated(const shared::ErrorPtr& error, const Results& results) override;

  const Translated translated_;
  int64_t start_time_ = 0;  // seconds; 0: no translation is awaited
};

// One mail as the maker's service translates it. The window goes with the mail. UI thread.
class MailTranslationWindow final : public ReadingWindow {
 public:
  explicit MailTranslationWindow(const entity::MailMetaPtr& mail);
  ~MailTranslationWindow() override;

  std::string GetWindowClassName() const override { return "MailTranslationWindow"; }
  std::string GetSkinFolder() const override { return "mail_translation"; }
  std::string GetSkinFile() const override { return "mail_translation_window.xml"; }
  void InitWindow() override;
  void OnClose() override;

 private:
  enum ErrorKind { kNoError, kDefaultError, kTimeOutError, kNetworkError, kTooLargeError };
  bool RunShortcut(int) override { return false; }
  bool DeleteByKey() override { return false; }
  bool HasText() const override;
  void InitView();
  void ShowLoadingPage();
  void ShowText();
  void ShowErrorPage(ErrorKind error);
  void DidTranslate(const shared::ErrorPtr& error, const qx::MailTranslator::Results& results);
  void OnErrorButton();

  const std::shared_ptr<entity::MailMeta> mail_;        // its subject becomes the translated one
  const std::shared_ptr<ExternalMailHolder> external_;  // null: the mail is in a folder
  const std::shared_ptr<MailTranslationController> translator_;
  ErrorKind error_ = kNoError;
  platform::Timer close_timer_;
};

}  // namespace ui

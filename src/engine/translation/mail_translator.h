#pragma once

// A window that shows a mail translated holds a MailTranslator and registers it. The page of that window asks for the
// text by an address of its own (SchemeUrlKind::kTranslatedContent); whoever answers that hands the stored mail to the
// registry, and nothing of a mail without a registered translator is sent anywhere.

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "entity/mail.h"
#include "platform/base/exit_manager.h"
#include "protocol/services/veskel_translate.h"

namespace qx {

// Has one mail translated: first its subject, then its text, as the HTML that a reader sees. UI thread.
class MailTranslator {
 public:
  // The subject and the text; a null one was not translated.
  using Results = std::vector<std::shared_ptr<const std::string>>;
  using Callback = std::function<void(const shared::ErrorPtr& error, const Results& results)>;
  virtual ~MailTranslator() = default;

  // A call that still runs is dropped with its callback. Answers later.
  void Translate(const entity::Mail& mail, Callback callback);
  void Cancel();

 protected:
  virtual void OnTranslated(const shared::ErrorPtr& error, const Results& results) {}  // after the callback

 private:
  void Send(std::shared_ptr<const std::string> text, protocol::VeskelTranslate::Callback done);
  void DidTranslateSubject(const shared::ErrorPtr& subject_error, const protocol::TranslateTexts& texts);
  void DidTranslateBody(shared::ErrorPtr error, const protocol::TranslateTexts& texts);

  Callback callback_;
  std::shared_ptr<const std::string> body_;
  Results results_;
  std::unique_ptr<protocol::VeskelTranslate> client_;
};

// Which mails the user wants translated. UI thread.
class MailTranslatorRegistry {
 public:
  static MailTranslatorRegistry* GetInstance() { return platform::Lazy<MailTranslatorRegistry>::Get(); }

  void Register(const entity::MailKey& mail, const std::weak_ptr<MailTranslator>& translator);  // the first one stays
  void Unregister(const entity::MailKey& mail);
  // False: nobody wants this mail, and `callback` is not called.
  bool Translate(const entity::Mail& mail, MailTranslator::Callback callback);

 private:
  std::map<entity::MailKey, std::weak_ptr<MailTranslator>> translators_;
};

// Counts how long a translation took since `start_time`, in steps of two seconds up to twenty.
void CountTranslationTime(const std::string& event, int64_t start_time);

// The first text of an answer, without the entities that the service leaves in it; null for none.
std::shared_ptr<const std::string> GetPlainTranslation(const protocol::TranslateTexts& texts);

}  // namespace qx

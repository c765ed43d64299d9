/*
 * Sends the subject of a mail to the translation client, then the body, and hands both results to
 * the callback as one answer. The members hold the state of a single run, and Translate cancels
 * the one before it. The registry holds weak pointers, so it finds the translator of a mail
 * without keeping it alive.
 */
#include "engine/translation/mail_translator.h"

#include <utility>

#include "engine/usage/statistics.h"
#include "platform/base/time.h"
#include "shared/html_entities.h"
#include "shared/text.h"

namespace qx {

using protocol::VeskelTranslate;

void MailTranslator::Translate(const entity::Mail& mail, Callback callback) {
  Cancel();
  callback_ = std::move(callback);
  results_.clear();
  body_ = std::make_shared<const std::string>(mail.GetBodyAsHtml());
  // Escaped, since it travels as HTML like the body; GetPlainTranslation turns the entities of the
  // answer back.
  Send(std::make_shared<const std::string>(shared::EscapeForHtml(mail.meta->Subject)),
       [this](const shared::ErrorPtr& error, const protocol::TranslateTexts& texts) {
         DidTranslateSubject(error, texts);
       });
}

void MailTranslator::Cancel() {
  // The pending lambdas hold a plain this, so a run must not outlast its client.
  client_.reset();
  callback_ = nullptr;
}

void MailTranslator::Send(std::shared_ptr<const std::string> text, VeskelTranslate::Callback done) {
  client_ = std::make_unique<VeskelTranslate>();
  client_->Start({std::move(text)}, std::move(done));
}

// A mail whose subject alone fails is worth reading. A service that is silent is not waited for twice.
void MailTranslator::DidTranslateSubject(const shared::ErrorPtr& subject_error, const protocol::TranslateTexts& texts) {
  // A subject without a text leaves a null here, so that the body is at index 1 in any case.
  results_.push_back(GetPlainTranslation(texts));
  if (subject_error && subject_error->code == protocol::kTranslateTimedOut) return DidTranslateBody(subject_error, {});
  Send(body_, [this](const shared::ErrorPtr& error, const protocol::TranslateTexts& answer) {
    DidTranslateBody(error, answer);
  });
}

void MailTranslator::DidTranslateBody(shared::ErrorPtr error, const protocol::TranslateTexts& texts) {
  results_.push_back(texts.empty() ? nullptr : texts.front());
  const bool is_lost = !results_.back() || shared::TrimAscii(*results_.back()).empty();
  // An empty answer is an error only if there was something to translate: a blank body may come
  // back blank.
  if (!error && is_lost && !shared::TrimAscii(*body_).empty()) {
    error = shared::MakeNetError(protocol::kNotTranslated, protocol::kTranslateErrorDomain, "The text came back empty");
  }
  const Results results = results_;
  // The callback may call Translate again, which sets callback_ and clears results_; hence the
  // exchange and the copy.
  if (const Callback callback = std::exchange(callback_, nullptr)) callback(error, results);
  OnTranslated(error, results);
}

void MailTranslatorRegistry::Register(const entity::MailKey& mail, const std::weak_ptr<MailTranslator>& translator) {
  translators_.try_emplace(mail, translator);
}

void MailTranslatorRegistry::Unregister(const entity::MailKey& mail) {
  const auto found = translators_.find(mail);
  if (found == translators_.end()) return;
  if (const auto translator = found->second.lock()) translator->Cancel();
  translators_.erase(found);
}

bool MailTranslatorRegistry::Translate(const entity::Mail& mail, MailTranslator::Callback callback) {
  const auto found = mail.meta ? translators_.find(mail.meta->key()) : translators_.end();
  if (found == translators_.end()) return false;
  const auto translator = found->second.lock();
  if (!translator) {
    // The translator went without Unregister. Register leaves an existing entry alone, so this one
    // has to go before another can take its place.
    translators_.erase(found);
    return false;
  }
  translator->Translate(mail, std::move(callback));
  return true;
}

void CountTranslationTime(const std::string& event, int64_t start_time) {
  // 5 seconds give step 2, which is appended to the event's name; from 20 seconds on nothing is
  // counted.
  const int64_t step = (platform::NowSeconds() - start_time) / 2;
  if (step >= 0 && step < 10) Statistics::IncreaseCount(event + std::to_string(step));
}

std::shared_ptr<const std::string> GetPlainTranslation(const protocol::TranslateTexts& texts) {
  if (texts.empty() || !texts.front()) return nullptr;
  return std::make_shared<const std::string>(shared::UnescapeHtmlEntities(*texts.front()));
}

}  // namespace qx

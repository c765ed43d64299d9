/*
 * Collects the names found in the messages of one push and hands each group to its callback as one
 * task on the main thread. Classify only gathers, Stop posts and empties, so a batch must end with
 * Stop. AfterBreak posts at once and leaves the gathered names alone.
 */
#include "protocol/push/push_message_classifier.h"

#include <utility>

#include "shared/thread_manager.h"

namespace xqp {
namespace {

void Append(std::vector<std::string>* to, const std::vector<std::string>& names) {
  to->insert(to->end(), names.begin(), names.end());
}

void PostNames(const PushMessageClassifier::NamesCallback& callback, std::vector<std::string> names) {
  // The task owns a copy of the callback and the names, so it does not need the classifier to be
  // alive when it runs.
  if (!names.empty() && callback) shared::PostTaskToMain([callback, names = std::move(names)] { callback(names); });
}

}  // namespace

bool PushMessageClassifierForEmail::Classify(PushMessage* message) {
  auto* const uids = std::get_if<PushUidMessage>(message);
  // A set, so three messages about the same uid are told as one.
  if (uids) uids_.insert(uids->uids.begin(), uids->uids.end());
  return uids != nullptr;
}

void PushMessageClassifierForEmail::Stop() {
  PostNames(on_new_mails_, {uids_.begin(), uids_.end()});
  uids_.clear();
}

void PushMessageClassifierForEmail::AfterBreak(const std::vector<std::string>& uids) {
  PostNames(on_new_mails_, uids);
}

bool PushMessageClassifierForQXCloud::Classify(PushMessage* message) {
  auto* const cloud = std::get_if<PushCloudMessage>(message);
  if (!cloud) return false;
  for (const PushAction& action : cloud->actions) {
    if (const auto* const deleted = std::get_if<DeleteEmailsAction>(&action)) {
      Append(&deleted_emails_, deleted->emails);
    } else if (const auto* const settings = std::get_if<SetSettingsAction>(&action)) {
      Append(&global_settings_, settings->global);
      Append(&account_settings_, settings->account);
    }
  }
  // Taken even if it holds no actions, so no later classifier is offered it.
  return true;
}

void PushMessageClassifierForQXCloud::Stop() {
  PostNames(callbacks_.deleted_emails, std::exchange(deleted_emails_, {}));
  PostNames(callbacks_.global_settings, std::exchange(global_settings_, {}));
  PostNames(callbacks_.account_settings, std::exchange(account_settings_, {}));
}

void PushMessageClassifierForQXCloud::AfterBreak(const std::vector<std::string>&) {
  PostNames(callbacks_.global_settings, {"cloudInfo"});  // or another group: whoever hears it asks for all
}

}  // namespace xqp

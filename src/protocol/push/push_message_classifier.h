#pragma once

#include <functional>
#include <set>
#include <string>
#include <vector>

#include "protocol/push/push_message.h"

namespace xqp {

// Brings the pushed messages of one kind to who waits for them. Those that come together are offered one by one, then
// Stop hands on what was taken, to QX_MAIN. Lives on QX_MAIL.
class PushMessageClassifier {
 public:
  using NamesCallback = std::function<void(const std::vector<std::string>& names)>;

  virtual ~PushMessageClassifier() = default;
  virtual bool Classify(PushMessage* message) = 0;  // true: taken, with all that it holds
  virtual void Stop() = 0;
  // The line is whole again; what was told meanwhile has not come. uids: whose new mails the server tells of.
  virtual void AfterBreak(const std::vector<std::string>& uids) {}
};

class PushMessageClassifierForEmail final : public PushMessageClassifier {
 public:
  explicit PushMessageClassifierForEmail(NamesCallback on_new_mails) : on_new_mails_(std::move(on_new_mails)) {}
  bool Classify(PushMessage* message) override;
  void Stop() override;
  void AfterBreak(const std::vector<std::string>& uids) override;

 private:
  const NamesCallback on_new_mails_;  // gets the uids
  std::set<std::string> uids_;
};

class PushMessageClassifierForQXCloud final : public PushMessageClassifier {
 public:
  struct Callbacks {  // each may be empty
    NamesCallback deleted_emails, global_settings, account_settings;
  };
  explicit PushMessageClassifierForQXCloud(Callbacks callbacks) : callbacks_(std::move(callbacks)) {}
  bool Classify(PushMessage* message) override;
  void Stop() override;
  void AfterBreak(const std::vector<std::string>& uids) override;

 private:
  const Callbacks callbacks_;
  std::vector<std::string> deleted_emails_, global_settings_, account_settings_;
};

}  // namespace xqp

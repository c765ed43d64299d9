#pragma once

#include <functional>
#include <memory>
#include <string>

#include "engine/frame/flow_scheduler.h"
#include "engine/frame/mission_complete.h"
#include "model/lookup/contact_matches.h"

namespace qx {

// Proposes addresses for what the user has typed into a recipient field: people written to lately, and behind them
// contacts of the address books and addresses collected from mail. Accounts that are away propose nothing.
class MatchInputContactsFlow : public MissionComplete {
 public:
  using Callback = std::function<void(const ContactMatches& recent, const ContactMatches& others)>;
  MatchInputContactsFlow() : MatchInputContactsFlow(true) {}
  void Match(const std::string& text, Callback callback);

 protected:
  explicit MatchInputContactsFlow(bool include_local) : include_local_(include_local) {}

 private:
  void DoMatch(const std::string& text);
  void DidMatch(const Proposals& proposals);

  const bool include_local_;
  Callback callback_;
};

// Without the addresses collected from mail.
class MatchInputContactsFlowEx final : public MatchInputContactsFlow {
 public:
  MatchInputContactsFlowEx() : MatchInputContactsFlow(false) {}
};

// One of each kind runs: a new one takes the place of the one before, which never answers.
class MatchInputContactsFlowScheduler : public FlowScheduler {
 public:
  void Match(const std::string& text, MatchInputContactsFlow::Callback callback);
  void MatchEx(const std::string& text, MatchInputContactsFlow::Callback callback);

 private:
  std::unique_ptr<MatchInputContactsFlow> flow_, flow_ex_;
};

}  // namespace qx

/*
 * Declares the flow that fetches one POP3 message by its mail key, with a single job that gets its
 * priority at construction.
 */
#pragma once

#include "engine/fetching/fetch_message_flow.h"
#include "engine/pop/pop_jobs.h"
#include "entity/mail_address.h"

namespace qx {

class FetchMessageFlowPop final : public FetchMessageFlow {
 public:
  FetchMessageFlowPop(const entity::MailKey& mail, int priority) : mail_(mail), job_(priority) {}

 private:
  void DoFetch() override;
  void DidFetch(const shared::ErrorPtr& error, const std::shared_ptr<const std::string>& text);

  const entity::MailKey mail_;
  POPFetchMessageJob job_;
  // Stays 0 when no stored record is found, and then any length is accepted.
  int64_t size_ = 0;  // of the message when it first came
};

}  // namespace qx

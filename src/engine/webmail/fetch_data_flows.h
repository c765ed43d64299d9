#pragma once

#include "engine/fetching/fetch_message_flow.h"
#include "engine/fetching/fetch_part_flow.h"
#include "entity/mail_address.h"

namespace qx {

// A file of a webmail message, and the whole message as the server has it: both come as files, in pieces.

class FetchPartFlowRorav final : public FetchPartFlow {
 public:
  using FetchPartFlow::FetchPartFlow;

 private:
  void DoFetchPart() override;
};

class FetchMessageFlowRorav final : public FetchMessageFlow {
 public:
  explicit FetchMessageFlowRorav(const entity::MailKey& mail) : mail_(mail) {}

 private:
  void DoFetch() override;

  const entity::MailKey mail_;
};

}  // namespace qx

#pragma once

#include <deque>
#include <string>
#include <vector>

#include "engine/search/list_server_mails.h"
#include "engine/search/search_server_flow.h"
#include "platform/base/weak.h"

namespace qx {

// Asks for one folder after the other, since the server does not say where a mail lies.
class SearchServerFlowRorav final : public SearchServerFlow {
 public:
  using SearchServerFlow::SearchServerFlow;

 private:
  void DoSearchFromServer() override;
  void Next();

  std::deque<std::string> waiting_;  // folders
  Hits hits_;
  platform::WeakBinder weak_;
};

// The listing goes on to its end when this is destroyed.
class ListServerMailsRorav final : public ListServerMails {
 public:
  using ListServerMails::ListServerMails;

 private:
  void ListServer(const std::vector<std::string>& missing, uint32_t uid_validity) override;
};

}  // namespace qx

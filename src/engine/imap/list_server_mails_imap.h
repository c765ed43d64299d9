#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/search/list_server_mails.h"

namespace qx {

// The mails are fetched and stored by a listing like any other, which goes on to its end when this is destroyed.
class ListServerMailsImap final : public ListServerMails {
 public:
  using ListServerMails::ListServerMails;

 private:
  void ListServer(const std::vector<std::string>& missing, uint32_t uid_validity) override;
  bool AreIdsValid(uint32_t uid_validity) const override;
};

}  // namespace qx

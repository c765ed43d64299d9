#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

namespace shared {

// Completes a partly typed address with the domains of large mail services.
class MailAddressAutoCompletion {
 public:
  static MailAddressAutoCompletion* GetInstance();  // its first caller starts the reading of the list
  MailAddressAutoCompletion();

  // False: the list is not read yet, or missing. `most` 0: all.
  bool GetSuggestions(std::string_view typed, size_t most, std::vector<std::string>* addresses) const;

 private:
  struct Domains {
    std::mutex lock;
    std::vector<std::string> list;
  };

  const std::shared_ptr<Domains> domains_;
};

}  // namespace shared

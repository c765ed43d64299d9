#pragma once

#include <functional>
#include <string>
#include <vector>

#include "entity/published_server_config.h"
#include "platform/base/weak.h"
#include "protocol/dav/seed_token_request.h"

namespace qx {

// Where the mails of a domain may be: first as the table of large services says, then at the service that takes its
// mails, then as the maker says, then under the names that servers usually have. What was found there is remembered,
// for the next password that the user tries. Every server is reached encrypted. Lives on the UI thread with its owner;
// who drops it hears nothing more.
class MailServerSearch {
 public:
  using Callback = std::function<void(const ServerConfig* servers)>;

  explicit MailServerSearch(std::string domain);
  void Next(Callback callback);                   // null: there is nothing more. One at a time
  bool is_in_table() const { return in_table_; }  // the domain itself

 private:
  // The sources, in order.
  void AskTable();
  void AskExchangers();
  void DidQueryExchangers(const std::vector<std::string>& hosts);
  void AskMaker();
  void TryUsualNames();
  void DidTryUsualNames(const ServerConfig* servers);
  void Answer(const ServerConfig* servers);

  const std::string domain_;
  std::vector<std::string> exchangers_;
  int next_source_ = 0;
  bool in_table_ = false;
  Callback callback_;
  webdav::SeedTokenRequest settings_;
  platform::WeakBinder weak_;
};

// The mails of the domain go to Google, whose address this is.
bool IsGoogleMailExchanger(std::string_view host);

}  // namespace qx

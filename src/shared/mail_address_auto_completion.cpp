/*
 * Completes a partly typed address by joining the part before "@" with the domains that begin like
 * the part behind it. The constructor only posts the reading of the list; until that task has
 * stored it, GetSuggestions finds an empty list and returns false. The task holds its own pointer
 * to the shared Domains, and both sides touch the list only under its lock.
 */
#include "shared/mail_address_auto_completion.h"

#include <algorithm>

#include "platform/base/ascii.h"
#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "shared/address_text.h"
#include "shared/mail_domains.h"
#include "shared/service_settings.h"
#include "shared/text.h"
#include "shared/thread_manager.h"

namespace shared {
namespace {

std::vector<std::string> ReadDomains() {
  constexpr size_t kMost = 200;
  const std::string folder = platform::GetKnownFolder(platform::KnownFolder::kLibrary);
  const std::optional<std::string> text = platform::ReadFile(platform::JoinPath(folder, "data/domains.cfg"), 1 << 20);
  if (!text) {
    LOG(ERROR) << "shared::MailAddressAutoCompletion::Initialize: Open config file failed";
    return {};
  }
  std::vector<std::string> domains = GetServiceTexts("mail_domains");
  for (const std::string_view popular : GetPopularMailDomains()) domains.emplace_back(popular);
  for (const std::string_view line : SplitAndTrim(*text, '\n')) {
    // Service and popular domains come first and count toward the limit; lines of the file fill
    // what is left and repeat no domain.
    if (domains.size() == kMost) break;
    if (!line.empty() && std::ranges::find(domains, line) == domains.end()) domains.emplace_back(line);
  }
  return domains;
}

}  // namespace

MailAddressAutoCompletion* MailAddressAutoCompletion::GetInstance() {
  return platform::Lazy<MailAddressAutoCompletion>::Get();
}

MailAddressAutoCompletion::MailAddressAutoCompletion() : domains_(std::make_shared<Domains>()) {
  PostTaskToFile([domains = domains_] {
    // Read before locking, so that GetSuggestions does not wait for the disk.
    std::vector<std::string> list = ReadDomains();
    std::lock_guard guard(domains->lock);
    domains->list = std::move(list);
  });
}

bool MailAddressAutoCompletion::GetSuggestions(std::string_view typed, size_t most,
                                               std::vector<std::string>* addresses) const {
  addresses->clear();
  std::lock_guard guard(domains_->lock);
  if (domains_->list.empty()) return false;
  const size_t at = typed.find('@');
  const std::string_view user = typed.substr(0, at);
  if (at == std::string_view::npos && !IsMailUser(user)) return true;
  // "ann@GM" gives the prefix "gm", which fits "gmail.com"; an empty prefix fits every domain.
  const std::string prefix = at == std::string_view::npos ? "" : platform::ToLowerAscii(typed.substr(at + 1));
  for (const std::string& domain : domains_->list) {
    if (!domain.starts_with(prefix)) continue;
    addresses->push_back(std::string(user) + '@' + domain);
    // Compared after adding, so `most` 0 is never met and lets all through.
    if (addresses->size() == most) break;
  }
  return true;
}

}  // namespace shared

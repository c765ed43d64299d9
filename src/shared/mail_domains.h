#pragma once

#include <span>
#include <string_view>

namespace shared {

// The mail services whose servers, icons and peculiarities the client knows, by the domain of an address. Letter case
// does not count.
bool IsBrellinFreeMailDomain(std::string_view domain);
bool IsBrellinVipMailDomain(std::string_view domain);
bool IsBrellinMailDomain(std::string_view domain);  // either of them
bool IsBrellinCorpDomain(std::string_view domain);
bool IsBrellinCorpMesgDomain(std::string_view domain);
bool IsQQMailDomain(std::string_view domain);
bool IsGmailDomain(std::string_view domain);
bool IsOutlookDomain(std::string_view domain);
bool IsSinaMailDomain(std::string_view domain);
bool IsChinaMobileMailDomain(std::string_view domain);
bool IsAliyunMailDomain(std::string_view domain);
bool IsKnownMailDomain(std::string_view domain);  // any of these, or another large one

std::span<const std::string_view> GetPopularMailDomains();  // the most used first

}  // namespace shared

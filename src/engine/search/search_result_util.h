#pragma once

#include "entity/search_hit.h"
#include "model/cache/search_mail_cache.h"

// What the index tells about a found mail, as the lists show it.
namespace qx {

// Subject, body and the first attachment name that matches.
void FillTextRuns(const SearchMailHit& hit, cache::SearchResultEntity* result);
// Who matched: of several addresses a recipient or the sender first. Nobody: nothing changes.
void FillListAddressRuns(const SearchMailHit& hit, bool prefer_recipients, cache::SearchResultEntity* result);
// Likewise, with name and address shown together.
void FillAddressRuns(const SearchMailHit& hit, cache::SearchResultEntity* result);

using SearchContactResult = SearchAddressHit;
// Where the keywords stand in the text, in any letter case of ASCII.
SearchHitText FindKeywordHits(const std::string& text, const std::vector<std::string>& keywords);
// A contact's name is shown whatever it is: the user has given it.
void FillContactRuns(const SearchContactResult& contact, cache::SearchResultEntity* result);

}  // namespace qx

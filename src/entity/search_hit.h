#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "entity/contact.h"

namespace qx {

struct SearchHit {
  int32_t column = -1, phrase = -1;
  int32_t pos = 0, len = 0;  // bytes of the UTF-8 text
};
struct SearchHitText {
  std::string text;
  std::vector<SearchHit> hits;
};
struct SearchAddressHit {
  std::string name, address;
  SearchHitText name_hits, address_hits;
};

// One found mail. A column without a hit is absent; lists hold the entries with hits only.
struct SearchMailHit {
  int64_t mail_id = 0, rank = 0;                  // rank: ReceivedDate
  std::optional<SearchHitText> Subject, Content;  // Content: a piece around the first hit
  std::optional<std::vector<SearchAddressHit>> Froms, Tos, Ccs, Bccs;
  std::optional<std::vector<SearchHitText>> Attachments;
};
using MatchContactResult = entity::ContactAddress;

}  // namespace qx

#pragma once

#include <string>
#include <vector>

#include "entity/mail_address.h"
#include "entity/search_hit.h"
#include "platform/sql/full_text.h"

namespace storage {

// The columns of the index, in their order.
constexpr const char* kSearchColumns[] = {"Subject", "Froms", "Tos", "Ccs", "Bccs", "Content", "Attachments"};

// What the columns of addresses and of attachment names hold: each entry on a line of its own.
std::string MakeAddressLines(const std::vector<entity::MailAddress>& addresses);
void AppendLine(std::string_view entry, std::string* lines);

// What matched in a found mail, and where. typed_sizes: for each phrase that stands for all that begins so the bytes
// of its last word, for others 0: only what was typed is marked.
void FindHits(const platform::sql::MatchedRow& row, const std::vector<size_t>& typed_sizes, qx::SearchMailHit* mail);

}  // namespace storage

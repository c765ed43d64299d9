#pragma once

#include <functional>
#include <string>
#include <vector>

#include "entity/mail_address.h"
#include "entity/search_hit.h"
#include "platform/sql/full_text.h"

namespace storage {

// The columns of the index, in their order.
constexpr const char* kSearchColumns[] = {"Subject", "Froms", "Tos", "Ccs", "Bccs", "Content", "Attachments"};
constexpr int kContentColumn = 5;

// What the columns of addresses and of attachment names hold: each entry on a line of its own.
std::string MakeAddressLines(const std::vector<entity::MailAddress>& addresses);
void AppendLine(std::string_view entry, std::string* lines);

// A part of a mail's text that holds the words from one to another, and the number of its first word.
struct ContentPart {
  std::string text;
  int first_word = 0;
};
using ReadContent = std::function<ContentPart(int64_t mail_id, int first_word, int last_word)>;

// What matched in a found mail, and where. typed_sizes: for each phrase that stands for all that begins so the bytes
// of its last word, for others 0: only what was typed is marked.
void FindHits(const platform::sql::MatchedRow& row, const std::vector<size_t>& typed_sizes,
              const ReadContent& read_content, qx::SearchMailHit* mail);

}  // namespace storage

/*
 * Turns the hits in a text into pieces that are highlighted or plain, and fills the result
 * entities of the lists with them. BuildHighlightRuns does the cutting for all; the Fill functions
 * choose the texts and shorten what stands before the first match. FindKeywordHits makes hits of
 * the same kind for texts that come without any, as those of contacts do.
 */
#include "engine/search/search_result_util.h"

#include <array>

#include "platform/base/ascii.h"
#include "shared/text.h"
#include "shared/utf8.h"
#include "shared/visible_text.h"

namespace qx {
namespace {

using Pieces = std::vector<cache::SearchTextPiece>;

constexpr int kLeadingUnits = 8;  // what a list has room for before the first match

// Hits must come in ascending order. In "hello world" a hit at 6 of length 5 gives "hello " plain
// and "world" highlighted; the last call then adds nothing.
Pieces BuildHighlightRuns(const SearchHitText& text) {
  Pieces pieces;
  size_t position = 0;
  const auto add = [&](size_t end, bool highlighted) {
    if (end > position)
      pieces.push_back({shared::KeepVisible(text.text.substr(position, end - position)), highlighted});
    // The position never goes back, so overlapping hits repeat no byte: 0 to 4 and 2 to 6 give the
    // pieces 0 to 4 and 4 to 6.
    position = std::max(position, end);
  };
  for (const SearchHit& hit : text.hits) {  // the index may be older than the text
    const size_t begin = std::min<size_t>(std::max(hit.pos, 0), text.text.size());
    add(begin, false);
    // The length is limited to what is left before it is added: in a text of 5 bytes a hit at 3 of
    // length 10 ends at 5.
    add(begin + std::min<size_t>(std::max(hit.len, 0), text.text.size() - begin), true);
  }
  add(text.text.size(), false);
  return pieces;
}

// Blanks may fill several pieces, so emptied ones are removed until one keeps some text.
void TrimLeadingBlankRuns(Pieces* pieces) {
  while (!pieces->empty()) {
    std::string& text = pieces->front().text;
    size_t begin = 0;
    // `begin` moves on only after a blank, so at the break it is the start of the first character
    // to keep.
    for (size_t next = 0; next < text.size(); begin = next) {
      if (!shared::IsWhitespace(shared::NextCharacter(text, &next))) break;
    }
    text.erase(0, begin);
    if (!text.empty()) return;
    pieces->erase(pieces->begin());
  }
}

void ShortenLeadingRun(Pieces* pieces) {
  if (pieces->empty() || pieces->front().highlighted) return;
  std::string& text = pieces->front().text;
  const int length = shared::Utf16Length(text);
  // Of 20 units the last 8 stay, after "..."; a run of exactly 8 is left alone.
  if (length > kLeadingUnits) text = "..." + text.substr(shared::Utf16Offset(text, length - kLeadingUnits));
}

// Tries sender, To, Cc, Bcc, or with prefer_recipients To, Cc, Bcc, sender: the index is shifted
// by one and wraps, (3 + 1) % 4 = 0. The pointer returned leads into `hit` and is valid only as
// long as that is.
const SearchAddressHit* FindAddress(const SearchMailHit& hit, bool prefer_recipients, int* field) {
  const std::array columns = {&hit.Froms, &hit.Tos, &hit.Ccs, &hit.Bccs};
  for (int i = 0; i < std::ssize(columns); ++i) {
    *field = (i + prefer_recipients) % std::ssize(columns);
    if (const auto& column = *columns[*field]; column && !column->empty()) return &column->front();
  }
  return nullptr;
}

// "Name <address>", or the address alone.
void FillPerson(const SearchAddressHit& match, bool with_name, cache::SearchResultEntity* result) {
  result->address_matched = match.name_hits.hits.empty();
  result->name = match.name;
  result->address = match.address;
  result->person = BuildHighlightRuns(match.address_hits);
  if (!with_name || match.name.empty()) return;
  Pieces person = BuildHighlightRuns(match.name_hits);
  person.push_back({" <", false});
  std::ranges::move(result->person, std::back_inserter(person));
  person.push_back({">", false});
  result->person = std::move(person);
}

}  // namespace

void FillTextRuns(const SearchMailHit& hit, cache::SearchResultEntity* result) {
  if (hit.Subject) result->subject = BuildHighlightRuns(*hit.Subject);
  if (hit.Content) result->content = BuildHighlightRuns(*hit.Content);
  if (hit.Attachments && !hit.Attachments->empty()) result->attachment = BuildHighlightRuns(hit.Attachments->front());
  // Blanks go first, or they would take up the few units that ShortenLeadingRun keeps.
  TrimLeadingBlankRuns(&result->content);
  for (Pieces* pieces : {&result->subject, &result->content, &result->attachment}) ShortenLeadingRun(pieces);
}

void FillListAddressRuns(const SearchMailHit& hit, bool prefer_recipients, cache::SearchResultEntity* result) {
  const SearchAddressHit* const match = FindAddress(hit, prefer_recipients, &result->matched_field);
  if (!match) return;
  result->address_matched = match->name_hits.hits.empty();
  result->person = BuildHighlightRuns(result->address_matched ? match->address_hits : match->name_hits);
  result->name = match->name;
  result->address = match->address;
}

void FillAddressRuns(const SearchMailHit& hit, cache::SearchResultEntity* result) {
  const SearchAddressHit* const match = FindAddress(hit, false, &result->matched_field);
  if (!match) return;
  // Without an '@' the search gives npos and the whole address counts as the user. A name that
  // merely repeats the address or this part is not shown beside it.
  const std::string_view user = std::string_view(match->address).substr(0, match->address.find('@'));
  FillPerson(*match, match->name != match->address && match->name != user, result);
}

SearchHitText FindKeywordHits(const std::string& text, const std::vector<std::string>& keywords) {
  SearchHitText found = {.text = text};
  // Lowering only ASCII keeps every byte in its place, so positions found here hold for `text`
  // too.
  const std::string lower = platform::ToLowerAscii(text);
  for (const std::string& keyword : keywords) {
    const std::string word = platform::ToLowerAscii(keyword);
    if (word.empty()) continue;
    // Going on one byte later also finds overlapping matches: "aa" stands in "aaa" at 0 and at 1.
    for (size_t at = lower.find(word); at != lower.npos; at = lower.find(word, at + 1)) {
      found.hits.push_back({.pos = static_cast<int32_t>(at), .len = static_cast<int32_t>(word.size())});
    }
  }
  // The keywords were sought one after the other. For "b" and "a" in "ab" the hits come as 1, 0,
  // and unsorted the "a" would lose its mark in BuildHighlightRuns.
  std::ranges::sort(found.hits, {}, &SearchHit::pos);
  return found;
}

void FillContactRuns(const SearchContactResult& contact, cache::SearchResultEntity* result) {
  FillPerson(contact, true, result);
}

}  // namespace qx

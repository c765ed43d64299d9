/*
 * Turns the matches that FTS5 reports as word numbers into marked pieces of text to show. FindHits
 * sorts the matches by column, LocateHits splits the column's text into words again to get byte
 * positions, and SetColumn has the text cut in the way that fits the column. AppendLine and
 * MakeAddressLines write the lines that FindLines and FindAddresses take apart later, so a change
 * of their format must be made on both sides, and stored texts keep the old one.
 */
#include "storage/search/search_hits.h"

#include <algorithm>

#include "storage/search/tokenizer.h"

namespace storage {
namespace {

using platform::sql::MatchedRow;
using Hits = std::vector<qx::SearchHit>;

// The values are the column numbers in the matches and must follow the order of kSearchColumns.
enum Column { kSubject, kFroms, kTos, kCcs, kBccs, kContent = kContentColumn, kAttachments };

constexpr int kPieceCharacters = 200, kCharactersBefore = 40;

// Notes where the words of a text stand, up to one.
class WordPlaces final : public platform::sql::TokenSink {
 public:
  struct Place {
    int begin = 0, end = 0;
  };
  explicit WordPlaces(int last) : last_(last) {}
  // A further token at the same place is no new word and must not shift the count. With last_ at 3
  // the answer becomes false when the fourth place is noted.
  bool Add(std::string_view, int begin, int end, bool same_place) override {
    if (!same_place) places_.push_back({begin, end});
    return std::ssize(places_) <= last_;
  }
  const Place* Get(int word) const { return word < std::ssize(places_) ? &places_[word] : nullptr; }

 private:
  const int last_;
  std::vector<Place> places_;
};

// Where the phrases stand in a column's text, in the order of the text. What overlaps is one.
Hits LocateHits(const MatchedRow& row, std::string_view text, const std::vector<size_t>& typed_sizes,
                std::vector<MatchedRow::Hit> found) {
  // In this order a hit can overlap only with what was collected last, and CutPiece can rely on
  // sorted hits.
  std::ranges::sort(found, {}, &MatchedRow::Hit::token);
  int last = 0;
  // A phrase of three words that begins at word 7 ends with word 9.
  for (const MatchedRow::Hit& hit : found) last = std::max(last, hit.token + row.GetPhraseSize(hit.phrase) - 1);
  WordPlaces places(last);
  row.Tokenize(text, &places);
  Hits hits;
  for (const MatchedRow::Hit& hit : found) {
    const auto* first_word = places.Get(hit.token);
    const auto* last_word = places.Get(hit.token + row.GetPhraseSize(hit.phrase) - 1);
    if (!first_word || !last_word) continue;
    int end = last_word->end;
    // For a prefix the mark ends within the last word, behind what was typed; with 0 the word is
    // marked to its end.
    if (const size_t typed = typed_sizes[hit.phrase]) {
      end = last_word->begin +
            static_cast<int>(GetTypedPart(text.substr(last_word->begin, end - last_word->begin), typed));
    }
    qx::SearchHit* before = hits.empty() ? nullptr : &hits.back();
    // A hit from 14 to 22 behind one from 10 to 18 makes that one 12 long. It keeps the phrase of
    // the earlier one. Hits that merely touch stay apart.
    if (before && first_word->begin < before->pos + before->len) {
      before->len = std::max(before->len, end - before->pos);
    } else {
      hits.push_back({hit.column, hit.phrase, first_word->begin, end - first_word->begin});
    }
  }
  return hits;
}

// A piece of a column's text with the hits in it, or with what lies in it of them.
qx::SearchHitText CutPiece(std::string_view text, size_t begin, size_t end, const Hits& hits) {
  const int first = static_cast<int>(begin), last = static_cast<int>(end);
  qx::SearchHitText piece{std::string(text.substr(begin, end - begin)), {}};
  // The hits are sorted and do not overlap, so their ends rise, too, and the first one that
  // reaches into the piece can be found by halving.
  auto hit = std::ranges::partition_point(hits, [&](const qx::SearchHit& hit) { return hit.pos + hit.len <= first; });
  for (; begin < end && hit != hits.end() && hit->pos < last; ++hit) {
    // Positions count from the start of the piece: a hit from 95 to 105 in a piece that begins at
    // 100 becomes one at 0 with length 5.
    const int start = std::max(hit->pos, first), stop = std::min(hit->pos + hit->len, last);
    piece.hits.push_back({hit->column, hit->phrase, start - first, stop - start});
  }
  return piece;
}

bool IsInsideCharacter(std::string_view text, size_t position) {
  return position < text.size() && (text[position] & 0xC0) == 0x80;
}

// Up to `count` characters from `position` to the front or to the back.
size_t MoveByCharacters(std::string_view text, size_t position, int count, bool back) {
  for (; count > 0 && (back ? position > 0 : position < text.size()); --count) {
    // Goes at least one byte and then on to the start of a character, so a piece never begins or
    // ends within a character of valid UTF-8.
    do {
      position += back ? -1 : 1;
    } while (position > 0 && IsInsideCharacter(text, position));
  }
  return position;
}

qx::SearchHitText CutContent(std::string_view text, const Hits& hits) {
  // There is at least one hit, as FindHits skips columns without. The 200 characters count from
  // the new beginning, so about 160 are left from the start of the hit on.
  const size_t begin = MoveByCharacters(text, hits.front().pos, kCharactersBefore, true);
  return CutPiece(text, begin, MoveByCharacters(text, begin, kPieceCharacters, false), hits);
}

template <class Use>
void ForEachLine(std::string_view text, Use use) {
  for (size_t begin = 0; begin < text.size();) {
    // The line break belongs to no line, and one at the very end opens no further line.
    const size_t end = std::min(text.find('\n', begin), text.size());
    use(begin, end);
    begin = end + 1;
  }
}

std::vector<qx::SearchAddressHit> FindAddresses(std::string_view text, const Hits& hits) {
  std::vector<qx::SearchAddressHit> addresses;
  ForEachLine(text, [&](size_t begin, size_t end) {
    const std::string_view line = text.substr(begin, end - begin);
    const size_t bracket = line.rfind('<');  // MakeAddressLines wrote it
    if (bracket == line.npos) return;
    const size_t name_end = begin + (bracket > 0 ? bracket - 1 : 0);
    qx::SearchAddressHit address;
    address.name_hits = CutPiece(text, begin, name_end, hits);
    address.address_hits = CutPiece(text, begin + bracket + 1, end - 1, hits);
    // Addresses without a hit are not shown, even if others in the same column have one.
    if (address.name_hits.hits.empty() && address.address_hits.hits.empty()) return;
    address.name = address.name_hits.text;
    address.address = address.address_hits.text;
    addresses.push_back(std::move(address));
  });
  return addresses;
}

std::vector<qx::SearchHitText> FindLines(std::string_view text, const Hits& hits) {
  std::vector<qx::SearchHitText> lines;
  ForEachLine(text, [&](size_t begin, size_t end) {
    qx::SearchHitText line = CutPiece(text, begin, end, hits);
    if (!line.hits.empty()) lines.push_back(std::move(line));
  });
  return lines;
}

void SetColumn(int column, std::string_view text, const Hits& hits, qx::SearchMailHit* mail) {
  switch (column) {
    case kSubject:
      mail->Subject = CutPiece(text, 0, text.size(), hits);
      break;
    case kFroms:
      mail->Froms = FindAddresses(text, hits);
      break;
    case kTos:
      mail->Tos = FindAddresses(text, hits);
      break;
    case kCcs:
      mail->Ccs = FindAddresses(text, hits);
      break;
    case kBccs:
      mail->Bccs = FindAddresses(text, hits);
      break;
    case kContent:
      mail->Content = CutContent(text, hits);
      break;
    case kAttachments:
      mail->Attachments = FindLines(text, hits);
      break;
  }
}

}  // namespace

void AppendLine(std::string_view entry, std::string* lines) {
  if (!lines->empty()) *lines += '\n';
  // Only the new entry is searched for line breaks, or the separators before it would be lost.
  const size_t begin = lines->size();
  lines->append(entry);
  std::replace(lines->begin() + begin, lines->end(), '\n', ' ');
}

std::string MakeAddressLines(const std::vector<entity::MailAddress>& addresses) {
  std::string lines;
  for (const entity::MailAddress& address : addresses) {
    std::string mail = address.mail;
    std::ranges::replace(mail, '<', ' ');  // the last one in a line tells where the address begins
    AppendLine(address.name + (address.name.empty() ? "<" : " <") + mail + ">", &lines);
  }
  return lines;
}

void FindHits(const MatchedRow& row, const std::vector<size_t>& typed_sizes, const ReadContent& read_content,
              qx::SearchMailHit* mail) {
  std::vector<MatchedRow::Hit> columns[std::size(kSearchColumns)];
  for (const MatchedRow::Hit& hit : row.GetHits()) columns[hit.column].push_back(hit);
  // Of a body only a piece is shown, which holds no more words than characters.
  std::vector<MatchedRow::Hit>& content = columns[kContent];
  const auto first = std::ranges::min_element(content, {}, &MatchedRow::Hit::token);
  ContentPart part;
  if (first != content.end()) {
    // The piece begins up to 40 characters before the first hit and is 200 long. So with that hit
    // at word 100, the words 60 to 300 hold all that can be shown.
    const int least = std::max(first->token - kCharactersBefore, 0), most = first->token + kPieceCharacters;
    // Must come before the reading, or a hit far behind would make it read the text up to there.
    // It may move the elements, so first is not used from here on.
    std::erase_if(content, [most](const MatchedRow::Hit& hit) { return hit.token > most; });
    int last = most;
    // A phrase may begin within the range and end behind it; without its last word LocateHits
    // would drop it.
    for (const MatchedRow::Hit& hit : content) last = std::max(last, hit.token + row.GetPhraseSize(hit.phrase));
    part = read_content(row.rowid(), least, last);
    // LocateHits counts words from the start of the text it gets. Word 100 in a part that begins
    // with word 64 is its word 36.
    for (MatchedRow::Hit& hit : content) hit.token -= part.first_word;
  }
  for (int column = 0; column < row.column_count(); ++column) {
    if (columns[column].empty()) continue;
    const std::string_view text = column == kContent ? part.text : row.GetColumn(column);
    const Hits hits = LocateHits(row, text, typed_sizes, std::move(columns[column]));
    if (!hits.empty()) SetColumn(column, text, hits, mail);
  }
}

}  // namespace storage

/*
 * Reads the same server output byte by byte and in blocks of 4096, and notes what comes out as
 * text, which must be equal in both runs. Bit 1 of the first byte picks the plain line reader;
 * otherwise bits 2 and 4 add a body sink and a search result, so 6 gives both.
 */
#include "protocol/base/line_reader.h"
#include "protocol/imap/body_structure.h"
#include "protocol/imap/imap_message.h"
#include "protocol/imap/response_reader.h"
#include "tests/fuzz/support.h"

using test::Expect;

namespace {

// Hands the text out in pieces of that size.
mail::ByteReader::Source MakeSource(std::string_view* text, size_t piece) {
  // Keeps a pointer to the caller's view, which must outlive the reader; zero tells the end of the
  // text.
  return [text, piece](char* buffer, size_t size) {
    const size_t count = text->copy(buffer, std::min(size, piece));
    text->remove_prefix(count);
    return static_cast<ptrdiff_t>(count);
  };
}

}  // namespace

// Reads what a mail server says: the same comes out however it arrives. The first byte says what is asked for.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size == 0) return 0;
  std::string all[2];
  for (const size_t piece : {1, 4096}) {
    std::string_view text(reinterpret_cast<const char*>(data) + 1, size - 1);
    // Pieces of one byte go to all[1], the larger ones to all[0].
    std::string& seen = all[piece == 1];
    if (data[0] & 1) {
      mail::LineReader reader(MakeSource(&text, piece));
      reader.ReadData([&](std::string_view part) {
        seen += part;
        return true;
      });
      continue;
    }
    mail::ResponseReader reader(MakeSource(&text, piece));
    uint64_t rest = 0;
    bool in_body = false;
    if (data[0] & 2) {
      reader.body_sink = [&](std::string_view part, uint64_t total) {
        // A new body starts when the last one is used up: with a total of 5, parts of 2 and 3
        // bytes take rest from 5 to 3 to 0, and the next call sets it anew.
        if (!std::exchange(in_body, rest > 0)) rest = total;
        Expect(part.size() <= rest && (total == 0 || !part.empty()));
        rest -= part.size();
        in_body = rest > 0;
        seen += part;
        return true;
      };
    }
    shared::IndexSet found;
    if (data[0] & 4) reader.search_result = &found;
    for (std::vector<mail::IMAPValue> response; reader.Next(&response);) {
      // A response may not be handed over before its bodies have come in full.
      Expect(!response.empty() && rest == 0);
      for (const mail::IMAPValue& value : response) {
        seen += value.text + "|" + std::to_string(value.list.size());
        mail::IMAPMessage message;
        if (mail::ReadBodyStructure(value, &message.structure)) message.ToMail({1, entity::kImap}, "INBOX");
      }
    }
    seen += std::to_string(found.RangesCount()) + (reader.malformed() ? "malformed" : "");
  }
  Expect(all[0] == all[1]);
  return 0;
}

#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "protocol/base/byte_reader.h"
#include "shared/index_set.h"

namespace mail {

// One value of a response. An atom may hold brackets: BODY[HEADER.FIELDS (FROM)].
struct IMAPValue {
  enum Kind : uint8_t { Nil, Atom, String, List } kind = Nil;
  std::string text;
  std::vector<IMAPValue> list;

  bool Is(std::string_view atom) const;  // letter case does not count
  uint64_t Number() const;               // 0: it is none
};

// "1:4,7,*" as a server writes it. Stops at what is no number.
shared::IndexSet ParseIndexSet(std::string_view text);

// Reads responses of a server that may send anything.
class ResponseReader {
 public:
  explicit ResponseReader(ByteReader::Source source) : bytes_(std::move(source)) {}

  // Values of one response: "*", "12", "FETCH", (…). After OK, NO, BAD, BYE, PREAUTH and "+" the rest of the line is
  // one string. False: connection lost, stopped, or malformed(); then nothing more can be read.
  bool Next(std::vector<IMAPValue>* response);
  bool malformed() const { return malformed_; }
  bool HasBuffered() const { return bytes_.HasBuffered(); }

  // Takes the text of BODY[…] instead of the value, at least one piece; total is its length. False ends the response.
  std::function<bool(std::string_view piece, uint64_t total)> body_sink;
  // Takes the numbers of SEARCH and ESEARCH instead of values.
  shared::IndexSet* search_result = nullptr;
  uint64_t body_size() const { return body_size_; }  // what body_sink got of the last response

 private:
  bool ReadValues(std::vector<IMAPValue>* response);
  bool ReadValue(std::vector<IMAPValue>* list);
  bool ReadAtom(std::string* text);
  bool ReadQuoted(std::string* text);
  bool ReadLiteral(std::string* text, bool is_body);
  bool ReadRestOfLine(std::string* text);
  bool ReadSearchResult();
  bool Charge(size_t size);  // false: the response takes too much memory
  bool Malformed();          // false

  ByteReader bytes_;
  bool malformed_ = false;
  size_t memory_ = 0;  // of the current response
  uint64_t body_size_ = 0;
};

}  // namespace mail

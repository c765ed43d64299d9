#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "entity/mail_address.h"

namespace entity {

// Splits the text of an address header into its addresses, in one pass, whatever its bytes are and however broken it
// is. Encoded words stay as they are, because a decoded name may hold a comma.
class AddressParser {
 public:
  // takes_local_parts: also addresses without a domain.
  AddressParser(std::string_view text, size_t most, bool takes_local_parts);
  std::vector<MailAddress> Run();

 private:
  struct Word {
    std::string text;         // without quotes
    std::string written;      // with them, but without comments
    bool is_address = false;  // holds an "@" outside quotes
    bool is_quoted_address = false;
  };

  void Step();
  Word& GetWord();  // the one that is being read
  void TakeLiteral(size_t count);
  bool TakeQuoted();  // these two: false when it is never closed
  bool TakeComment();
  void TakeAngle();
  void TakeColon();
  size_t GetEncodedWordSize() const;  // 0: none begins here

  void EndEntry(char separator);
  void AddAngleAddress(size_t name_words);
  void AddBareAddresses();
  void AddLocalPart(size_t begin, size_t end);
  void DropFalseLocalParts();
  std::string JoinWords(size_t begin, size_t end) const;
  void Add(std::string name, std::string mail);

  const std::string_view text_;
  const size_t most_;
  const bool takes_local_parts_, is_utf8_, is_cut_;
  size_t position_ = 0;
  bool quotes_close_ = true, comments_close_ = true;  // false once one did not, so that nobody searches again

  // The entry that is being read.
  std::vector<Word> words_;
  bool in_word_ = false, has_bare_address_ = false;  // one of words_ is an address
  size_t carried_ = 0;  // words of the entry before, which had no address: Smith, John <john@example.com>
  std::string comment_, angle_;
  bool has_angle_ = false;
  size_t name_words_ = 0;  // before the angle

  std::vector<MailAddress> addresses_;
  std::vector<size_t> local_parts_;  // addresses without a domain
  bool has_lone_name_ = false;
};

}  // namespace entity

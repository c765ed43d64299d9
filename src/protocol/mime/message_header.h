#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "entity/mail_meta.h"

namespace entity {
struct Mail;
}

namespace mime {

struct HeaderField {
  std::string_view name, value;  // as they stand in the text; the value without its line end
};

// The fields of a header that begins at `begin`. Gives where the body begins, which is `begin` itself when there is no
// header. ends_header: asked about lines that begin with "--"; null: none of them does.
size_t ReadHeaderFields(std::string_view text, size_t begin,
                        const std::function<bool(std::string_view line)>& ends_header,
                        std::vector<HeaderField>* fields);
// Behind what may stand in front of a stored message: a byte order mark, empty lines, a "From " line.
size_t FindMessageBegin(std::string_view text);

// The header of a message. Points into the text that was parsed. One that has ended the client while it was decoded
// gives its subject and sender as they are written.
class MessageHeader {
 public:
  // Up to the first empty line. False: not one header field.
  bool Parse(std::string_view text);
  std::string_view Get(std::string_view name) const;  // first field of that name, raw; "" when missing
  std::vector<std::string_view> GetAll(std::string_view name) const;
  size_t size() const { return size_; }  // where the body begins
  // charset: what FindTextCharset says. Letters that stand in the header as they are have it, too.
  void FillMailMeta(entity::MailMeta* meta, std::string_view charset = {}) const;
  void FillAsWritten(entity::MailMeta* meta) const;  // nothing is decoded
  // Of that only what no list of a server tells: whom to answer, other mails of the conversation, who is mentioned.
  void FillRelations(entity::MailMeta* meta, std::string_view charset = {}) const;
  // For a mail that names no charset: what letters stand in its header and in its texts, if they are there, is guessed
  // from all of them, since each alone may be too short for that. Names and texts are read so from now on.
  void GuessCharset(entity::Mail* mail) const;
  int64_t GetReceivedDate() const;  // 0: no server has noted it

 private:
  std::vector<entity::MailAddress> GetAddresses(std::string_view name, std::string_view charset) const;
  entity::MailAddress GetAddress(std::string_view name, std::string_view charset) const;
  void FillNames(entity::MailMeta* meta, std::string_view charset) const;

  std::vector<HeaderField> fields_;
  size_t size_ = 0;
  uint64_t number_ = 0;  // of its platform::CrashMark
};

// Takes fields out of a raw message, with their continuation lines, and puts one in front.
void RemoveHeader(std::string* message, std::string_view name);
void AddHeader(std::string* message, std::string_view name, std::string_view value);
// Takes out of a raw message what tells of recipients who are hidden from the others. False: nothing does.
bool RemoveHiddenRecipients(std::string* message);

}  // namespace mime

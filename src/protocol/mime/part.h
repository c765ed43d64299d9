#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "entity/mail.h"
#include "protocol/mime/transfer_encoding.h"

namespace mime {

// One part of a message's structure, read from a raw message or from a server's BODYSTRUCTURE.
struct Part {
  enum class Kind { Single = 0, Mixed = 2, Related = 3, Alternative = 4, Digest = 5, Parallel = 6, Signed = 7 };
  Kind kind = Kind::Single;
  std::string id;    // "1", "2.1"; "" for a multipart at the top; a message without parts is "1"
  std::string type;  // lower case: "text/plain", "multipart/mixed"
  std::map<std::string, std::string> parameters;  // Content-Type, decoded: "charset", "name", "method"
  std::string filename;                           // Content-Disposition, decoded
  std::string content_id;                         // without angle brackets
  std::string content_location, description;
  TransferEncoding encoding = TransferEncoding::SevenBit;
  uint64_t size = 0;  // bytes as encoded
  bool is_inline = false, is_attachment = false;
  std::vector<Part> children;            // a message in a digest has one, its own structure
  size_t header = 0, body = 0, end = 0;  // offsets in the raw message

  // Once everything else is known, the value of Content-Disposition ("" for none) settles the two flags.
  void SetDisposition(std::string_view value);
  std::string GetName() const;    // filename, else parameter "name"
  bool IsText(bool force) const;  // force: a named one, too
  bool IsHTML() const;
  bool IsCalendar() const;
};

// "mixed" and its sisters; mixed for a subtype that nobody knows.
Part::Kind GetKindOfMultipart(std::string_view subtype);

Part ParseStructure(std::string_view message);
// Which the first text of a message names that names any, for bare letters in headers; "": none that they could have.
std::string FindTextCharset(const Part& root);

// Adds a content or an attachment record of the account's kind to the mail for each leaf, without data.
// made: called with the part and the record that was made.
void FillMailFromStructure(
    const Part& root, entity::AccountKind account_kind, entity::Mail* mail,
    const std::function<void(const Part&, entity::MailContent*, entity::MailAttachment*)>& made = {});

}  // namespace mime

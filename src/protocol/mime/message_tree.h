#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "entity/mail.h"
#include "protocol/mime/transfer_encoder.h"

namespace mime {

// A part of a message that is to be written: a multipart with its children, a text or a file.
struct Node {
  std::string type;    // "text/html"
  std::string header;  // the Content fields
  TransferEncoding encoding = TransferEncoding::Base64;
  std::shared_ptr<const std::string> text;
  std::string file;
  std::string boundary;
  std::vector<Node> children;
};

// mixed (related (alternative (plain, HTML, calendar), inline attachments), attachments), without levels that have one
// child only. None: a body of the mail is not here.
std::optional<Node> MakeTree(const entity::Mail& mail);

std::string FormatField(std::string_view name, std::string_view value);  // "" without a value
bool ReadPieces(const std::string& path, const Sink& sink);              // false: unreadable, or the sink stopped

}  // namespace mime

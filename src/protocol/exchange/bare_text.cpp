/*
 * Builds a mail from the fields of a synchronised item: first the header lines, then a body whose
 * type follows body_type. RTF becomes an attachment, and a type that is neither RTF nor HTML is
 * sent as plain text.
 */
#include "protocol/exchange/bare_text.h"

#include "platform/crypto/crypto.h"
#include "protocol/mime/compressed_rtf.h"
#include "protocol/mime/header_text.h"
#include "protocol/mime/message_tree.h"

namespace as {
namespace {

std::string ReadRtf(const std::string& data) {
  // Data that is not Base64 is taken as it is, and so is RTF that does not decompress.
  const std::string packed = platform::crypto::Base64Decode(data).value_or(data);
  std::string rtf = mime::DecompressRTF(packed);
  return rtf.empty() ? packed : rtf;
}

}  // namespace

std::string MakeMessage(const AddSyncItem& item) {
  std::string message;
  const std::pair<std::string_view, const std::string&> people[] = {
      {"From", item.from}, {"Sender", item.sender}, {"To", item.to}, {"Cc", item.cc}};
  for (const auto& [name, value] : people) {
    message += mime::FormatField(name, mime::FormatAddressField(entity::ParseMailAddressList(value), name.size() + 2));
  }
  // Decoding first keeps a subject that is encoded already from being encoded twice. The 9 is the
  // length of "Subject: ".
  message += mime::FormatField("Subject", mime::EncodeHeaderText(mime::DecodeHeaderText(item.subject), 9));
  if (item.body_type == kRtf) {
    return message + "Content-Type: application/rtf\r\nContent-Disposition: attachment; filename=message.rtf\r\n\r\n" +
           ReadRtf(item.body_data);
  }
  return message + "Content-Type: text/" + (item.body_type == kHtml ? "html" : "plain") +
         "; charset=utf-8\r\nContent-Transfer-Encoding: 8bit\r\n\r\n" + item.body_data;
}

}  // namespace as

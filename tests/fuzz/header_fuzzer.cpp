/*
 * Puts one raw value through the readers for text, addresses, parameters, message ids and dates.
 * Decoded text must be UTF-8 without line breaks, and text and file names are written and read
 * again to see that they survive.
 */
#include "protocol/mime/header_text.h"
#include "shared/utf8.h"
#include "tests/fuzz/support.h"

using test::Expect;

// Reads a field's value as each kind of field; what comes out is text, and written again it is read as the same.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string_view raw(reinterpret_cast<const char*>(data), size);
  const std::string text = mime::DecodeHeaderText(raw);
  Expect(shared::IsUtf8(text) && text.find_first_of("\r\n") == text.npos);
  for (const size_t column : {0, 30}) Expect(mime::DecodeHeaderText(mime::EncodeHeaderText(text, column)) == text);

  const std::vector<entity::MailAddress> addresses = mime::ParseAddressField(raw);
  for (const entity::MailAddress& address : addresses) Expect(shared::IsUtf8(address.name));
  const std::string written = mime::FormatAddressField(addresses, 4);
  // A line break must be followed by a space, or the rest would pass for a new field. A break at
  // the very end fails as well, since the index then meets the string's closing null.
  for (size_t at = 0; (at = written.find('\n', at)) != written.npos; ++at) Expect(written[at + 1] == ' ');

  for (const auto& [name, value] : mime::ParseParameterField(raw).parameters) Expect(shared::IsUtf8(value));
  const std::string file = mime::CleanFileName(text);
  mime::ParameterField field =
      mime::ParseParameterField("a/b" + mime::FormatNameParameter(file) + mime::FormatFileNameParameter(file));
  // Names holding an encoded-word mark, a backslash or a quote are exempt from the round trip.
  Expect(file.find("=?") != file.npos || file.find_first_of("\\\"") != file.npos ||
         (field.parameters["name"] == file && field.parameters["filename"] == file));
  for (const std::string& id : mime::ParseMessageIds(raw)) Expect(id.find_first_of("<> \r\n") == id.npos);
  mime::ParseDate(raw);
  return 0;
}

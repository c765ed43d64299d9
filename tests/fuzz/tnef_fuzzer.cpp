/*
 * Unpacks the input as a TNEF container into a temporary folder and also reads it as compressed
 * RTF, whose output must stay within a bound set by the input's size.
 */
#include <stdlib.h>

#include "platform/files/files.h"
#include "protocol/mime/compressed_rtf.h"
#include "protocol/mime/tnef_parser.h"
#include "tests/fuzz/support.h"

using test::Expect;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const std::string folder = platform::CreateTemporaryFolder("/tmp", "tnef-fuzzer-");
  // Registered after folder is built, so it runs before folder is destroyed at exit.
  static const int removed = atexit([] { platform::DeletePath(folder, true); });
  (void)removed;
  const std::string_view packed(reinterpret_cast<const char*>(data), size);
  std::vector<entity::MailAttachmentPtr> attachments;
  std::vector<entity::MailContentPtr> contents;
  mime::TNEFParser(packed, entity::kPop).Unpack(folder, &attachments, &contents);
  for (const entity::MailAttachmentPtr& each : attachments) {
    Expect(platform::DeletePath(each->download_path, false) && each->Name.find('/') == each->Name.npos);
  }
  Expect(mime::DecompressRTF(packed).size() <= size * 10 + 100);
  return 0;
}

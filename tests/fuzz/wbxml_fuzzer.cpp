/*
 * A non-empty body that the sync parser accepts must also be readable as WBXML; turning it into
 * XML just has to end.
 */
#include "protocol/exchange/sync.h"
#include "protocol/exchange/wbxml.h"
#include "tests/fuzz/support.h"

// What Exchange servers answer.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string_view body(reinterpret_cast<const char*>(data), size);
  const auto answer = as::SyncRequestSerializer().Parse(body);
  test::Expect(!answer || body.empty() || as::ReadWbxml(body));
  as::WBXMLToXML(body);
  return 0;
}

/*
 * Reads the input once as a stream of sealed units and then as a proxy's side of a negotiation.
 * Read decodes the same bytes whole and in pieces of seven, and both runs must agree on success,
 * bodies and damage marks.
 */
#include "protocol/channel/proxy_negotiation.h"
#include "protocol/channel/unit_codec.h"
#include "tests/fuzz/support.h"

using test::Expect;

namespace {

// Of the sealed inputs in the corpus.
platform::crypto::Aes GetCipher() {
  std::string key;
  // Gives the sixteen bytes 0 to 15, the first of them a null byte, hence a string built by
  // appending.
  for (char i = 0; i < 16; ++i) key += i;
  return {.key = key, .iv = "0123456789012345"};
}

size_t Read(std::string_view data, size_t piece, std::vector<xqp::PU>* units) {
  xqp::PUDecoder decoder;
  decoder.SetCipher(GetCipher());
  for (; !data.empty(); data.remove_prefix(std::min(piece, data.size()))) {
    // Units decoded before the failure stay in the list and are compared too.
    if (!decoder.Add(data.substr(0, piece), units)) return 1;
  }
  return 0;
}

void Negotiate(std::string_view data, int kind) {
  xqp::ProxyNegotiation negotiation({.type = kind, .username = "lin", .password = "secret"}, "mail.example", 8080);
  Expect(!negotiation.Begin().empty());
  std::string received(data), answer;
  // No further bytes arrive, so a wait without an answer has to end the loop.
  while (negotiation.Take(&received, &answer) == xqp::ProxyNegotiation::Result::kWait && !answer.empty())
    answer.clear();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
  const std::string_view data(reinterpret_cast<const char*>(bytes), size);
  std::vector<xqp::PU> units, again;
  Expect(Read(data, size + 1, &units) == Read(data, 7, &again));
  Expect(units.size() == again.size());
  for (size_t i = 0; i < units.size(); ++i) {
    Expect(units[i].body == again[i].body && units[i].damaged == again[i].damaged);
    Expect(units[i].body.size() <= size * 255);
    units[i].GetChunkStatus();
  }
  for (const int kind : {1, 2, 3}) Negotiate(data, kind);
  return 0;
}

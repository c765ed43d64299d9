#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/crypto/crypto.h"
#include "protocol/channel/protocol_unit.h"

namespace xqp {

// The bytes of a unit:
//
//   d1 · flags · command · service · serial id · [status] · [length of the headers] · [of the body] · headers · body
//
// Numbers have 2 bytes, the high one first; lengths 7 bits a byte, the low group first. With a cipher the body is
// packed where that makes it shorter, then headers and body are sealed, each for itself. None: the headers are too
// long.
std::optional<std::string> EncodePU(PU unit, platform::crypto::Cipher* cipher);

// Reads units from a stream, however it is cut.
class PUDecoder {
 public:
  // For sealed units. It may be set while a unit is half here.
  void SetCipher(const platform::crypto::Aes& aes) { cipher_.emplace(aes, platform::crypto::Cipher::kDecrypt); }
  // Appends each unit that is whole by now. False: what follows them is no unit, and nothing can be read any more.
  bool Add(std::string_view data, std::vector<PU>* units);

 private:
  // The size of the first unit, once it is here and read into `unit`; 0: it is not whole. None: it is no unit.
  std::optional<size_t> Read(std::string_view data, PU* unit);
  bool Open(std::string_view data, bool sealed, std::string* plain);

  std::optional<platform::crypto::Cipher> cipher_;
  std::string buffer_;
};

}  // namespace xqp

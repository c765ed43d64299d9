#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "platform/crypto/crypto.h"
#include "platform/files/files.h"
#include "platform/sql/connection.h"
#include "shared/charset.h"
#include "shared/keys.h"
#include "tests/support/test_support.h"

// The few bytes of the earlier product's files that a case needs.
namespace test {

template <class T>
void Put(std::string* bytes, size_t offset, T value) {
  bytes->replace(offset, sizeof value, reinterpret_cast<const char*>(&value), sizeof value);
}

inline std::string Utf16(std::string_view text) {
  std::string bytes;
  shared::ConvertUtf8ToCharset(text, "utf-16le", &bytes);
  return bytes + std::string(2, '\0');
}

inline void WriteCfg(const std::string& file, const std::map<std::string, std::string>& values) {
  platform::sql::Connection connection;
  connection.Open(file);
  connection.Execute("CREATE TABLE config(name TEXT,value TEXT)");
  const auto insert = connection.Prepare("INSERT INTO config VALUES(?,?)");
  for (const auto& [name, value] : values) {
    insert->BindText(0, name);
    insert->BindText(1, value);
    insert->Run();
    insert->Reset();
  }
}

inline std::string SealOldPassword(std::string password) {
  const std::string digits = shared::LoadKeys().GetValue("EarlierProductKey");
  std::string key;
  for (size_t i = 0; i < digits.size(); i += 2) key += static_cast<char>(std::stoi(digits.substr(i, 2), nullptr, 16));
  password.resize((password.size() + 15) / 16 * 16);
  const auto sealed = platform::crypto::Encrypt({.key = key, .iv = std::string(16, '\0'), .pad = false}, password);
  return platform::crypto::Base64Encode(sealed.value_or(""));
}

// The two files of an address book.
class OldAddressBookWriter {
 public:
  // Lines in the code page of the time. `more`: blocks behind the first one.
  void Add(const std::string& name, const std::string& addresses, const std::string& lines,
           const std::string& more = {}, uint32_t chain = 0) {
    std::string text = "\x10\x10\x10\x10\x10\x10\x10\x11\x11\x11\x11\x11\x11\x53\r\n", encoded;
    shared::ConvertUtf8ToCharset(lines, "gbk", &encoded);
    text += encoded;
    std::string block(512, '\0');
    Put<int32_t>(&block, 0, CountBlocks());
    Put<uint32_t>(&block, 5, static_cast<uint32_t>(texts_.size()));
    Put<uint32_t>(&block, 9, static_cast<uint32_t>(text.size()));
    Put<uint32_t>(&block, 0x0D, chain);
    const std::string names = Utf16(name) + Utf16(addresses) + Utf16("");
    block.replace(0x12, names.size(), names);
    index_ += block + more;
    texts_ += text;
  }
  int32_t CountBlocks() const { return static_cast<int32_t>(index_.size() / 512) - 1; }
  void Write(const std::string& base) const {
    WriteText(base + ".indx", index_);
    WriteText(base + ".mbox", texts_);
  }

  std::string index_ = std::string(512, '\0'), texts_;
};

}  // namespace test

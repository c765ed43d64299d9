#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/sql/connection.h"

struct Fts5Context;
struct Fts5ExtensionApi;

namespace platform::sql {

// What full-text search (FTS5) needs of the client: how texts fall into tokens, and functions that see the matches.

class TokenSink {
 public:
  virtual ~TokenSink() = default;
  // Bytes [begin, end) of the text gave `token`. same_place: indexed at the position of the one before. False: stop,
  // and hand the false on.
  virtual bool Add(std::string_view token, int begin, int end, bool same_place = false) = 0;
};

class Tokenizer {
 public:
  enum Purpose { kDocument, kQuery, kPrefixQuery, kFunction };
  virtual ~Tokenizer() = default;
  virtual bool Tokenize(Purpose purpose, std::string_view text, TokenSink* sink) = 0;
};

// For the option tokenize='name' of a table. `make` is called for each table, on the connection's thread.
bool AddTokenizer(Connection* connection, const std::string& name, std::function<std::unique_ptr<Tokenizer>()> make);

// A row that matches, as a function in the SELECT list sees it. Lives during the call.
class MatchedRow {
 public:
  MatchedRow(const Fts5ExtensionApi* api, Fts5Context* context) : api_(api), context_(context) {}

  int64_t rowid() const;
  int column_count() const;
  std::string_view GetColumn(int column) const;
  int GetPhraseSize(int phrase) const;  // tokens

  struct Hit {
    int phrase = 0, column = 0, token = 0;
  };
  std::vector<Hit> GetHits() const;
  bool Tokenize(std::string_view text, TokenSink* sink) const;  // purpose kFunction

 private:
  const Fts5ExtensionApi* const api_;
  Fts5Context* const context_;
};

using MatchFunction = std::function<void(const MatchedRow& row, const std::vector<Value>& arguments, Value* result)>;
bool AddMatchFunction(Connection* connection, const std::string& name, MatchFunction function);

}  // namespace platform::sql

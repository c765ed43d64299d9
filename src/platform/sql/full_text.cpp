/*
 * Registers the client's own tokenizers and match functions with FTS5. Both Add functions fetch
 * the FTS5 interface from the connection and hand over a heap copy of the std::function as user
 * data, which the adapters here cast back when FTS5 calls them. Tokens pass both ways: through
 * CallbackSink from a Tokenizer to FTS5, and through MatchedRow::Tokenize from FTS5 to the
 * caller's sink. Failed registrations are reported to the connection, failed reads of a row only
 * to the log.
 */
#include "platform/sql/full_text.h"

#include <sqlite3.h>

#include "platform/base/log.h"

namespace platform::sql {

// Looks into a connection for the interface that FTS5 keeps there.
class FullTextApi {
 public:
  // SQLite's fts5() writes the address of the interface through the pointer bound here, so running
  // the statement fills `api_`. The type name must match exactly, or nothing is written. The
  // statement returns to the connection when the constructor ends and its values are cleared
  // there, so no pointer to this short-lived object stays behind.
  explicit FullTextApi(Connection* connection) : connection_(connection) {
    auto statement = connection->Prepare("SELECT fts5(?)");
    if (!statement || !statement->BindPointer(0, &api_, "fts5_api_ptr") || !statement->Run()) api_ = nullptr;
  }
  explicit operator bool() const { return api_ != nullptr; }
  fts5_api* operator->() const { return api_; }
  fts5_api* get() const { return api_; }
  bool Check(int code, const std::string& what) const { return code == SQLITE_OK || connection_->Fail(code, what); }

 private:
  Connection* const connection_;
  fts5_api* api_ = nullptr;
};

namespace {

using TokenCallback = int (*)(void*, int, const char*, int, int, int);
using MakeTokenizer = std::function<std::unique_ptr<Tokenizer>()>;

template <class T>
void Delete(void* object) {
  delete static_cast<T*>(object);
}

// Hands tokens to FTS5 and keeps the code with which it refused one.
class CallbackSink final : public TokenSink {
 public:
  CallbackSink(TokenCallback callback, void* context) : callback_(callback), context_(context) {}
  // After a refusal nothing more reaches FTS5, even if the tokenizer ignores the false and goes
  // on; the first code stays.
  bool Add(std::string_view token, int begin, int end, bool same_place) override {
    if (code_ == SQLITE_OK) {
      code_ = callback_(context_, same_place ? FTS5_TOKEN_COLOCATED : 0, token.data(), static_cast<int>(token.size()),
                        begin, end);
    }
    return code_ == SQLITE_OK;
  }
  int code() const { return code_; }

 private:
  const TokenCallback callback_;
  void* const context_;
  int code_ = SQLITE_OK;
};

int CreateTokenizer(void* make, const char**, int, Fts5Tokenizer** result) {
  auto tokenizer = (*static_cast<MakeTokenizer*>(make))();
  *result = reinterpret_cast<Fts5Tokenizer*>(tokenizer.release());
  // A `make` that returns null makes the creation fail, so Tokenize has an object to work with.
  return *result ? SQLITE_OK : SQLITE_ERROR;
}

void DeleteTokenizer(Fts5Tokenizer* tokenizer) {
  delete reinterpret_cast<Tokenizer*>(tokenizer);
}

Tokenizer::Purpose PurposeOf(int flags) {
  // A prefix query carries the query flag too, so this bit is tested first: QUERY | PREFIX gives
  // kPrefixQuery, where the other order would give kQuery.
  if (flags & FTS5_TOKENIZE_PREFIX) return Tokenizer::kPrefixQuery;
  if (flags & FTS5_TOKENIZE_QUERY) return Tokenizer::kQuery;
  return flags & FTS5_TOKENIZE_AUX ? Tokenizer::kFunction : Tokenizer::kDocument;
}

int Tokenize(Fts5Tokenizer* tokenizer, void* context, int flags, const char* text, int size, TokenCallback callback) {
  CallbackSink sink(callback, context);
  const std::string_view whole(text ? text : "", text ? size : 0);
  const bool done = reinterpret_cast<Tokenizer*>(tokenizer)->Tokenize(PurposeOf(flags), whole, &sink);
  // The code from FTS5 goes before the tokenizer's verdict, so a stop with SQLITE_DONE comes back
  // as SQLITE_DONE. A tokenizer that gives up without a refusal yields SQLITE_ERROR.
  return sink.code() != SQLITE_OK || done ? sink.code() : SQLITE_ERROR;
}

void CallMatchFunction(const Fts5ExtensionApi* api, Fts5Context* context, sqlite3_context* result_context, int count,
                       sqlite3_value** arguments) {
  const std::vector<Value> values(arguments, arguments + count);
  Value result(result_context);
  (*static_cast<MatchFunction*>(api->xUserData(context)))(MatchedRow(api, context), values, &result);
}

bool Succeeded(int code, const char* what) {
  if (code != SQLITE_OK) LOG(ERROR) << "Full text, " << what << ": " << sqlite3_errstr(code);
  return code == SQLITE_OK;
}

}  // namespace

bool AddTokenizer(Connection* connection, const std::string& name, MakeTokenizer make) {
  const FullTextApi api(connection);
  if (!api) return false;
  fts5_tokenizer methods = {CreateTokenizer, DeleteTokenizer, Tokenize};
  auto owned = std::make_unique<MakeTokenizer>(std::move(make));
  const int code = api->xCreateTokenizer(api.get(), name.c_str(), owned.get(), &methods, Delete<MakeTokenizer>);
  // FTS5 deletes the function only if it has accepted it; after a refusal `owned` still does.
  if (code == SQLITE_OK) owned.release();
  return api.Check(code, "tokenizer " + name);
}

bool AddMatchFunction(Connection* connection, const std::string& name, MatchFunction function) {
  const FullTextApi api(connection);
  if (!api) return false;
  auto owned = std::make_unique<MatchFunction>(std::move(function));
  const int code = api->xCreateFunction(api.get(), name.c_str(), owned.get(), CallMatchFunction, Delete<MatchFunction>);
  if (code == SQLITE_OK) owned.release();
  return api.Check(code, "match function " + name);
}

int64_t MatchedRow::rowid() const {
  return api_->xRowid(context_);
}

int MatchedRow::column_count() const {
  return api_->xColumnCount(context_);
}

std::string_view MatchedRow::GetColumn(int column) const {
  const char* text = nullptr;
  int size = 0;
  if (!Succeeded(api_->xColumnText(context_, column, &text, &size), "read column") || !text) return {};
  return {text, static_cast<size_t>(size)};
}

int MatchedRow::GetPhraseSize(int phrase) const {
  return api_->xPhraseSize(context_, phrase);
}

std::vector<MatchedRow::Hit> MatchedRow::GetHits() const {
  int count = 0;
  if (!Succeeded(api_->xInstCount(context_, &count), "count hits")) return {};
  std::vector<Hit> hits(count);
  for (int i = 0; i < count; ++i) {
    Hit& hit = hits[i];
    // All or nothing: one failed read drops the hits collected so far, so a caller never sees a
    // partial list.
    if (!Succeeded(api_->xInst(context_, i, &hit.phrase, &hit.column, &hit.token), "read hit")) return {};
  }
  return hits;
}

bool MatchedRow::Tokenize(std::string_view text, TokenSink* sink) const {
  const TokenCallback callback = [](void* context, int flags, const char* token, int size, int begin, int end) {
    const bool same_place = (flags & FTS5_TOKEN_COLOCATED) != 0;
    auto* receiver = static_cast<TokenSink*>(context);
    return receiver->Add({token, static_cast<size_t>(size)}, begin, end, same_place) ? SQLITE_OK : SQLITE_DONE;
  };
  const int code = api_->xTokenize(context_, text.data(), static_cast<int>(text.size()), sink, callback);
  // SQLITE_DONE is the sink's own wish to stop: the result is false, but there is no failure to
  // log.
  return code != SQLITE_DONE && Succeeded(code, "tokenize");
}

}  // namespace platform::sql

#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "protocol/channel/protocol_unit.h"

namespace platform {
class File;
}

namespace xqp {

// What a request ends with. Requests with more to tell derive their own.
struct JsonResult {
  virtual ~JsonResult() = default;

  bool success = true;
  std::string error_domain;
  int32_t error_code = 0;
  std::string error_message;  // more about the error, mostly the server's own text
  std::string description;    // names the request, for the log
};

inline constexpr char kResponseErrorDomain[] = "ResponseErrorDomain";           // the code is the unit's status
inline constexpr char kResponseParseErrorDomain[] = "ResponseParseErroDomain";  // spelled so; code 1

// Collects the units of one answer and reads its result. Made for one request, lives on QX_MAIL.
//
// A reader of its own overrides NewResult and GetResult:
//   std::shared_ptr<JsonResult> GetResult() override {
//     auto result = std::static_pointer_cast<FolderResult>(Response::GetResult());
//     if (result->success) …  // reads body()
//     return result;
//   }
class Response {
 public:
  using ProgressCallback = std::function<void(int64_t received, bool finished)>;  // on QX_MAIL

  explicit Response(bool keep_in_memory = true);
  virtual ~Response();
  Response(const Response&) = delete;

  void SetProgressCallback(ProgressCallback callback) { progress_ = std::move(callback); }

  // Takes the next unit. False: it is a refusal, and GetResult tells which.
  bool OnPU(const PU& unit) { return unit.chunked ? OnChunkedUnit(unit) : OnUnit(unit); }
  bool IsFinished() const { return finished_; }
  bool IsKeptInMemory() const { return keep_in_memory_; }

  // Before the request is sent, for one whose answer goes to a file: opens it with `OpenFile`.
  virtual void OpenBodyFile(const std::string&) {}
  virtual std::shared_ptr<JsonResult> GetResult();
  std::shared_ptr<JsonResult> MakeError(const std::string& domain, int32_t code);

 protected:
  virtual std::shared_ptr<JsonResult> NewResult() const { return std::make_shared<JsonResult>(); }
  virtual bool OnUnit(const PU& unit);
  virtual bool OnChunkedUnit(const PU& unit);
  // Whether an answer that says nothing is a success. Nothing in it is sealed, so somebody in between can make one.
  virtual bool MayBeEmpty() const { return false; }

  const std::string& body() const { return body_; }
  std::string TakeBody() { return std::move(body_); }
  uint16_t status() const { return status_; }

  // Truncates the file. Every piece of the body is written as it comes, none is kept.
  bool OpenFile(const std::string& path);
  bool HasWrittenAll() const { return !write_failed_; }  // after GetResult; false also when the file never opened

 private:
  bool Accept(const PU& unit);
  bool Store(const std::string& body);  // false: too much
  void CloseFile();

  const bool keep_in_memory_;
  uint16_t status_ = 0;
  bool finished_ = false, success_ = false;
  std::string body_;
  std::unique_ptr<platform::File> file_;
  bool write_failed_ = false;
  int64_t received_ = 0;
  ProgressCallback progress_;
};

}  // namespace xqp

#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "platform/files/file.h"
#include "protocol/base/message_source.h"
#include "protocol/rorav/compose_data.h"
#include "protocol/rorav/mail_request.h"
#include "protocol/rorav/mail_response.h"

namespace rorav {

// What may be long: it goes and comes in pieces, of which the client never holds more than one.

// On the thread that asked. total: 0 where nobody knows it.
using TransferProgress = std::function<void(int64_t done, int64_t total)>;

struct GetMessageDataParam : MailRequestParam {
  std::string mid;
  int64_t part = 0;    // 0: the whole message
  std::string folder;  // gets it as a file; "": it comes as a text
};

class GetMessageDataRequest final : public MailRequest {
 public:
  explicit GetMessageDataRequest(const GetMessageDataParam& param);

 private:
  std::string GetBody() const override;
  std::string BodyFilePath() const override;

  const std::string mid_, folder_;
  const int64_t part_;
};

struct MessageDataResult : xqp::JsonResult {
  std::string data;  // the bytes, or the path of the file
};

class GetMessageDataResponseSerializer final : public MailResponseSerializer {
 public:
  using MailResponseSerializer::MailResponseSerializer;
  void OpenBodyFile(const std::string& path) override;
  std::shared_ptr<xqp::JsonResult> GetResult() override;
  void DeleteFile();  // once the request has failed, on any thread

 private:
  std::shared_ptr<xqp::JsonResult> NewResult() const override { return std::make_shared<MessageDataResult>(); }

  std::string path_;
};

struct ComposeWithMIMEParam : MailRequestParam {
  ComposeWithMIMEData data;
  TransferProgress progress;
};

class ComposeMIMERequest final : public MailRequest {
 public:
  explicit ComposeMIMERequest(const ComposeWithMIMEParam& param);

 private:
  void PrepareBody() override {}
  std::string GetCookie() const override { return options_; }
  void FillPUBody(xqp::PU* unit) override;
  bool HasMoreChunks() const override { return sent_ < size_; }

  const std::string options_;
  const TransferProgress progress_;
  const std::shared_ptr<mail::MessageSource> message_;
  const int64_t size_;
  int64_t sent_ = 0;
};

struct UploadAttachParam : MailRequestParam {
  std::string path, compose_id;
  int32_t attachment_id = 0;
  int64_t size = 0;  // which the server was told
  TransferProgress progress;
};

// A file that has another size by now, or becomes shorter meanwhile, ends the request.
class UploadAttachRequest final : public MailRequest {
 public:
  explicit UploadAttachRequest(const UploadAttachParam& param);

 private:
  void PrepareBody() override;
  std::string GetCookie() const override;
  void FillPUBody(xqp::PU* unit) override;
  bool HasMoreChunks() const override { return sent_ < size_; }

  const std::string path_, compose_id_;
  const int32_t attachment_id_;
  const int64_t size_;
  const TransferProgress progress_;
  platform::File file_;
  int64_t sent_ = 0;
};

}  // namespace rorav

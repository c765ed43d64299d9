#include "protocol/services/picture_upload.h"

#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/files/files.h"
#include "platform/http/url.h"
#include "protocol/channel/command_request.h"
#include "protocol/services/signed_answer.h"
#include "protocol/signing/seed_token.h"

namespace xqp {
namespace {

constexpr char kErrorDomain[] = "XQP upload picture error domain";
constexpr int64_t kMostBytes = 4 << 20;  // the windows take less

struct UploadPictureResult final : JsonResult {
  SignedAnswer answer;
  std::string url;
};

class UploadPictureRequest final : public CommandRequest {
 public:
  UploadPictureRequest(std::string path, int64_t time)
      : CommandRequest(RequestParam(kEnterpriseService)), path_(std::move(path)), time_(time) {}

 private:
  void PrepareBody() override {
    constexpr int32_t kUnreadable = 1;
    std::string picture = platform::ReadFile(path_, kMostBytes).value_or("");
    if (picture.empty()) return Fail(kErrorDomain, kUnreadable);
    SetBody(std::move(picture));
  }
  void FillPUHeader(PU* unit) override {
    unit->AddHeader(ExtHeader::kFunction, "xqpqxc:signPicture");
    unit->AddHeader(ExtHeader::kTimeToken, std::to_string(time_));
    unit->AddHeader(ExtHeader::kRequestToken, protocol::MakeSeedToken1(time_));
  }

  const std::string path_;
  const int64_t time_;
};

class UploadPictureResponse final : public Response {
 public:
  std::shared_ptr<JsonResult> GetResult() override {
    constexpr int32_t kNoObject = 3;
    auto result = std::static_pointer_cast<UploadPictureResult>(Response::GetResult());
    if (!result->success) return result;
    const shared::Json answer = shared::JsonRead(body());
    if (!answer.IsObject()) return MakeError(kErrorDomain, kNoObject);
    result->answer = ReadSignedAnswer(answer);
    answer.Get("imgUrl", &result->url);
    return result;
  }

 private:
  std::shared_ptr<JsonResult> NewResult() const override { return std::make_shared<UploadPictureResult>(); }
};

void Upload(const std::string& path, int64_t time, int attempts, UploadPictureCallback callback) {
  const auto request = std::make_shared<UploadPictureRequest>(path, time);
  request->SetResponse(std::make_shared<UploadPictureResponse>());
  request->Start([=, callback = std::move(callback)](RequestStatus, const std::shared_ptr<JsonResult>& result) {
    const auto& uploaded = static_cast<const UploadPictureResult&>(*result);
    const SignedAnswer& answer = uploaded.answer;
    if (answer.code == kOtherClock && attempts > 1) return Upload(path, answer.time, attempts - 1, callback);
    const bool done = answer.code == 200 && platform::http::Url::Parse(uploaded.url);
    if (!done) LOG(ERROR) << "Upload picture failure, code " << answer.code;
    callback(done, done ? uploaded.url : "");
  });
}

}  // namespace

void UploadPicture(const std::string& path, UploadPictureCallback callback) {
  constexpr int kAttempts = 2;
  Upload(path, platform::NowSeconds(), kAttempts, std::move(callback));
}

}  // namespace xqp

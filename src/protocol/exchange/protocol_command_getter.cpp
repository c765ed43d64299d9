#include "protocol/exchange/protocol_command_getter.h"

#include "platform/base/log.h"
#include "protocol/base/certificate_fault.h"
#include "shared/address_text.h"

namespace as {

ProtocolCommandGetter::ProtocolCommandGetter(ServerPtr server, bool use_user_part)
    : server_(std::move(server)), request_(server_->url, http::Method::kOptions) {
  const std::string part = use_user_part ? shared::GetMailUser(server_->user) : "";
  request_.SetFetcherSetupCallback([this, user = part.empty() ? server_->user : part](http::Fetcher* fetcher) {
    fetcher->SetStayEncrypted(true);
    fetcher->AddHeader("Authorization: " + MakeAuthorization(*server_, user));
  });
  request_.SetCompletionCallback([this](http::Fetcher* fetcher) { OnComplete(*fetcher); });
}

void ProtocolCommandGetter::Start(Callback callback) {
  callback_ = std::move(callback);
  request_.Start();
}

void ProtocolCommandGetter::OnComplete(const http::Fetcher& fetcher) {
  LOG(INFO) << "Exchange OPTIONS return code: " << fetcher.code();
  const Callback callback = std::move(callback_);  // it may destroy this request
  if (fetcher.code() != 200) {
    const auto error = std::make_shared<shared::Error>(*MakeHttpError(fetcher));
    if (fetcher.has_bad_certificate()) error->description = mail::kBadCertificate;
    return callback(error, 0, 0);
  }
  callback(nullptr, ParseCommandList(fetcher.GetHeader("MS-ASProtocolCommands")),
           ParseProtocolVersions(fetcher.GetHeader("MS-ASProtocolVersions")));
}

}  // namespace as

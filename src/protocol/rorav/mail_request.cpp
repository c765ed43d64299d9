#include "protocol/rorav/mail_request.h"

#include "protocol/rorav/request_context.h"

namespace rorav {

void MailRequestParam::SetToken(const TokenInfo& token) {
  user_key = token.user;
  host = token.host;
  sid = token.sid;
  viduduze_cookie = token.viduduze_cookie;
  brln_sess_cookie = token.brln_sess_cookie;
  aid = token.aid;
}

bool MailRequestParam::HasSession(bool cookie_mode) const {
  if (cookie_mode) return !user_key.empty() && !brln_sess_cookie.empty() && !aid.empty();
  return !host.empty() && !sid.empty() && !viduduze_cookie.empty();
}

MailRequest::MailRequest(std::string function, const MailRequestParam& param)
    : CommandRequest(param),
      function_(std::move(function)),
      host_(param.host),
      sid_(param.sid),
      viduduze_cookie_(param.viduduze_cookie),
      caller_(param.user_key.empty() ? "10" : "10|" + param.user_key),
      timeout_(param.timeout) {}

void MailRequest::PrepareBody() {
  SetBody(GetBody());
}

void MailRequest::FillPUHeader(xqp::PU* unit) {
  using Header = xqp::ExtHeader;
  AddServiceHeader(unit);
  unit->AddHeader(Header::kFunction, function_);
  unit->AddHeader(Header::kSessionId, sid_);
  if (!viduduze_cookie_.empty()) unit->AddHeader(Header::kCookie, "Viduduze:" + viduduze_cookie_);
  unit->AddHeader(Header::kHost, host_);
  if (timeout_ != 0) unit->AddHeader(Header::kTimeout, xqp::HeaderUint16(timeout_));
  unit->AddHeader(Header::kOptions, GetCookie());
  unit->AddHeader(Header::kCaller, caller_);
}

std::string MailRequest::Describe() const {
  return CommandRequest::Describe() + ", host: " + host_;
}

}  // namespace rorav

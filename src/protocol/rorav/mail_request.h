#pragma once

#include <cstdint>
#include <string>

#include "protocol/channel/command_request.h"
#include "protocol/rorav/request_context.h"

namespace rorav {

// What every webmail request is told. Operations derive theirs and add their own values; the session comes from the
// account's token, by `RequestWrapper`.
struct MailRequestParam : xqp::RequestParam {
  MailRequestParam() : RequestParam(xqp::kMailService) {}

  void SetToken(const TokenInfo& token);
  // What the server needs to know who asks. In cookie mode the others are not asked for.
  bool HasSession(bool cookie_mode) const;

  std::string host;
  std::string sid;
  std::string viduduze_cookie;
  std::string brln_sess_cookie;
  std::string aid;
  uint16_t timeout = 60;  // seconds, for the server
};

// One function of the webmail server, such as "mbox:getAllFolders". Operations derive theirs, made from their own
// parameter record, and override what it sends:
//
//   class EmptyFolderRequest final : public MailRequest {
//    public:
//     explicit EmptyFolderRequest(const EmptyFolderParam& param) : MailRequest("mbox:emptyFolder", param), … {}
//    private:
//     std::string GetBody() const override;
//   };
class MailRequest : public xqp::CommandRequest {
 public:
  MailRequest(std::string function, const MailRequestParam& param);

 protected:
  virtual std::string GetBody() const { return {}; }    // JSON
  virtual std::string GetCookie() const { return {}; }  // JSON of options, for functions whose body is something else

  void PrepareBody() override;  // the body is that of GetBody; a request that brings its own overrides it
  void FillPUHeader(xqp::PU* unit) override;
  std::string Describe() const override;

 private:
  const std::string function_, host_, sid_, viduduze_cookie_;
  const std::string caller_;
  const uint16_t timeout_;
};

}  // namespace rorav

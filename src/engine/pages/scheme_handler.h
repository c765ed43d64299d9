#pragma once

namespace qx::internal {

// Answers everything that pages ask of the client's own scheme: pages, pictures, mail bodies, attachments, meetings.
class SchemeHandlerFactory {
 public:
  static void Install();  // once, when the engine has started
};

}  // namespace qx::internal

#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "engine/pages/js_module.h"

namespace qx {

// Module "storage": attachments of the mails that a page shows. Pages name ids, never paths. What the user has asked
// for goes on when the page closes.
class JsStorageModule : public JsModule {
 public:
  JsStorageModule();

  using DownloadHugeAttachCallback =
      std::function<void(int64_t account, int64_t mail, int64_t attachment, const std::string& target_path)>;
  void SetDownloadHugeAttachCallback(DownloadHugeAttachCallback callback);

 private:
  void OpenAttachment(const std::string& params, const JsQueryPtr& query);
  void SaveAttachment(const std::string& params, const JsQueryPtr& query);
  void SaveAllAttachments(const std::string& params, const JsQueryPtr& query);
  void FetchAttachment(const std::string& params, const JsQueryPtr& query);
  void CancelAttachment(const std::string& params, const JsQueryPtr& query);
  void GetAttachmentProgress(const std::string& params, const JsQueryPtr& query);
  void DownloadHugeAttachment(const std::string& params, const JsQueryPtr& query);
  void DragAttachments(const std::string& params, const JsQueryPtr& query);
  void CloseSysFake(const std::string& params, const JsQueryPtr& query);

  DownloadHugeAttachCallback download_huge_;
};

}  // namespace qx

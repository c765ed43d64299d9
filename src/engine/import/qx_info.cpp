#include "engine/import/qx_info.h"

#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "shared/json.h"
#include "shared/version.h"

namespace migration {
namespace {

constexpr char kName[] = "qxinfo";

void Write(const std::string& path, const std::string& text) {
  LOG(INFO) << "Migration update qxinfo: " << text;
  if (platform::WriteFile(path, text)) {
    LOG(INFO) << "Migration update qxinfo success.";
  } else {
    PLOG(ERROR) << "Migration update qxinfo failure.";
  }
}

}  // namespace

std::string MakeQxInfo(ImportStatus status) {
  return shared::JsonWrite(shared::Json::Object{{"importStatus", int32_t{status}},
                                                {"version", shared::GetAppVersion()},
                                                {"installPath", platform::GetProgramFile()}});
}

void WriteQxInfo(const std::string& data_folder, const std::string& text) {
  Write(platform::JoinPath(data_folder, kName), text);
}

std::string QxInfoErrorText(const std::string& data_folder, const std::string& text) {
  return shared::JsonWrite(shared::Json::Object{{"path", platform::JoinPath(data_folder, kName)}, {"data", text}});
}

void WriteQxInfoLater(const std::string& error_text) {
  const shared::Json error = shared::JsonRead(error_text);
  std::string path, text;
  if (error.Get("path", &path) && !path.empty() && error.Get("data", &text)) Write(path, text);
}

}  // namespace migration

#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "platform/web/script_query.h"
#include "platform/window/events.h"

// What the scripts of a page may ask of native code. UI thread.
namespace qx {

using JsQueryPtr = platform::web::ScriptQueryPtr;

// One method of a module. Parameters travel as JSON text.
class JsMethodHandler {
 public:
  explicit JsMethodHandler(std::string name) : name_(std::move(name)) {}
  virtual ~JsMethodHandler() = default;
  virtual void HandleMethod(const std::string& params, const JsQueryPtr& query) = 0;
  const std::string& name() const { return name_; }

 private:
  const std::string name_;
};

// Methods and child modules by name. Does not know the page.
class JsModule {
 public:
  using Method = std::function<void(const std::string& params, const JsQueryPtr& query)>;

  explicit JsModule(std::string name);
  virtual ~JsModule();
  JsModule(const JsModule&) = delete;

  // A later one of the same name takes the place of the earlier.
  void RegisterMethodHandler(std::unique_ptr<JsMethodHandler> handler);
  void RegisterMethod(std::string name, Method run);
  void RegisterModule(std::shared_ptr<JsModule> child);
  const std::string& name() const { return name_; }

 protected:
  std::shared_ptr<JsMethodHandler> FindMethod(std::string_view path) const;  // "writer.previewAttachment"; null
  virtual platform::WindowId GetOwnerWindow() const;                         // for dialogs; 0: none

 private:
  const std::string name_;
  JsModule* parent_ = nullptr;
  std::map<std::string, std::shared_ptr<JsMethodHandler>, std::less<>> methods_;
  std::map<std::string, std::shared_ptr<JsModule>, std::less<>> modules_;
};

}  // namespace qx

#pragma once

#include <functional>
#include <memory>
#include <string>

namespace platform::web {

// A request of a page of the own profile to the own scheme. Answer it now or later, on any thread; one that is dropped
// unanswered fails.
class SchemeRequest {
 public:
  virtual ~SchemeRequest() = default;

  virtual const std::string& url() const = 0;
  virtual const std::string& initiator() const = 0;  // "" when native code loads the page, else "quorvane://webui"
  virtual bool cancelled() const = 0;                // the page is gone: stop working
  virtual void Answer(const std::string& mime_type, std::string body) = 0;
  virtual void AnswerFile(const std::string& mime_type, const std::string& path) = 0;  // streamed, also large files
  virtual void NotFound() = 0;
  virtual void Denied() = 0;
};
using SchemeRequestPtr = std::shared_ptr<SchemeRequest>;

void SetSchemeHandler(std::function<void(const SchemeRequestPtr&)> handler);

}  // namespace platform::web

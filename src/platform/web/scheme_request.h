#pragma once

#include <functional>
#include <memory>
#include <string>

namespace platform::web {

// A request of a page of the own profile to the own scheme. Answer it now or later, on any thread; one that is dropped
// unanswered fails.
class SchemeRequest {
 public:
  struct Job;  // the engine's side
  explicit SchemeRequest(std::shared_ptr<Job> job);
  ~SchemeRequest();
  SchemeRequest(const SchemeRequest&) = delete;

  const std::string& url() const;
  const std::string& initiator() const;  // "" when native code loads the page, else "quorvane://webui"
  bool cancelled() const;                // the page is gone: stop working
  void Answer(const std::string& mime_type, std::string body);
  void AnswerFile(const std::string& mime_type, const std::string& path);  // streamed, also large files
  void NotFound();
  void Denied();

 private:
  const std::shared_ptr<Job> job_;
};
using SchemeRequestPtr = std::shared_ptr<SchemeRequest>;

void SetSchemeHandler(std::function<void(const SchemeRequestPtr&)> handler);

}  // namespace platform::web

#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "platform/base/exit_manager.h"
#include "protocol/rorav/request_wrapper.h"

namespace rorav {

// The one way to the webmail server: a function for each of its operations. Any thread with a runner, which hears the
// answer, exactly once and never during the call. An operation is three small classes and a function here:
//
//   void Core::EmptyFolder(int64_t account, const std::string& folder, ErrorCallback callback) {
//     auto param = std::make_shared<EmptyFolderParam>();
//     param->folder = folder;
//     Call<EmptyFolderRequest>(account, std::move(param), std::make_shared<MailResponseSerializer>(),
//                              [callback](const shared::ErrorPtr& error, xqp::JsonResult*) { callback(error); });
//   }
class Core {
 public:
  using ErrorCallback = std::function<void(const shared::ErrorPtr& error)>;
  // Makes of the user's name and password, which were found good, those of an account.
  using CommitCallback = std::function<void(int64_t account)>;
  using VerifyCallback =
      std::function<void(const TokenInfoPtr& token, const shared::ErrorPtr& error, const CommitCallback& commit)>;

  static Core* GetInstance() { return platform::Lazy<Core>::Get(); }

  // Once, at the start, before any call. Until then every call fails.
  void SetContextProvider(std::shared_ptr<ContextProvider> provider) { contexts_ = std::move(provider); }
  // Once, too: hears, on any thread, that tokens may have changed.
  void SetTokenListener(std::function<void()> listener) { on_tokens_ = std::move(listener); }

  // Also the check of a new password. Pushes follow the new token.
  void Login(int64_t account, const std::string& user, const std::string& password, TokenCallback callback);
  // For an account that is not there yet: nothing is stored before `commit` is called.
  void Verify(const std::string& user, const std::string& password, bool ignore, VerifyCallback callback);
  void Logout(int64_t account);
  void Refresh(int64_t account);  // the next call logs in anew

 private:
  friend class platform::Lazy<Core>;

  // done(error, result): null and what the reader has made, or an error and null.
  template <class Request, class Param, class Serializer, class Done>
  void Call(int64_t account, std::shared_ptr<Param> param, std::shared_ptr<Serializer> response, Done done) {
    using Wrapper = RequestWrapper<Request, Param, Serializer>;
    std::make_shared<Wrapper>(contexts_ ? contexts_->GetContext(account) : nullptr, std::move(param),
                              std::move(response))
        ->Start([done](const shared::ErrorPtr& error) mutable { done(error, nullptr); },
                [done](const std::shared_ptr<xqp::JsonResult>& result) mutable { done(nullptr, result.get()); });
  }

  void TellTokens();

  std::shared_ptr<ContextProvider> contexts_;
  std::function<void()> on_tokens_;
};

}  // namespace rorav

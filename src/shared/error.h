#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

namespace shared {

// What completions get; a null pointer means success.
struct Error {
  enum Category : int32_t { kNone, kLogic, kNet, kSystem, kDatabase, kMigration };

  explicit Error(int32_t category = kNone, uint32_t code = 0, std::string domain = {}, std::string description = {},
                 std::string user_info = {})
      : category(category),
        code(code),
        domain(std::move(domain)),
        description(std::move(description)),
        user_info(std::move(user_info)) {}

  int32_t category;
  uint32_t code;            // within the category: of a mail session, of the database
  std::string domain;       // where it arose
  std::string description;  // for the log
  std::string user_info;    // for the window that tells the user
};
using ErrorPtr = std::shared_ptr<const Error>;

ErrorPtr MakeLogicError(uint32_t code, std::string domain, std::string description);
ErrorPtr MakeNetError(uint32_t code, std::string domain, std::string description);
ErrorPtr MakeDatabaseError(uint32_t code, std::string domain, std::string description);

// "DidFetchBody@fetch_mail_flow.cpp:12": the domain of an internal failure.
std::string FormatLocation(std::string_view file, std::string_view function, int line);

// Of a mail session: only the user's settings or the provider's can help. The numbers are those of mail::ErrorCode.
bool IsSignInError(const ErrorPtr& error);

std::string ToText(const Error& error);  // {Category: Net, Code: 7, Domain: x, Description: }
std::string ToText(const ErrorPtr& error);

}  // namespace shared

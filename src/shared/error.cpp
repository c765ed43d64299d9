#include "shared/error.h"

namespace shared {

ErrorPtr MakeLogicError(uint32_t code, std::string domain, std::string description) {
  return std::make_shared<Error>(Error::kLogic, code, std::move(domain), std::move(description));
}

ErrorPtr MakeNetError(uint32_t code, std::string domain, std::string description) {
  return std::make_shared<Error>(Error::kNet, code, std::move(domain), std::move(description));
}

ErrorPtr MakeDatabaseError(uint32_t code, std::string domain, std::string description) {
  return std::make_shared<Error>(Error::kDatabase, code, std::move(domain), std::move(description));
}

std::string FormatLocation(std::string_view file, std::string_view function, int line) {
  file.remove_prefix(file.rfind('/') + 1);
  return std::string(function) + "@" + std::string(file) + ":" + std::to_string(line);
}

std::string ToText(const Error& error) {
  static constexpr std::string_view kCategories[] = {"None", "Logic", "Net", "System", "Database", "Migration"};
  const bool known = error.category >= 0 && error.category < static_cast<int32_t>(std::size(kCategories));
  return "{Category: " + std::string(known ? kCategories[error.category] : "Unknown") +
         ", Code: " + std::to_string(error.code) + ", Domain: " + error.domain + ", Description: " + error.description +
         "}";
}

std::string ToText(const ErrorPtr& error) {
  return error ? ToText(*error) : "{Error: null}";
}

}  // namespace shared

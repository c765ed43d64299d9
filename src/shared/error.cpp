/*
 * Makes the shared, immutable errors that completions get, picks out those of signing in and
 * writes errors as text. The makers differ only in the category, on which the meaning of a code
 * depends.
 */
#include "shared/error.h"

#include <algorithm>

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
  // Without a slash rfind gives npos, and npos + 1 wraps to 0, so a bare file name stays whole.
  file.remove_prefix(file.rfind('/') + 1);
  return std::string(function) + "@" + std::string(file) + ":" + std::to_string(line);
}

bool IsSignInError(const ErrorPtr& error) {
  // Wrong password; IMAP switched off, too much traffic, too many connections, an application password wanted (Gmail);
  // Yahoo unavailable.
  static constexpr uint32_t kCodes[] = {5, 6, 7, 8, 10, 41};
  // Null means success and is ruled out first. The category counts too, as a database error may
  // have a code 5 of its own.
  return error && error->category == Error::kNet && std::ranges::find(kCodes, error->code) != std::end(kCodes);
}

std::string ToText(const Error& error) {
  // In the order of Error::Category, whose value is the index.
  static constexpr std::string_view kCategories[] = {"None", "Logic", "Net", "System", "Database", "Migration"};
  // The category is a plain number: 6 gives "Unknown" instead of a read past the table.
  const bool known = error.category >= 0 && error.category < static_cast<int32_t>(std::size(kCategories));
  return "{Category: " + std::string(known ? kCategories[error.category] : "Unknown") +
         ", Code: " + std::to_string(error.code) + ", Domain: " + error.domain + ", Description: " + error.description +
         "}";
}

std::string ToText(const ErrorPtr& error) {
  return error ? ToText(*error) : "{Error: null}";
}

}  // namespace shared

#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "protocol/imap/search_expression.h"
#include "shared/index_set.h"

namespace mail {

// One command without its tag. Texts that may not stand in a line travel as literals.
class IMAPCommand {
 public:
  explicit IMAPCommand(std::string text) : pieces_{std::move(text)} {}
  IMAPCommand& Add(std::string_view text);      // as it is
  IMAPCommand& AddText(std::string_view text);  // quoted, or a literal
  // A password follows, or what the user looks for: the log ends here.
  IMAPCommand& BeginSecret();
  // Plain text and literals take turns.
  const std::vector<std::string>& pieces() const { return pieces_; }
  std::string GetPublicText() const;
  bool has_secret() const { return public_size_ != std::string::npos; }

 private:
  std::vector<std::string> pieces_;
  size_t public_size_ = std::string::npos;  // of all pieces together
};

// The sets that one command after the other names: "1:5,7". Each has at most 50 ranges, so that no line gets too long.
std::vector<std::string> SplitUids(const shared::IndexSet& uids);
std::string FormatUids(const shared::IndexSet& uids);

void AddSearchKey(const IMAPSearchExpression& expression, IMAPCommand* command);
bool IsAscii(const IMAPSearchExpression& expression);
// What may be found: for "100:*" servers also give the last message when its UID is below 100.
shared::IndexSet GetSearchBound(const IMAPSearchExpression& expression);

// "17-Jul-1996 02:44:25 -0700", in the local zone, and back. 0: unreadable.
std::string FormatIMAPDate(int64_t ms);
int64_t ParseIMAPDate(std::string date);

}  // namespace mail

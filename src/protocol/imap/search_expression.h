#pragma once

#include <string>
#include <vector>

#include "shared/index_set.h"

namespace mail {

struct IMAPSearchExpression {
  enum Kind {
    Uids = 1,
    From = 2,
    To = 3,
    Cc = 4,
    Bcc = 5,
    Recipients = 6,  // To, Cc or Bcc
    Subject = 7,
    Text = 8,
    Body = 9,
    Or = 34,
    And = 35
  };
  Kind kind = Uids;
  shared::IndexSet uids;
  std::string word;                         // UTF-8
  std::vector<IMAPSearchExpression> parts;  // two of them, for Or and And
};

}  // namespace mail

#pragma once

#include <cstdint>

namespace mail {

// What the error's code does not tell: of a mail that failed for who tries again by himself, of the server for the next
// mail.
struct SendResult {
  uint64_t largest_mail = 0;  // bytes that the server takes; 0: it does not say
  bool passing = false;       // the server asks to try again later (4xx)
  bool unconfirmed = false;   // it got all of the mail and did not answer: it may have delivered it
};

}  // namespace mail

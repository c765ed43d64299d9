#pragma once

namespace mail {

// What the error's code does not tell of a mail that failed, for who tries again by himself.
struct SendResult {
  bool passing = false;      // the server asks to try again later (4xx)
  bool unconfirmed = false;  // it got all of the mail and did not answer: it may have delivered it
};

}  // namespace mail

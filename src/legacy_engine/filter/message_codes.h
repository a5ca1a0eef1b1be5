// The filters show their messages with codes. Those of others keep the form that the program wants.
#pragma once

#include "runtime/errors/error_log.h"

namespace quorl {

class MessageCodes {
 public:
  MessageCodes() : were_shown_(ErrTestOptFlags(EO_MSG_CODES)) { ErrSetOptFlags(EO_MSG_CODES); }
  ~MessageCodes() {
    if (!were_shown_) ErrClearOptFlags(EO_MSG_CODES);
  }
  MessageCodes(const MessageCodes&) = delete;
  MessageCodes& operator=(const MessageCodes&) = delete;

 private:
  const bool were_shown_;
};

}  // namespace quorl

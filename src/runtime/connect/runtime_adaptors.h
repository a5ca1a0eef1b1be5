// Joins the connection library to the runtime: its lock is a read/write lock, its log the error
// posting, its registry the configuration files.
#pragma once

#include <cstdint>

#include "runtime/connect/handles.h"
#include "runtime/threads/locks.h"

namespace quorl {

// Installs the three and seeds the standard random generator. Null: the runtime's own settings.
void CONNECT_Init(const char* config_file);

// With a null lock a new one is made, which the handle owns.
MT_LOCK MT_LOCK_c2c(QelRW lock, bool pass_ownership);
LOG LOG_c2c();
REG REG_c2c(const char* config_file);

int32_t g_ZORV_ConnectSrandAddend();
extern uint32_t g_ZORV_ConnectRandomSeed;

}  // namespace quorl

#include "library/entry.h"

#include <stdlib.h>

#include <fstream>

#include "platform/base/run_loop.h"
#include "platform/system/instance_channel.h"
#include "shared/channel_name.h"

// Stands in for the client: writes "started" into the file RECORD, then, with LISTEN set, the first command line of
// another start.
int QXEntry(int, const QXEntryParams* params) {
  std::ofstream record(getenv("RECORD"), std::ios::app);
  if (!getenv("LISTEN")) {
    record << "started" << std::endl;
    return 40 + params->log_flag_a + params->log_flag_b;
  }
  platform::PlainLoop loop;
  platform::RunLoop run;
  platform::InstanceChannel channel;
  const bool listens = channel.Listen(shared::kInstanceChannelName, [&](const std::string& line) {
    record << line << std::endl;
    run.Quit();
    return true;
  });
  record << (listens ? "started" : "refused") << std::endl;
  run.Run();
  return 0;
}

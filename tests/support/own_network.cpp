#include "own_network.h"

#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <vector>

void enterOwnNetwork(char** arguments) {
  if (std::getenv("QUORVEX_OWN_NETWORK")) return;
  setenv("QUORVEX_OWN_NETWORK", "1", 1);
  std::vector<const char*> command = {
      "unshare", geteuid() == 0 ? "-mn" : "-rmn", "sh", "-c",
      "ip link set lo up && ip route add 255.255.255.255 dev lo src 127.0.0.1 &&"
      // Some tests open more connections than a user's programs may have without asking.
      " ulimit -n $(ulimit -Hn) && exec \"$0\" \"$@\""};
  while (*arguments) command.push_back(*arguments++);
  command.push_back(nullptr);
  execvp(command[0], const_cast<char**>(command.data()));
  std::perror("unshare");
  std::exit(1);
}

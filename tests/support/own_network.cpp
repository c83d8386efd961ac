// The main of tests that open ports. The server's ports are fixed, so each run gets a network of its own,
// where it disturbs no other test and no running server.

#include <gmock/gmock.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <vector>

int main(int argc, char** argv) {
  if (!std::getenv("QUORVEX_OWN_NETWORK")) {
    setenv("QUORVEX_OWN_NETWORK", "1", 1);
    std::vector<const char*> command = {
        "unshare", geteuid() == 0 ? "-n" : "-rn", "sh", "-c",
        "ip link set lo up && ip route add 255.255.255.255 dev lo src 127.0.0.1 && exec \"$0\" \"$@\""};
    command.insert(command.end(), argv, argv + argc + 1);
    execvp(command[0], const_cast<char**>(command.data()));
    std::perror("unshare");
    return 1;
  }
  testing::InitGoogleMock(&argc, argv);
  return RUN_ALL_TESTS();
}

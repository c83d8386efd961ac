// The main of tests that open ports.

#include <gmock/gmock.h>

#include "own_network.h"

int main(int argc, char** argv) {
  enterOwnNetwork(argv);
  testing::InitGoogleMock(&argc, argv);
  return RUN_ALL_TESTS();
}

#pragma once

#include <string>

// The front web server's certificate, which signs itself for the board's address.
class WebProtocolManager {
 public:
  // "0.0.0.0" stands for the board's first address. False when the present certificate is for this address. A
  // failure throws std::runtime_error and leaves the present one in place.
  static bool makeCertificate(std::string address);

  // Lets the web server read its configuration and certificate again.
  static void reloadWebServer();
};

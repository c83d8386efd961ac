#pragma once

#include <string>

// nginx, which stands in front of this server.
namespace rest {

// Makes nginx a certificate for the address, which signs itself. "0.0.0.0" stands for the board's first
// address. False when the present certificate is for this address, or one that others have signed. A failure
// throws std::runtime_error and leaves the present one in place.
bool makeCertificate(std::string address);

// Lets nginx read its configuration and certificate again.
void reloadWebServer();

}  // namespace rest

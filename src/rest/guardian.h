#pragma once

class WebRequest;

// Decides which changes every operator may make, and which only one with permission 1. Whoever has logged in
// may read everything.
class Guardian {
 public:
  static bool permit(const WebRequest& request);
};

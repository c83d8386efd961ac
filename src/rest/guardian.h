#pragma once

class WebRequest;

// Decides which changes only an operator with permission 1 may make. Everything else is free to whoever has
// logged in.
class Guardian {
 public:
  static bool permit(const WebRequest& request);
};

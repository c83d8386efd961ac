// make_data SCHEMA DATA enciphers the base schema as a new database is made from it.

#include <fstream>
#include <iterator>
#include <string>

#include "common/crypto/symmetric.h"

int main(int, char** arguments) {
  std::ifstream schema(arguments[1], std::ios::binary);
  std::string text(std::istreambuf_iterator<char>(schema), {});
  if (text.empty()) return 1;
  text.append((16 - text.size() % 16) % 16, '\n');
  std::ofstream data(arguments[2], std::ios::binary);
  data << quorvex::crypto::symmetric::encryptAES(text, {});
  return data.flush() ? 0 : 1;
}

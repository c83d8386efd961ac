#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <vector>

namespace quorvex::database {

// The entities of a list that may be long: each call reads the next few, and none after the last. All of them
// at once would take a hundred megabytes.
template <class T>
using Pieces = std::function<std::vector<T>()>;

// Those of the ids, by a function that reads some. Between its calls others may write.
template <class Read>
auto inPieces(std::vector<std::int64_t> ids, Read read, std::size_t most = 50) {
  return [ids = std::move(ids), read, most, done = std::size_t{0}]() mutable {
    decltype(read(ids)) piece;
    while (piece.empty() && done < ids.size()) {  // all of a piece may be gone by now
      const auto begin = ids.begin() + done;
      done = std::min(done + most, ids.size());
      piece = read({begin, ids.begin() + done});
    }
    return piece;
  };
}

// For whoever needs the whole list.
template <class T>
std::vector<T> inOnePiece(const Pieces<T>& next) {
  std::vector<T> all;
  for (std::vector<T> piece = next(); !piece.empty(); piece = next())
    all.insert(all.end(), piece.begin(), piece.end());
  return all;
}

}  // namespace quorvex::database

#pragma once

// What rows of the tables of script/bench are measured and printed with. Times are in milliseconds.

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <string>
#include <vector>

using Clock = std::chrono::steady_clock;
using Times = std::vector<double>;

inline double timeSince(Clock::time_point begin) {
  return std::chrono::duration<double, std::milli>(Clock::now() - begin).count();
}

inline double median(Times times) {
  std::sort(times.begin(), times.end());
  return times[times.size() / 2];
}

// The begin of a row, with ours and the bare engine's or with the median and the worst.
inline void printTimes(const std::string& what, double time, double other) {
  const auto digits = [](double value) { return value < 10 ? 2 : value < 100 ? 1 : 0; };
  std::printf("| %-52s | %6.*f ms | %8.*f ms |", what.c_str(), digits(time), time, digits(other), other);
}

// Ours and the bare engine take turns, so that whatever else the machine does holds up both.
template <class Ours, class Bare>
void compare(const std::string& what, Ours&& ours, Bare&& bare) {
  Times times, bareTimes;
  bare();  // reads what stays in memory
  ours();
  for (const auto begin = Clock::now(); times.size() < 5 || timeSince(begin) < 2000;) {
    auto turn = Clock::now();
    bare();
    bareTimes.push_back(timeSince(turn));
    turn = Clock::now();
    ours();
    times.push_back(timeSince(turn));
  }
  printTimes(what, median(times), median(bareTimes));
  std::printf(" %5.2f |\n", median(times) / median(bareTimes));
}

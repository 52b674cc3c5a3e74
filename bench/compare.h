// Runs bare requests and the library in turns, for a case with manual time.
#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <vector>

namespace kivo::fs::bench {

inline void Check(bool ok) {
  if (!ok) abort();
}

inline double Median(std::vector<double> values) {
  const auto middle = values.begin() + values.size() / 2;
  std::nth_element(values.begin(), middle, values.end());
  return *middle;
}

template <class Work>
double Seconds(const Work& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// The time of the bare requests over that of the library.
template <class Bare, class Ours>
double Compare(benchmark::State& state, const Bare& bare, const Ours& ours) {
  bare();
  ours();
  double ofBare = 0, ofOurs = 0;
  for (auto _ : state) {
    ofBare += Seconds(bare);
    const double seconds = Seconds(ours);
    ofOurs += seconds;
    state.SetIterationTime(seconds);
  }
  return ofBare / ofOurs;
}

}  // namespace kivo::fs::bench

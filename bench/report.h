// How a benchmark tells a ratio and its target, so that scripts/bench can put them into its table.
#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <initializer_list>
#include <string>

namespace kivo::fs::bench {

// Lowers `best` to the time that a few rounds take: the best one met no other load.
template <class Work>
void Time(std::chrono::steady_clock::duration* best, Work work, int rounds = 50) {
  auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < rounds; i++) work();
  *best = std::min(*best, std::chrono::steady_clock::now() - start);
}

struct Ratio {
  double value;
  double atLeast = 0;  // the target is one of these two, or there is none
  double atMost = 0;
  const char* name = "";  // where a case has several
};

inline void Report(benchmark::State& state, std::initializer_list<Ratio> ratios) {
  std::string label;
  for (const Ratio& ratio : ratios) {
    const bool missed = ratio.atMost > 0 ? ratio.value > ratio.atMost : ratio.value < ratio.atLeast;
    char target[32] = "none";
    if (ratio.atLeast > 0) snprintf(target, sizeof target, "%g or more", ratio.atLeast);
    if (ratio.atMost > 0) snprintf(target, sizeof target, "%g at most", ratio.atMost);
    char text[160];
    snprintf(text, sizeof text, "[%s|%.2f|%s%s]", ratio.name, ratio.value, target,
             missed ? ", missed" : "");
    label += text;
  }
  state.SetLabel(label);
}

inline void Report(benchmark::State& state, const Ratio& ratio) { Report(state, {ratio}); }

}  // namespace kivo::fs::bench

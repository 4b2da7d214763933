// Benchmarks stand in groups that run side by side: the library, the loop that anyone would write, and a
// copy of the same bytes, the limit that memory sets.
//
//   static Group mean = Group("mean 3x3 32f")
//                           .add("kelcv", [] { keliFilterLowpassBorder_32f_C1R(...); })
//                           .add("plain loop", [] { ... })
//                           .add("copy", [] { copy(source, target); });
#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>
#include <utility>

#include "kelcv.h"

namespace kel::bench {

class Group {
 public:
  explicit Group(std::string name) : name_(std::move(name)) {}

  template <class Run> Group& add(const std::string& contender, Run run) {
    const auto measure = [run](benchmark::State& state) {
      for (auto _ : state) {
        run();
        benchmark::ClobberMemory();
      }
    };
    benchmark::RegisterBenchmark((name_ + "/" + contender).c_str(), measure)->Unit(benchmark::kMicrosecond);
    return *this;
  }

 private:
  std::string name_;
};

// A frame of 1920 x 1080 pixels, or another size, full of unremarkable values: bytes from 1 to 251, and
// for floats and 16-bit pixels the same numbers.
template <class T> class Frame {
 public:
  const int width, height, channels, step;

  explicit Frame(int width = 1920, int height = 1080, int channels = 1)
      : width(width), height(height), channels(channels), step((width * channels * int(sizeof(T)) + 63) / 64 * 64) {
    data_ = static_cast<T*>(std::aligned_alloc(4096, (size_t(step) * size_t(height) + 4095) / 4096 * 4096));
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width * channels; ++x) row(y)[x] = T(1 + (x % 251 * 79 + y % 251 * 104) % 251);
    }
  }
  ~Frame() { std::free(data_); }
  Frame(const Frame&) = delete;
  Frame& operator=(const Frame&) = delete;

  T* row(int y) const { return reinterpret_cast<T*>(reinterpret_cast<char*>(data_) + int64_t(y) * step); }
  T* data() const { return data_; }
  KelSize size() const { return {width, height}; }
  size_t bytes() const { return size_t(step) * size_t(height); }

 private:
  T* data_;
};

// The limit: as many bytes as `to` has, read and written. Frames of different types may be mixed.
template <class A, class B> void copy(const Frame<A>& from, const Frame<B>& to) {
  for (size_t done = 0; done < to.bytes(); done += from.bytes()) {
    std::memcpy(reinterpret_cast<char*>(to.data()) + done, from.data(), std::min(from.bytes(), to.bytes() - done));
  }
}

}  // namespace kel::bench

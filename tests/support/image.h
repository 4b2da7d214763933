// Images and work buffers for tests, laid so that no stray access goes unnoticed: they end at a page
// that cannot be read, and the bytes between rows and around them are marked and checked at the end.
#pragma once

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <limits>
#include <random>
#include <sstream>
#include <type_traits>

#include "kelcv/types.h"

namespace kel::test {

// Is this the slow build? Sweeps over thousands of sizes take fewer of them then.
inline constexpr bool kSanitized = KELCV_SANITIZED;

// `size` readable and writable bytes between two unreadable pages, filled with `mark`. They touch the
// page behind them, or the page before them if `atStart`, with `shift` marked bytes in between.
class GuardedBytes {
 public:
  GuardedBytes(size_t size, uint8_t mark, size_t shift = 0, bool atStart = false)
      : page_(size_t(sysconf(_SC_PAGESIZE))), inner_((size + shift + page_ - 1) / page_ * page_), mark_(mark) {
    map_ = static_cast<uint8_t*>(
        mmap(nullptr, inner_ + 2 * page_, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0));
    if (map_ == MAP_FAILED || mprotect(map_ + page_, inner_, PROT_READ | PROT_WRITE) != 0) std::abort();
    std::memset(map_ + page_, mark, inner_);
    data_ = atStart ? map_ + page_ + shift : map_ + page_ + inner_ - shift - size;
    size_ = size;
  }
  ~GuardedBytes() {
    for (uint8_t* p = map_ + page_; p < map_ + page_ + inner_; ++p) {
      if (p == data_) p += size_;
      if (p >= map_ + page_ + inner_) break;
      if (*p != mark_) {
        ADD_FAILURE() << "byte " << p - data_ << " written, outside of " << size_;
        break;
      }
    }
    munmap(map_, inner_ + 2 * page_);
  }
  GuardedBytes(const GuardedBytes&) = delete;
  GuardedBytes& operator=(const GuardedBytes&) = delete;

  uint8_t* data() const { return data_; }
  size_t size() const { return size_; }

 private:
  size_t page_, inner_, size_;
  uint8_t mark_;
  uint8_t *map_, *data_;
};

// A work buffer or record of exactly the size that a query reported, `misalignment` bytes past a
// multiple of 64 if one is given, else ending at the unreadable page. Filled with signalling NaNs, so that what was
// never written spoils the result, and stops whoever computes with it while there are Traps.
class Buffer {
 public:
  explicit Buffer(int64_t size, int misalignment = -1)
      : bytes_(size_t(size), 0xFF, misalignment < 0 ? 0 : size_t(-size - misalignment) & 63) {
    // Wherever floats and doubles begin. Every second float is a quiet NaN, since it makes the double signal.
    constexpr uint8_t pattern[] = {0xFF, 0xFF, 0xBF, 0x7F, 0xFF, 0xFF, 0xF7, 0x7F};
    for (uint8_t* p = data(); p < data() + size; ++p) *p = pattern[reinterpret_cast<uintptr_t>(p) % 8];
  }
  uint8_t* data() const { return bytes_.data(); }
  template <class T> T* as() const { return reinterpret_cast<T*>(bytes_.data()); }

 private:
  GuardedBytes bytes_;
};

// Where an image lies.
struct Layout {
  int gap = 0;           // marked bytes between two rows
  int shift = 0;         // marked bytes between the image and the unreadable page
  bool atStart = false;  // touch the page before the image, not the one behind it
};

template <class T> class Image {
 public:
  const int width, height, channels, step;

  explicit Image(int width, int height, int channels = 1, Layout layout = {})
      : width(width),
        height(height),
        channels(channels),
        step(width * channels * int(sizeof(T)) + layout.gap),
        bytes_(size_t(step) * size_t(height - 1) + size_t(width * channels) * sizeof(T), kMark, size_t(layout.shift),
               layout.atStart) {}
  ~Image() {
    for (int y = 0; y + 1 < height; ++y) {
      const uint8_t* row = bytes_.data() + int64_t(step) * y;
      for (int i = width * channels * int(sizeof(T)); i < step; ++i) {
        if (row[i] == kMark) continue;
        ADD_FAILURE() << "gap behind row " << y << " written";
        return;
      }
    }
  }

  KelSize size() const { return {width, height}; }

  // The address of an element, for the library; it may be unaligned, so tests use get and set.
  T* at(int x = 0, int y = 0, int c = 0) const {
    return reinterpret_cast<T*>(bytes_.data() + int64_t(step) * y + int64_t(x * channels + c) * int64_t(sizeof(T)));
  }
  T get(int x, int y, int c = 0) const {
    T value;
    std::memcpy(&value, at(x, y, c), sizeof(T));
    return value;
  }
  void set(int x, int y, int c, T value) { std::memcpy(at(x, y, c), &value, sizeof(T)); }
  void set(int x, int y, T value) { set(x, y, 0, value); }

  // Every element becomes f(x, y, c).
  template <class F> Image& fill(F f) {
    for (int y = 0; y < height; ++y)
      for (int x = 0; x < width; ++x)
        for (int c = 0; c < channels; ++c) set(x, y, c, T(f(x, y, c)));
    return *this;
  }

  // Evenly spread values from low to high, the same ones every time for the same seed.
  Image& randomize(uint32_t seed, double low, double high) {
    std::mt19937 random(seed);
    if constexpr (std::is_integral_v<T>) {
      std::uniform_int_distribution<int64_t> values{int64_t(low), int64_t(high)};
      return fill([&](int, int, int) { return values(random); });
    } else {
      std::uniform_real_distribution<double> values(low, high);
      return fill([&](int, int, int) { return values(random); });
    }
  }
  Image& randomize(uint32_t seed) {
    if constexpr (std::is_integral_v<T>) {
      return randomize(seed, double(std::numeric_limits<T>::min()), double(std::numeric_limits<T>::max()));
    } else {
      return randomize(seed, -1000, 1000);
    }
  }
  Image& copyFrom(const Image& other) {
    return fill([&](int x, int y, int c) { return other.get(x, y, c); });
  }

 private:
  static constexpr uint8_t kMark = std::is_floating_point_v<T> ? 0xFF : 0xA5;  // NaN, as a float
  GuardedBytes bytes_;
};

// Rows 1 GiB apart, in memory that is never touched in between: whoever counts bytes in 32 bits gets lost.
template <class T> class FarRows {
 public:
  static constexpr int step = 1 << 30;

  explicit FarRows(int rows) : bytes_(size_t(step) * size_t(rows)) {
    map_ = mmap(nullptr, bytes_, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (map_ == MAP_FAILED) std::abort();
  }
  ~FarRows() { munmap(map_, bytes_); }
  FarRows(const FarRows&) = delete;
  FarRows& operator=(const FarRows&) = delete;

  T* row(int y) const { return reinterpret_cast<T*>(static_cast<char*>(map_) + int64_t(step) * y); }

 private:
  size_t bytes_;
  void* map_;
};

// Equal to the bit? Any NaN equals any other. Otherwise says where the images differ first, in how many
// elements, and by how much at most. With a tolerance, elements may differ by so much.
template <class T>
testing::AssertionResult same(const Image<T>& expected, const Image<T>& actual, double tolerance = 0) {
  int differing = 0;
  double most = 0;
  std::ostringstream first;
  for (int y = 0; y < expected.height; ++y) {
    for (int x = 0; x < expected.width; ++x) {
      for (int c = 0; c < expected.channels; ++c) {
        const T e = expected.get(x, y, c), a = actual.get(x, y, c);
        if (std::memcmp(&e, &a, sizeof(T)) == 0 || (e != e && a != a)) continue;
        const double difference = std::abs(double(e) - double(a));
        if (tolerance > 0 && difference <= tolerance) continue;
        if (differing++ == 0) {
          first.precision(std::is_same_v<T, double> ? 17 : 9);
          first << "pixel (" << x << ", " << y << ") channel " << c << " is " << +a << ", should be " << +e;
        }
        most = std::max(most, difference);
      }
    }
  }
  if (differing == 0) return testing::AssertionSuccess();
  return testing::AssertionFailure() << first.str() << "; " << differing << " elements of " << expected.width << " x "
                                     << expected.height << " differ, by up to " << most;
}

}  // namespace kel::test

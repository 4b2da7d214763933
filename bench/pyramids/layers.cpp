/*
 * Times shrinking and enlarging of image pyramid layers by the kelcv functions beside a plain loop
 * and a plain copy. The static Group objects at the end call down or up during static
 * initialisation; these allocate the frames, let the library build its state and register lambdas,
 * so that setup stays outside the registered work. The larger frame is 1920 x 1080 in both
 * directions, and keliGetPyramidDownROI gives the size of the smaller one. The plain loops handle
 * rate 2 only.
 */
#include <memory>
#include <vector>

#include "support.h"

using namespace kel::bench;

// What anyone would write for the pixels that have all their neighbours: smooth with 1 4 6 4 1 and keep every
// second pixel, columns first.
template <class T> void plainDown(const Frame<T>& from, const Frame<T>& to) {
  using Sum = std::conditional_t<std::is_same_v<T, float>, float, int>;
  // Holds the column sums of one source row, at most 1920 pixels of 3 channels; a wider frame
  // would overrun it. Being static, it is allocated on the first call only.
  static const auto memory = std::make_unique<Sum[]>(3 * 1920);
  Sum* const row = memory.get();
  const int channels = from.channels, length = from.width * channels, width = to.width;
  // Target row y needs source rows 2y - 2 to 2y + 2, so the first and last target rows are left
  // unwritten. Row 1 reads rows 0 to 4.
  for (int y = 1; y + 1 < to.height; ++y) {
    const T* const here = from.row(2 * y);
    // The step counts bytes while here points to elements, hence the division.
    const int pitch = from.step / int(sizeof(T));
    for (int x = 0; x < length; ++x) {
      const auto at = [=](int v) { return Sum(here[v * pitch + x]); };
      // Sums stay unscaled until both passes are done, so rounding happens once. The weights add
      // up to 16 per pass, and even 65535 * 256 = 16776960 fits in an int.
      row[x] = at(-2) + 4 * at(-1) + 6 * at(0) + 4 * at(1) + at(2);
    }
    T* __restrict const out = to.row(y);
    for (int x = 1; x + 1 < width; ++x) {
      for (int c = 0; c < channels; ++c) {
        const auto at = [=](int u) { return row[(2 * x + u) * channels + c]; };
        const Sum sum = at(-2) + 4 * at(-1) + 6 * at(0) + 4 * at(1) + at(2);
        // 256 is 16 * 16, the weight of both passes. Adding 128 rounds integers to nearest: a sum
        // of 640, which is 2.5, gives 768 >> 8 = 3.
        out[x * channels + c] = std::is_same_v<T, float> ? T(sum / 256) : T((int(sum) + 128) >> 8);
      }
    }
  }
}

static const int16_t kernel[] = {1, 4, 6, 4, 1};
static const float floatKernel[] = {1, 4, 6, 4, 1};

template <class T, int Channels, class GetSize, class Init, class Run>
Group down(const char* name, float rate, GetSize getSize, Init init, Run run) {
  // These belong to the template instantiation, so groups of the same type and channel count share
  // them whatever their rate. The target's size depends on the rate, so each call allocates its
  // own.
  static Frame<T> source(1920, 1080, Channels), copied(1920, 1080, Channels);
  KelSize size;
  keliGetPyramidDownROI(source.size(), &size, rate);
  auto* const target = new Frame<T>(size.width, size.height, Channels);
  int bytes, workBytes;
  getSize(source.size(), rate, 5, &bytes, &workBytes);
  auto* const buffer = new uint8_t[size_t(bytes)];
  KelPyramidDownState* state;
  const auto work = std::make_unique<uint8_t[]>(size_t(workBytes));
  // The branch is settled at compile time, so init is compiled only with the tap type that goes
  // with T.
  if constexpr (std::is_same_v<T, float>)
    init(&state, source.size(), rate, floatKernel, 5, 2, buffer, work.get());
  else
    init(&state, source.size(), rate, kernel, 5, 2, buffer, work.get());
  Group group(name);
  group.add("kelcv", [=] {
    run(source.data(), source.step, source.size(), target->data(), target->step, target->size(), state);
  });
  // plainDown reads around source pixel (2x, 2y), which fits no other rate.
  if (rate == 2) group.add("plain loop", [=] { plainDown(source, *target); });
  return group.add("copy", [=] { copy(source, copied); });
}

// Enlarges to a frame: means by 1 6 1 of the old pixels, by 4 4 between them, rows first.
template <class T> void plainUp(const Frame<T>& from, const Frame<T>& to) {
  using Sum = std::conditional_t<std::is_same_v<T, float>, float, int>;
  const int channels = from.channels, length = to.width * channels;
  // A ring of three rows of horizontal sums: row y replaces row y - 3, which no later output
  // needs.
  static const auto rows = std::make_unique<Sum[]>(3 * 3 * 1920);
  for (int y = 0; y < from.height; ++y) {
    Sum* const row = rows.get() + y % 3 * 3 * 1920;
    for (int x = 1; x + 1 < from.width; ++x) {
      for (int c = 0; c < channels; ++c) {
        const auto at = [&](int u) { return Sum(from.row(y)[(x + u) * channels + c]); };
        // The taps 1 4 6 4 1 split in two: an old pixel's own position meets 1 6 1, the position
        // between two old pixels meets 4 4. Both sets add up to 8, so all new pixels share one
        // scale.
        row[2 * x * channels + c] = at(-1) + 6 * at(0) + at(1);
        row[(2 * x + 1) * channels + c] = 4 * (at(0) + at(1));
      }
    }
    // An output pair needs three rows of sums. The first pair appears at y = 2 and fills target
    // rows 2 and 3.
    if (y < 2) continue;
    const Sum *above = rows.get() + (y - 2) % 3 * 3 * 1920, *here = rows.get() + (y - 1) % 3 * 3 * 1920;
    // 64 is 8 * 8 for the two passes, and 32 rounds to nearest. A flat area of 10 gives row sums
    // of 80, a total of 640 and (640 + 32) >> 6 = 10.
    const auto mean = [](Sum sum) { return std::is_same_v<T, float> ? T(sum / 64) : T((int(sum) + 32) >> 6); };
    // Row 2y - 2 lies on old row y - 1, the middle of the three; row 2y - 1 lies between old rows
    // y - 1 and y.
    T* __restrict const even = to.row(2 * y - 2), * __restrict const odd = to.row(2 * y - 1);
    for (int x = 0; x < length; ++x) even[x] = mean(above[x] + 6 * here[x] + row[x]);
    for (int x = 0; x < length; ++x) odd[x] = mean(4 * (here[x] + row[x]));
  }
}

// Runs the other way from down: the full-size frame is the target, and the source takes the size
// that down would produce at this rate.
template <class T, int Channels, class GetSize, class Init, class Run>
Group up(const char* name, float rate, GetSize getSize, Init init, Run run) {
  static Frame<T> target(1920, 1080, Channels), copied(1920, 1080, Channels);
  KelSize size;
  keliGetPyramidDownROI(target.size(), &size, rate);
  auto* const source = new Frame<T>(size.width, size.height, Channels);
  Group group(name);
  // Registers one kernel. The outer lambda may capture by reference because it is called only
  // inside up; the registered one copies what it needs, as it outlives this call.
  const auto add = [&](const char* contender,
                       std::vector<std::conditional_t<std::is_same_v<T, float>, float, int16_t>> taps) {
    const int kernelSize = int(taps.size());
    int bytes;
    getSize(target.size(), rate, kernelSize, &bytes);
    KelPyramidUpState* state;
    // Each kernel gets a buffer of its own, since the states of all three exist side by side.
    init(&state, target.size(), rate, taps.data(), kernelSize, 2, new uint8_t[size_t(bytes)]);
    group.add(contender, [=] {
      run(source->data(), source->step, source->size(), target.data(), target.step, target.size(), state);
    });
  };
  add("kelcv", {1, 4, 6, 4, 1});
  add("kelcv with 1 2 1", {1, 2, 1});
  // The taps add up to 20, which is no power of two, unlike the 16 and 4 above.
  add("kelcv with 1 5 8 5 1", {1, 5, 8, 5, 1});
  if (rate == 2) group.add("plain loop", [=] { plainUp(*source, target); });
  return group.add("copy", [=] { copy(target, copied); });
}

static Group down8uC1R = down<uint8_t, 1>("down 8u_C1R rate 2", 2, keliPyramidLayerDownGetSize_8u_C1R,
                                          keliPyramidLayerDownInit_8u_C1R, keliPyramidLayerDown_8u_C1R);
static Group down8uC3R = down<uint8_t, 3>("down 8u_C3R rate 2", 2, keliPyramidLayerDownGetSize_8u_C3R,
                                          keliPyramidLayerDownInit_8u_C3R, keliPyramidLayerDown_8u_C3R);
static Group down16uC1R = down<uint16_t, 1>("down 16u_C1R rate 2", 2, keliPyramidLayerDownGetSize_16u_C1R,
                                            keliPyramidLayerDownInit_16u_C1R, keliPyramidLayerDown_16u_C1R);
static Group down32fC1R = down<float, 1>("down 32f_C1R rate 2", 2, keliPyramidLayerDownGetSize_32f_C1R,
                                         keliPyramidLayerDownInit_32f_C1R, keliPyramidLayerDown_32f_C1R);
static Group down32fC3R = down<float, 3>("down 32f_C3R rate 2", 2, keliPyramidLayerDownGetSize_32f_C3R,
                                         keliPyramidLayerDownInit_32f_C3R, keliPyramidLayerDown_32f_C3R);
static Group resampled8uC1R = down<uint8_t, 1>("down 8u_C1R rate 1.5", 1.5f, keliPyramidLayerDownGetSize_8u_C1R,
                                               keliPyramidLayerDownInit_8u_C1R, keliPyramidLayerDown_8u_C1R);
static Group resampled32fC1R = down<float, 1>("down 32f_C1R rate 1.5", 1.5f, keliPyramidLayerDownGetSize_32f_C1R,
                                              keliPyramidLayerDownInit_32f_C1R, keliPyramidLayerDown_32f_C1R);
static Group up8uC1R = up<uint8_t, 1>("up 8u_C1R rate 2", 2, keliPyramidLayerUpGetSize_8u_C1R,
                                      keliPyramidLayerUpInit_8u_C1R, keliPyramidLayerUp_8u_C1R);
static Group up8uC3R = up<uint8_t, 3>("up 8u_C3R rate 2", 2, keliPyramidLayerUpGetSize_8u_C3R,
                                      keliPyramidLayerUpInit_8u_C3R, keliPyramidLayerUp_8u_C3R);
static Group up16uC1R = up<uint16_t, 1>("up 16u_C1R rate 2", 2, keliPyramidLayerUpGetSize_16u_C1R,
                                        keliPyramidLayerUpInit_16u_C1R, keliPyramidLayerUp_16u_C1R);
static Group up32fC1R = up<float, 1>("up 32f_C1R rate 2", 2, keliPyramidLayerUpGetSize_32f_C1R,
                                     keliPyramidLayerUpInit_32f_C1R, keliPyramidLayerUp_32f_C1R);
static Group up32fC3R = up<float, 3>("up 32f_C3R rate 2", 2, keliPyramidLayerUpGetSize_32f_C3R,
                                     keliPyramidLayerUpInit_32f_C3R, keliPyramidLayerUp_32f_C3R);
static Group enlarged8uC1R = up<uint8_t, 1>("up 8u_C1R rate 1.5", 1.5f, keliPyramidLayerUpGetSize_8u_C1R,
                                            keliPyramidLayerUpInit_8u_C1R, keliPyramidLayerUp_8u_C1R);
static Group enlarged16uC1R = up<uint16_t, 1>("up 16u_C1R rate 1.5", 1.5f, keliPyramidLayerUpGetSize_16u_C1R,
                                              keliPyramidLayerUpInit_16u_C1R, keliPyramidLayerUp_16u_C1R);
static Group enlarged32fC1R = up<float, 1>("up 32f_C1R rate 1.5", 1.5f, keliPyramidLayerUpGetSize_32f_C1R,
                                           keliPyramidLayerUpInit_32f_C1R, keliPyramidLayerUp_32f_C1R);

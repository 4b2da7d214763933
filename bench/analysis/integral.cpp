/*
 * Times summed-area tables of a 1920 x 1080 picture, upright and tilted, with and without squares,
 * and then two users of such tables: the deviation within a window and a stage of Haar
 * classifiers. The table frames are shared, so the groups that build them overwrite each other's
 * results, and the window deviations and classifiers read whatever stands there when they run.
 * Deviations pass on in the same way to the classifiers. The frames and classifier states are set
 * up during static initialisation and must be defined above what uses them there.
 */
#include <vector>

#include "support.h"

using namespace kel::bench;

static Frame<uint8_t> source;
// A table needs a row and a column more than the picture: plainIntegral writes up to row 1080 and
// column 1920.
static Frame<float> sums(1922, 1082), deviations;
static Frame<int32_t> intSums(1922, 1082);
static Frame<double> squares(1922, 1082);
static const KelSize size{1920, 1080};

// Each entry is the sum of its row so far plus the entry above. With zeros in row 0, the picture
// rows 1 2 and 3 4 give 1 3 and 4 10. Row 0 of out is read but not written, so its contents carry
// into the rows below.
template <class T> static void plainIntegral(const Frame<T>& out) {
  for (int y = 0; y < 1080; ++y) {
    // The largest total, 255 * 1920 * 1080 = 528768000, fits int32_t. A float is exact for whole
    // numbers only up to 16777216 and rounds beyond that.
    T sum = 0;
    for (int x = 0; x < 1920; ++x) {
      sum += source.row(y)[x];
      out.row(y + 1)[x + 1] = out.row(y)[x + 1] + sum;
    }
  }
}

static Group ints =
    Group("integral 8u32s")
        .add("kelcv", [] { keliIntegral_8u32s_C1R(source.data(), source.step, intSums.data(), intSums.step, size, 0); })
        .add("plain loop", [] { plainIntegral(intSums); })
        .add("copy", [] { copy(source, intSums); });
static Group floats =
    Group("integral 8u32f")
        .add("kelcv", [] { keliIntegral_8u32f_C1R(source.data(), source.step, sums.data(), sums.step, size, 0); })
        .add("plain loop", [] { plainIntegral(sums); })
        .add("copy", [] { copy(source, sums); });
// One pass over the source fills two tables, so the copy beside it fills both as well.
static Group both = Group("integral and squares 8u32f64f")
                        .add("kelcv",
                             [] {
                               keliSqrIntegral_8u32f64f_C1R(source.data(), source.step, sums.data(), sums.step,
                                                            squares.data(), squares.step, size, 0, 0);
                             })
                        .add("copy", [] { copy(source, sums), copy(source, squares); });
static Group tilted =
    Group("tilted integral 8u32f")
        .add("kelcv", [] { keliTiltedIntegral_8u32f_C1R(source.data(), source.step, sums.data(), sums.step, size, 0); })
        .add("copy", [] { copy(source, sums); });
static Group tiltedInts =
    Group("tilted integral and squares 8u32s64f")
        .add("kelcv",
             [] {
               keliTiltedSqrIntegral_8u32s64f_C1R(source.data(), source.step, intSums.data(), intSums.step,
                                                  squares.data(), squares.step, size, 0, 0);
             })
        .add("copy", [] { copy(source, intSums), copy(source, squares); });

// The picture less the window's 24 pixels each way, so that a window at the last position, 1895,
// ends at column 1919 and stays within the tables.
static const KelSize inner{1896, 1056};
static const KelRect window{0, 0, 24, 24};
static Group deviation = Group("window deviation 32f")
                             .add("kelcv",
                                  [] {
                                    keliRectStdDev_32f_C1R(sums.data(), sums.step, squares.data(), squares.step,
                                                           deviations.data(), deviations.step, inner, window);
                                  })
                             .add("copy", [] { copy(sums, deviations); });

// Exactly the picture's size plus the extra row and column.
static Frame<int32_t> intSquares{1921, 1081}, intDeviations{1921, 1081};
static Group intDeviation =
    Group("window deviation 32s")
        .add("kelcv",
             [] {
               keliRectStdDev_32s_C1RSfs(intSums.data(), intSums.step, intSquares.data(), intSquares.step,
                                         intDeviations.data(), intDeviations.step, inner, window, 0);
             })
        .add("copy", [] { copy(intSums, intDeviations); });

// --- A cascade's first stage: 10 classifiers of 2 and 3 rectangles, every pixel or one in 16 a candidate ---

template <class T> struct Classifiers {
  // Owns the bytes that state points into, so it must not be resized or freed while state is in
  // use. A copy of this struct would still point into the memory of the first.
  std::vector<char> memory;
  KelHaarClassifier* state;

  template <class Initialise> Classifiers(KelDataKind type, Initialise initialise) {
    std::vector<KelRect> rects;
    std::vector<T> weights, values(10, 1);
    std::vector<int32_t> counts;
    for (int i = 0; i < 10; ++i) {
      // The counts alternate between 2 and 3, which makes 25 rectangles. They reach at most column
      // 9 + 12 = 21 and row 8 + 8 = 16, within the 24 x 24 window.
      counts.push_back(2 + i % 2);
      for (int k = 0; k < counts.back(); ++k) rects.push_back({i, k * 4, 12, 8}), weights.push_back(k ? 2 : -1);
    }
    int32_t bytes;
    // The size depends on the counts, so they come first, then the memory, then the initialisation
    // in it.
    keliHaarClassifierGetSize(type, inner, counts.data(), 10, &bytes);
    memory.resize(size_t(bytes));
    state = reinterpret_cast<KelHaarClassifier*>(memory.data());
    initialise(state, rects.data(), weights.data(), values.data(), values.data(), values.data(), counts.data(), 10);
  }
};
static const Classifiers<float> floatClassifiers(kelType32f, keliHaarClassifierInit_32f);
static const Classifiers<int32_t> intClassifiers(kelType32s, keliHaarClassifierInit_32s);

static Frame<uint8_t> mask;
// Marks the candidates in the part of the mask that the classifiers look at. For 16 this gives
// columns 0 to 1888, 119 in a row.
static void selectOneOf(int every) {
  for (int y = 0; y < inner.height; ++y) {
    std::memset(mask.row(y), 0, 1896);
    for (int x = 0; x < inner.width; x += every) mask.row(y)[x] = 1;
  }
}

static Group haar(int every) {
  return Group("Haar classifiers, 1 of " + std::to_string(every) + " pixels")
      .add("32f",
           [=] {
             // Done anew in each run because all Haar entries share one mask: dense and sparse
             // need different candidates. The cost of marking is thus part of the time.
             selectOneOf(every);
             int32_t positive = 0;
             keliApplyHaarClassifier_32f_C1R(sums.data(), sums.step, deviations.data(), deviations.step, mask.data(),
                                             mask.step, inner, &positive, 0, floatClassifiers.state);
           })
      .add("32s", [=] {
        selectOneOf(every);
        int32_t positive = 0;
        keliApplyHaarClassifier_32s_C1RSfs(intSums.data(), intSums.step, intDeviations.data(), intDeviations.step,
                                           mask.data(), mask.step, inner, &positive, 0, intClassifiers.state, 0);
      });
}
static Group dense = haar(1), sparse = haar(16);

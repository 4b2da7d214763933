/*
 * Scores image windows by weighted sums of rectangles, once straight from the pixels and once
 * through the keli functions, which work from integral tables, and compares the masks and counts
 * that result. Classifiers holds the parameters, Scene makes the image, tables, norms and
 * candidates and works out the expected mask, and Record packs the same parameters into the
 * library's state. expectMask then runs a record through the apply functions that suit its type
 * and compares each result. This relies on all scenes having the same pixels, norms and
 * candidates, because the expected mask and the tables come from different Scene objects. The
 * later tests use small records made by hand for table edges, large places and distances, and the
 * order in which bad arguments are reported.
 */
#include <vector>

#include "analysis/haar_classifier.h"
#include "kelcv.h"
#include "support/image.h"

namespace kel::analysis {
namespace {

using test::Image;

// Classifiers as a caller holds them, with small integers in all places: every sum is exact, in any order
// and in either type of record.
struct Classifiers {
  // Rectangles and weights lie in one flat run over all classifiers, and counts tells how many
  // belong to each. With counts {1, 3, 2}, the second classifier owns entries 1 to 3.
  std::vector<int> counts;
  std::vector<KelRect> rects;
  // Weights go with rectangles, whereas thresholds, below and above have one entry for each
  // classifier.
  std::vector<int> weights, thresholds, below, above;

  Classifiers(uint32_t seed, std::vector<int> rectCounts, bool tilted) : counts(std::move(rectCounts)) {
    std::mt19937 random(seed);
    const auto pick = [&](int low, int high) { return std::uniform_int_distribution<int>(low, high)(random); };
    // Loop over the member, not the parameter, which has been moved from by now.
    for (const int count : counts) {
      for (int i = 0; i < count; ++i) {
        const int x = pick(3, 5), y = pick(0, 3);
        // A tilted rectangle reaches left of its corner, to column x + 1 - height. With x at least
        // 3, a height of 4 still ends at column 0, but 5 would leave the window.
        rects.push_back({x, y, pick(1, 3), pick(1, tilted ? 4 : 5)});
        weights.push_back(pick(-3, 3));
      }
      thresholds.push_back(pick(-2, 2));
      below.push_back(pick(-5, 5));
      above.push_back(pick(-5, 5));
    }
  }
  int length() const { return int(counts.size()); }
};

enum class Form { Straight, Down, Up };

// Does the rectangle of this form hold pixel (u, v) of the window?
bool holds(KelRect r, Form form, int u, int v) {
  if (form == Form::Straight) return u >= r.x && u < r.x + r.width && v >= r.y && v < r.y + r.height;
  // One that rises from its lower left corner hangs from its top, with the sides exchanged.
  if (form == Form::Up) r = {r.x + r.width - r.height, r.y - r.width, r.height, r.width};
  // From here u and v count from the top corner, and the two diagonals u + v and v - u bound the
  // rectangle. A 1 by 1 rectangle at the origin holds (0, 1) and (1, 1); in general 2 * width *
  // height pixels are held.
  u -= r.x, v -= r.y;
  return u + v >= 1 && u + v <= 2 * r.width && v - u >= 0 && v - u <= 2 * r.height - 1;
}

constexpr KelSize kImage{40, 28}, kRegion{25, 15};  // the difference is more than any window here

struct Scene {
  Image<uint8_t> source{kImage.width, kImage.height};
  // Straight tables have one row and column more than the image, tilted ones two more. Norms and
  // candidates have one entry for each window origin instead.
  Image<float> sums{kImage.width + 1, kImage.height + 1}, tilts{kImage.width + 2, kImage.height + 2};
  Image<int> intSums{kImage.width + 1, kImage.height + 1}, intTilts{kImage.width + 2, kImage.height + 2};
  Image<float> norms{kRegion.width, kRegion.height};
  Image<int> intNorms{kRegion.width, kRegion.height};
  Image<uint8_t> candidates{kRegion.width, kRegion.height};

  // Integer tables start from `offset`; from the largest integer on, they wrap.
  explicit Scene(int offset) {
    // The seeds are fixed so that each Scene gets the same pixels and norms, whatever its offset.
    // expectMask depends on this.
    source.randomize(1, 0, 9);
    // No entry can exceed 1 + 40 * 28 * 9 = 10081, which float holds exactly, so float and integer
    // results can be compared for equality.
    keliIntegral_8u32f_C1R(source.at(), source.step, sums.at(), sums.step, kImage, 1);
    // A rectangle's sum is made of differences between entries, so the offset cancels out, even
    // after the entries have wrapped around.
    keliIntegral_8u32s_C1R(source.at(), source.step, intSums.at(), intSums.step, kImage, offset);
    keliTiltedIntegral_8u32f_C1R(source.at(), source.step, tilts.at(), tilts.step, kImage, 1);
    keliTiltedIntegral_8u32s_C1R(source.at(), source.step, intTilts.at(), intTilts.step, kImage, offset);
    intNorms.randomize(2, 0, 12);
    // The float norms repeat the integer ones, which must be filled first. One expected mask then
    // serves both types of record.
    norms.fill([&](int x, int y, int) { return intNorms.get(x, y); });
    // Candidates come in runs of three with gaps of six, and their values differ by column, so a
    // kept pixel that came back as a plain 1 would be noticed.
    candidates.fill([](int x, int y, int) { return (x / 3 + y) % 3 ? 0 : 1 + x; });
  }

  // The mask that is left, from the pixels themselves.
  void expected(const Classifiers& c, const std::vector<Form>& forms, int threshold, int scale,
                Image<uint8_t>& mask) const {
    mask.fill([&](int x, int y, int) {
      // `rect` runs on through all classifiers and must not start again at 0 for each, because the
      // rectangles are stored flat.
      int score = 0, rect = 0;
      for (int i = 0; i < c.length(); ++i) {
        int sum = 0;
        for (int k = 0; k < c.counts[size_t(i)]; ++k, ++rect) {
          // These ranges are wider than any window used here. That is harmless, since a pixel is
          // read only once `holds` has accepted it.
          for (int v = -4; v < 13; ++v)
            for (int u = -4; u < 13; ++u)
              if (holds(c.rects[size_t(rect)], forms[size_t(i)], u, v))
                sum += c.weights[size_t(rect)] * source.get(x + u, y + v);
        }
        // The comparison is strict, so a sum equal to threshold times norm takes the value from
        // above.
        score += sum * scale < c.thresholds[size_t(i)] * intNorms.get(x, y) ? c.below[size_t(i)] : c.above[size_t(i)];
      }
      // A score equal to the threshold keeps the candidate, with its own value.
      return score < threshold ? 0 : candidates.get(x, y);
    });
  }
};

// A record of exactly the reported size at an odd address, built from integers or floats.
struct Record {
  test::Buffer memory;
  // This points into `memory`, which therefore has to be declared, and so built, first.
  KelHaarClassifier* state = memory.as<KelHaarClassifier>();

  static int sizeOf(KelDataKind type, const Classifiers& c) {
    int size = 0;
    EXPECT_EQ(keliHaarClassifierGetSize(type, {1, 1}, c.counts.data(), c.length(), &size), kelOk);
    return size;
  }
  Record(KelDataKind type, const Classifiers& c, bool tilted) : memory(sizeOf(type, c), 5) {
    if (type == kelType32s) {
      const auto init = tilted ? keliTiltedHaarClassifierInit_32s : keliHaarClassifierInit_32s;
      EXPECT_EQ(init(state, c.rects.data(), c.weights.data(), c.thresholds.data(), c.below.data(), c.above.data(),
                     c.counts.data(), c.length()),
                kelOk);
    } else {
      // These vectors are temporaries that live only until the init statement ends, so the record
      // can't keep pointers to them.
      const auto floats = [](const std::vector<int>& v) { return std::vector<float>(v.begin(), v.end()); };
      const auto init = tilted ? keliTiltedHaarClassifierInit_32f : keliHaarClassifierInit_32f;
      EXPECT_EQ(init(state, c.rects.data(), floats(c.weights).data(), floats(c.thresholds).data(),
                     floats(c.below).data(), floats(c.above).data(), c.counts.data(), c.length()),
                kelOk);
    }
  }
};

// Applies a record in all ways its type allows; the result must be `expected` each time. Integer tables have wrapped.
void expectMask(const Record& record, KelDataKind type, bool mixedOnly, int threshold, int scaleFactor,
                const Image<uint8_t>& expected) {
  // Built on the first call and shared by all later ones. Masks are copied from it, so its own
  // candidates stay intact.
  static const Scene s(INT32_MAX);
  int kept = 0;
  for (int y = 0; y < expected.height; ++y)
    for (int x = 0; x < expected.width; ++x) kept += expected.get(x, y) != 0;

  const auto check = [&](const char* name, auto apply) {
    Image<uint8_t> mask(kRegion.width, kRegion.height, 1, {.gap = 3});
    mask.copyFrom(s.candidates);
    // Starting from -1 shows up a function that leaves the count unwritten, even when no window is
    // kept and the count should be 0.
    int positive = -1;
    ASSERT_EQ(apply(mask.at(), mask.step, kRegion, &positive), kelOk) << name;
    EXPECT_TRUE(test::same(expected, mask)) << name;
    EXPECT_EQ(positive, kept) << name;
  };
  // Float records work with float tables and also with integer tables, in both cases with float
  // norms. Integer records take integer tables and norms, and a scale factor.
  if (type == kelType32f) {
    check("32f mixed", [&](uint8_t* mask, int step, KelSize size, int* positive) {
      return keliApplyMixedHaarClassifier_32f_C1R(s.sums.at(), s.sums.step, s.tilts.at(), s.tilts.step, s.norms.at(),
                                                  s.norms.step, mask, step, size, positive, float(threshold),
                                                  record.state);
    });
    check("32s32f mixed", [&](uint8_t* mask, int step, KelSize size, int* positive) {
      return keliApplyMixedHaarClassifier_32s32f_C1R(s.intSums.at(), s.intSums.step, s.intTilts.at(), s.intTilts.step,
                                                     s.norms.at(), s.norms.step, mask, step, size, positive,
                                                     float(threshold), record.state);
    });
    // The functions below get no tilted table, so records with tilted classifiers have to stop
    // here.
    if (mixedOnly) return;
    check("32f", [&](uint8_t* mask, int step, KelSize size, int* positive) {
      return keliApplyHaarClassifier_32f_C1R(s.sums.at(), s.sums.step, s.norms.at(), s.norms.step, mask, step, size,
                                             positive, float(threshold), record.state);
    });
    check("32s32f", [&](uint8_t* mask, int step, KelSize size, int* positive) {
      return keliApplyHaarClassifier_32s32f_C1R(s.intSums.at(), s.intSums.step, s.norms.at(), s.norms.step, mask, step,
                                                size, positive, float(threshold), record.state);
    });
  } else {
    check("32s mixed", [&](uint8_t* mask, int step, KelSize size, int* positive) {
      return keliApplyMixedHaarClassifier_32s_C1RSfs(s.intSums.at(), s.intSums.step, s.intTilts.at(), s.intTilts.step,
                                                     s.intNorms.at(), s.intNorms.step, mask, step, size, positive,
                                                     threshold, record.state, scaleFactor);
    });
    if (mixedOnly) return;
    check("32s", [&](uint8_t* mask, int step, KelSize size, int* positive) {
      return keliApplyHaarClassifier_32s_C1RSfs(s.intSums.at(), s.intSums.step, s.intNorms.at(), s.intNorms.step, mask,
                                                step, size, positive, threshold, record.state, scaleFactor);
    });
  }
}

TEST(HaarClassifier, KeepsTheWindowsThatScore) {
  const Scene scene(1);
  // The lists of forms below have six entries to match these six counts, so change them together.
  const std::vector<int> counts{1, 3, 2, 2, 4, 3};
  Image<uint8_t> expected(kRegion.width, kRegion.height);
  for (uint32_t seed = 1; seed < 6; ++seed) {
    for (const int threshold : {-4, 0, 3}) {
      const Classifiers straight(seed, counts, false);
      scene.expected(straight, std::vector(6, Form::Straight), threshold, 1, expected);
      for (const KelDataKind type : {kelType32f, kelType32s}) {
        expectMask(Record(type, straight, false), type, false, threshold, 0, expected);
      }
      // A scale factor of -2 multiplies the sums by 4 before they are compared. With a threshold
      // of 2 and a norm of 6, a sum of 3 gives 12 < 12, which is false, where unscaled it would be
      // 3 < 12. Only the integer functions take this factor.
      scene.expected(straight, std::vector(6, Form::Straight), threshold, 4, expected);
      expectMask(Record(kelType32s, straight, false), kelType32s, false, threshold, -2, expected);

      const Classifiers tilted(seed, counts, true);
      scene.expected(tilted, std::vector(6, Form::Down), threshold, 1, expected);
      for (const KelDataKind type : {kelType32f, kelType32s}) {
        expectMask(Record(type, tilted, true), type, true, threshold, 0, expected);
      }
    }
  }
}

TEST(HaarClassifier, TiltsTheChosenOnesOnce) {
  const Scene scene(1);
  const std::vector<int> counts{1, 3, 2, 2};
  // Any nonzero entry selects a classifier, so 7 works like 1, and the second and fourth are
  // tilted.
  const uint8_t none[4] = {}, mask[4] = {0, 7, 0, 1};
  Image<uint8_t> expected(kRegion.width, kRegion.height);
  for (const bool down : {true, false}) {
    // These are first initialized as straight, but the limits for tilted ones are needed, because
    // some are tilted later.
    Classifiers classifiers(3, counts, true);
    if (!down) {  // these rise, so they need room above
      // The top corner of a rising rectangle lies at y - width. Widths go up to 3, so y = 0 would
      // put it at -3; after the shift it is at least 1.
      for (KelRect& r : classifiers.rects) r.y += 4;
    }
    const Form form = down ? Form::Down : Form::Up;
    scene.expected(classifiers, {Form::Straight, form, Form::Straight, form}, 1, 1, expected);
    for (const KelDataKind type : {kelType32f, kelType32s}) {
      const auto tilt = type == kelType32f ? keliTiltHaarFeatures_32f : keliTiltHaarFeatures_32s;
      const Record record(type, classifiers, false);
      // An empty selection changes nothing, so the real one is still accepted after it.
      EXPECT_EQ(tilt(none, down, record.state), kelOk);
      EXPECT_EQ(tilt(mask, down, record.state), kelOk);
      // A classifier that is already tilted is refused. The mask check that follows shows that the
      // refused call left the record as it was.
      EXPECT_EQ(tilt(mask, down, record.state), kelErrBadArg);
      expectMask(record, type, true, 1, 0, expected);
    }
  }
}

// Masks can keep windows away from the edges. Then nothing beyond them is read, however many pixels are
// scored at once.
TEST(HaarClassifier, ReadsNothingBeyondTheEdgesForItsCandidates) {
  // The region is as large as the image, so many origins have no room for a window. One of three
  // columns at x = 6 would need column 9 of `sums`, whose last is 8.
  const KelSize size{8, 6};
  const int one[] = {1};
  // This one value serves as weight, threshold, below and above. Either outcome scores 1, which
  // reaches the threshold of 0, so the candidate is kept whatever the tables hold and the test is
  // only about what gets read.
  const float value[] = {1};
  const uint8_t all[] = {1}, none[] = {0};
  Image<float> sums(9, 7), tilts(10, 8, 1, {.atStart = true}), norms(8, 6);
  for (const Image<float>* image : {&sums, &tilts, &norms}) std::memset(image->at(), 0, size_t(image->step) * 6);
  const auto keeps = [&](KelRect rect, bool tilted, int x, int y) {
    const test::Buffer memory(200);
    auto* const state = memory.as<KelHaarClassifier>();
    EXPECT_EQ(keliHaarClassifierInit_32f(state, &rect, value, value, value, value, one, 1), kelOk);
    EXPECT_EQ(keliTiltHaarFeatures_32f(tilted ? all : none, 0, state), kelOk);
    Image<uint8_t> mask(8, 6);
    mask.fill([&](int u, int v, int) { return u == x && v == y; });
    int positive = 0;
    EXPECT_EQ(keliApplyMixedHaarClassifier_32f_C1R(sums.at(), sums.step, tilts.at(), tilts.step, norms.at(), norms.step,
                                                   mask.at(), mask.step, size, &positive, 0, state),
              kelOk);
    return positive;
  };
  EXPECT_EQ(keeps({0, 0, 3, 2}, false, 5, 4), 1);  // ends with the last row and column
  EXPECT_EQ(keeps({0, 0, 4, 2}, false, 4, 4), 1);  // so does this, where a group of four begins
  // Rising from (0, 0), this rectangle has its top corner at column 0 + 1 - 3 = -2 and row 0 - 1 =
  // -1 of the window. At x = 2 the column becomes 0, the leftmost there is.
  EXPECT_EQ(keeps({0, 0, 1, 3}, true, 2, 0), 1);   // its highest corner is the first element of all
}

// A record names its classifiers by their places in the caller's mask, in 24 bits.
TEST(HaarClassifier, PlacesInTheUpperHalfOfTheMask) {
  constexpr uint32_t place = 1 << 23;
  const KelRect rect{1, 2, 3, 4};
  const int one[] = {1};
  const float value[] = {1};
  const test::Buffer memory(200);
  auto* const state = memory.as<KelHaarClassifier>();
  ASSERT_EQ(keliHaarClassifierInit_32f(state, &rect, value, value, value, value, one, 1), kelOk);
  // The place sits above the low 8 bits of the word. 1 << 23 moved up by 8 lands on the sign bit,
  // so the word is negative and the place is only recovered by an unsigned shift. Writing it
  // directly saves building millions of classifiers.
  state->begin<float>()->word = int32_t(place << 8);
  std::vector<uint8_t> mask(place + 1);
  // No entry is set yet, so nothing is tilted and the same record can be used again below.
  EXPECT_EQ(keliTiltHaarFeatures_32f(mask.data(), 1, state), kelOk);
  EXPECT_EQ(state->hasTilted, 0);
  mask[place] = 1;
  EXPECT_EQ(keliTiltHaarFeatures_32f(mask.data(), 1, state), kelOk);
  EXPECT_EQ(state->hasTilted, 1);

  int size = -1;
  // With this many classifiers the last place would be 1 << 24, which needs 25 bits. `one` has a
  // single element, so the call must be refused before the counts are read.
  EXPECT_EQ(keliHaarClassifierGetSize(kelType32f, {1, 1}, one, (1 << 24) + 1, &size), kelErrSizeTooLarge);
  EXPECT_EQ(keliHaarClassifierInit_32f(state, &rect, value, value, value, value, one, (1 << 24) + 1),
            kelErrSizeTooLarge);
}

// The lower corners lie further from the first row than 32 bits count.
TEST(HaarClassifier, RowsFarApart) {
  const test::FarRows<float> sums(10);
  const test::FarRows<int32_t> intSums(10);
  sums.row(9)[4] = 5;
  intSums.row(9)[4] = 5;
  const KelRect rect{0, 0, 4, 9};
  const int one[] = {1}, intNone[] = {0}, intNorm = 1;
  const float value[] = {1}, none[] = {0}, norm = 1;
  const test::Buffer memory(200);
  auto* const state = memory.as<KelHaarClassifier>();
  // The integer function takes a scale factor at the end, which the pack passes on; for the float
  // ones it is empty.
  const auto expectKept = [&](auto apply, const auto& table, const auto& norm, auto... scaleFactor) {
    uint8_t mask = 1;
    int positive = 0;
    EXPECT_EQ(apply(table.row(0), table.step, &norm, 4, &mask, 1, {1, 1}, &positive, 1, state, scaleFactor...), kelOk);
    EXPECT_EQ(positive, 1);
  };
  // The entry of 5 is at the lower right corner, row 9 and column 4. A sum of 5 isn't below 1 * 1,
  // so the window scores 1 and stays. If the corner were missed and the sum were 0, the score
  // would be 0 and the window would go.
  ASSERT_EQ(keliHaarClassifierInit_32f(state, &rect, value, value, none, value, one, 1), kelOk);
  expectKept(keliApplyHaarClassifier_32f_C1R, sums, norm);
  expectKept(keliApplyHaarClassifier_32s32f_C1R, intSums, norm);
  ASSERT_EQ(keliHaarClassifierInit_32s(state, &rect, one, one, intNone, one, one, 1), kelOk);
  expectKept(keliApplyHaarClassifier_32s_C1RSfs, intSums, intNorm, 0);
}

TEST(HaarClassifier, SizesAndArguments) {
  // The first two counts in `many` add up to 2147483646, so the 5 takes the total past 32 bits.
  const int counts[] = {2, 3, 1}, many[] = {INT32_MAX / 2, INT32_MAX / 2, 5}, empty[] = {2, 0, 1};
  int size = -1;
  EXPECT_EQ(keliHaarClassifierGetSize(kelType32s, {1, 1}, counts, 3, &size), kelOk);
  EXPECT_EQ(size, 536);
  EXPECT_EQ(keliHaarClassifierGetSize(kelType32f, {10, 1}, counts, 3, &size), kelOk);
  EXPECT_EQ(size, 648);
  // Both the zero count and the type are wrong here, and the count is reported first.
  EXPECT_EQ(keliHaarClassifierGetSize(7, {10, 1}, empty, 3, &size), kelErrSize);
  EXPECT_EQ(keliHaarClassifierGetSize(7, {10, 1}, counts, 3, &size), kelErrDataType);
  EXPECT_EQ(keliHaarClassifierGetSize(kelType32s, {10, 1}, many, 3, &size), kelErrSizeTooLarge);
  EXPECT_EQ(keliHaarClassifierGetSize(kelType32f, {INT32_MAX, 1}, counts, 3, &size), kelErrSizeTooLarge);
  // The calls that failed since have left the size alone.
  EXPECT_EQ(size, 648);

  const int one[] = {1};
  const float value[] = {1};
  const test::Buffer memory(300);
  auto* const state = memory.as<KelHaarClassifier>();
  const auto init = [&](auto function, KelRect rect) {
    return function(state, &rect, value, value, value, value, one, 1);
  };
  EXPECT_EQ(init(keliHaarClassifierInit_32f, {-1, 0, 1, 1}), kelErrBadArg);
  // By the rule in `holds`, a height of 2 at x = 0 would reach column 0 + 1 - 2 = -1. A height of
  // 1 stays at column 0.
  EXPECT_EQ(init(keliTiltedHaarClassifierInit_32f, {0, 0, 1, 2}), kelErrBadArg);
  EXPECT_EQ(init(keliTiltedHaarClassifierInit_32f, {0, 0, 1, 1}), kelOk);
  EXPECT_EQ(init(keliHaarClassifierInit_32f, {INT32_MAX, 0, 1, 1}), kelErrBadArg);  // ends beyond 32 bits
  EXPECT_EQ(init(keliHaarClassifierInit_32f, {0, 5, 1, INT32_MAX}), kelErrBadArg);
  // A tilted rectangle ends at y + width + height, here INT32_MAX + 1. The same one held straight
  // ends at y + height, which fits.
  EXPECT_EQ(init(keliTiltedHaarClassifierInit_32f, {9, INT32_MAX - 9, 9, 1}), kelErrBadArg);
  EXPECT_EQ(init(keliHaarClassifierInit_32f, {9, INT32_MAX - 9, 9, 1}), kelOk);
  const uint8_t all[] = {1};
  // The state still holds the straight rectangle accepted above. Tilting it downwards would
  // overflow in the same way, but upwards it has room. The refusal must not mark it as tilted, or
  // the next call would fail too.
  EXPECT_EQ(keliTiltHaarFeatures_32f(all, 1, state), kelErrBadArg);
  EXPECT_EQ(keliTiltHaarFeatures_32f(all, 0, state), kelOk);
  EXPECT_EQ(init(keliHaarClassifierInit_32f, {2, 3, 4, 5}), kelOk);
  KelSize window;
  EXPECT_EQ(keliGetHaarClassifierSize_32f(state, &window), kelOk);
  // The window reaches from the origin to the far edges: 2 + 4 = 6 and 3 + 5 = 8.
  EXPECT_EQ(window.width, 6);
  EXPECT_EQ(window.height, 8);

  EXPECT_EQ(init(keliTiltedHaarClassifierInit_32f, {6, 0, 5, 4}), kelOk);
  EXPECT_EQ(keliGetHaarClassifierSize_32f(state, &window), kelOk);
  // Tilted, the width is x + width = 6 + 5 and the height y + width + height = 0 + 5 + 4.
  EXPECT_EQ(window.width, 11);
  EXPECT_EQ(window.height, 9);

  int positive = 0, table[64] = {}, norm = 0;
  uint8_t mask = 1;
  EXPECT_EQ(keliHaarClassifierInit_32s(state, std::vector<KelRect>{{0, 0, 1, 1}}.data(), one, one, one, one, one, 1),
            kelOk);
  EXPECT_EQ(keliGetHaarClassifierSize_32s(state, &window), kelOk);
  EXPECT_EQ(window.width, 1);
  EXPECT_EQ(window.height, 1);
  struct Case {
    int srcStep, normStep, maskStep;
    KelSize size;
    int scaleFactor;
    KelResult expected;
  };
  // Several rows break more than one rule and so fix the order of the checks: size, then steps too
  // small, then steps that aren't multiples of 4, then the scale factor. A factor of 1 is refused,
  // while INT32_MIN is accepted.
  for (const Case& c : {Case{32, 4, 1, {1, 1}, INT32_MIN, kelOk},
                        {3, 4, 1, {0, 1}, 0, kelErrSize},
                        {3, 5, 1, {1, 1}, 0, kelErrStep},
                        {5, 3, 1, {1, 1}, 0, kelErrStep},
                        {5, 4, 0, {1, 1}, 0, kelErrStep},
                        {5, 4, 1, {1, 1}, 1, kelErrStepMultiple},
                        {4, 5, 1, {1, 1}, 1, kelErrStepMultiple},
                        {4, 4, 1, {1, 1}, 1, kelErrBadArg}}) {
    EXPECT_EQ(keliApplyHaarClassifier_32s_C1RSfs(table, c.srcStep, &norm, c.normStep, &mask, c.maskStep, c.size,
                                                 &positive, 0, state, c.scaleFactor),
              c.expected);
  }
  // The null mask is reported ahead of the empty size and the short step, which are wrong as well.
  EXPECT_EQ(keliApplyHaarClassifier_32s_C1RSfs(table, 3, &norm, 4, nullptr, 1, {0, 1}, &positive, 0, state, 0),
            kelErrNullPtr);
}

}  // namespace
}  // namespace kel::analysis

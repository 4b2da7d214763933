/*
 * Compares the library's inpainting with a slow model that applies the formulas pixel by pixel.
 * Fast marching turns a mask into distances; both then go to Inpainter, which sets up a library
 * state once and runs it on one image after another, and to PlainInpainting, which fills an image
 * in place in order of distance. The calls must therefore come in the order measure, construct,
 * run. Other tests use small masks or hand-made distances with a result known beforehand, or check
 * sizes and which error wins.
 */
#include <algorithm>
#include <memory>
#include <vector>

#include "kelcv/distance.h"
#include "support/image.h"
#include "support/traps.h"

namespace kel::distance {
namespace {

using test::Image;

// Starting value of the weight sum: a pixel without usable neighbours gives 0 / 1e-30 = 0 and not
// 0 / 0.
constexpr float kTinyWeight = 1e-30f;

void measure(const Image<uint8_t>& mask, Image<float>& distances) {
  int bytes;
  keliFastMarchingGetBufferSize_8u32f_C1R(mask.size(), &bytes);
  test::Buffer buffer(bytes);
  ASSERT_EQ(
      keliFastMarching_8u32f_C1R(mask.at(), mask.step, distances.at(), distances.step, mask.size(), 0, buffer.data()),
      kelOk);
}

// A state in memory of exactly the size it asks for, and images filled with it.
class Inpainter {
 public:
  Inpainter(const Image<uint8_t>& mask, const Image<float>& distances, float radius, KelInpaintMethod method,
            int channels)
      : channels_(channels) {
    int stateSize, bufferSize;
    // EXPECT and not ASSERT, which returns from the function in a way a constructor does not
    // allow.
    EXPECT_EQ(keliInpaintGetSize(mask.at(), mask.step, mask.size(), radius, method, channels, &stateSize, &bufferSize),
              kelOk);
    memory_ = std::make_unique<test::Buffer>(stateSize, mask.width % 16);
    buffer_ = std::make_unique<test::Buffer>(bufferSize);
    const test::Traps traps;
    const auto init = channels == 1 ? keliInpaintInit_8u_C1R : keliInpaintInit_8u_C3R;
    // The state lives in memory_, and run() passes buffer_ again, so both must last as long as
    // this object.
    EXPECT_EQ(init(&state_, distances.at(), distances.step, mask.at(), mask.step, mask.size(), radius, method,
                   memory_->data(), buffer_->data()),
              kelOk);
  }
  KelResult run(const Image<uint8_t>& from, uint8_t* to, int step) const {
    const auto inpaint = channels_ == 1 ? keliInpaint_8u_C1R : keliInpaint_8u_C3R;
    const test::Traps traps;
    return inpaint(from.at(), from.step, to, step, from.size(), state_, buffer_->data());
  }
  KelResult run(const Image<uint8_t>& from, Image<uint8_t>& to) const { return run(from, to.at(), to.step); }

 private:
  int channels_;
  std::unique_ptr<test::Buffer> memory_, buffer_;
  KelInpaintState* state_;
};

// The same by definition: gradients are taken afresh from whatever is known when they are needed.
class PlainInpainting {
 public:
  // Does the whole job: image holds the source on entry and the result afterwards. It must be as
  // large as the mask, whose rows fill missing_, since the index into that uses the image's width.
  PlainInpainting(const Image<uint8_t>& mask, const Image<float>& distances, float radius, KelInpaintMethod method,
                  Image<uint8_t>& image)
      : distances_(distances), radius_(radius), reach_(int(radius)), method_(method), image_(image) {
    std::vector<KelPoint> order;
    for (int y = 0; y < mask.height; ++y) {
      for (int x = 0; x < mask.width; ++x) {
        missing_.push_back(mask.get(x, y) != 0);
        if (mask.get(x, y)) order.push_back({x, y});
      }
    }
    // The order decides the result, because a filled pixel counts as known for later ones. Stable
    // sorting keeps row order among equal distances: of two such neighbours, the upper or left one
    // contributes to the other.
    std::stable_sort(order.begin(), order.end(),
                     [&](KelPoint a, KelPoint b) { return distances.get(a.x, a.y) < distances.get(b.x, b.y); });
    for (const KelPoint p : order) {
      uint8_t values[3];
      for (int c = 0; c < image.channels; ++c) values[c] = valueAt(p, c);
      for (int c = 0; c < image.channels; ++c) image.set(p.x, p.y, c, values[c]);
      // Not before the values are computed: slope() beside p would otherwise take the old content
      // of p as known.
      missing_[size_t(p.y * image.width + p.x)] = false;
    }
  }

 private:
  bool isKnown(int x, int y) const {
    return x >= 0 && x < image_.width && y >= 0 && y < image_.height && !missing_[size_t(y * image_.width + x)];
  }
  // The pixel itself must be known; an unknown side gives a difference of 0. With 10, 14, 20 in a
  // row the differences are 4 and 6, which makes 10 for the isophote method and 20 for the front
  // method. If the 20 is unknown, they get 8 and 4.
  int slope(int x, int y, int c, int dx, int dy) const {
    const bool before = isKnown(x - dx, y - dy), after = isKnown(x + dx, y + dy);
    const int here = image_.get(x, y, c), first = before ? here - image_.get(x - dx, y - dy, c) : 0,
              second = after ? image_.get(x + dx, y + dy, c) - here : 0;
    const int twice = before && after ? 1 : 2;
    if (method_ == kelInpaintIsophote) return twice * (std::abs(first) + std::abs(second));
    return (first + second) * 2 / twice;
  }
  // In units of 1/4096 per pixel. Missing pixels count here too; only the image edge makes it
  // one-sided. Distances 1 and 3 on the two sides give 2 * 2048 = 4096, and so does a step from 2
  // to 3 at an edge.
  int frontSlope(KelPoint p, int dx, int dy) const {
    const auto exists = [&](int x, int y) { return x >= 0 && x < image_.width && y >= 0 && y < image_.height; };
    const bool before = exists(p.x - dx, p.y - dy), after = exists(p.x + dx, p.y + dy);
    const float difference = (after ? distances_.get(p.x + dx, p.y + dy) : distances_.get(p.x, p.y)) -
                             (before ? distances_.get(p.x - dx, p.y - dy) : distances_.get(p.x, p.y));
    return int(difference * (before && after ? 2048 : 4096));
  }

  uint8_t valueAt(KelPoint p, int c) const {
    const bool inside = p.x >= reach_ && p.x + reach_ < image_.width && p.y >= reach_ && p.y + reach_ < image_.height;
    const int frontX = frontSlope(p, 1, 0), frontY = frontSlope(p, 0, 1);
    float sum = 0, weight = kTinyWeight, alongX = 0, alongY = 0;
    for (int dy = -reach_; dy <= reach_; ++dy) {
      for (int dx = -reach_; dx <= reach_; ++dx) {
        const int x = p.x + dx, y = p.y + dy;
        const float square = float(dx * dx + dy * dy), root = std::sqrt(square);
        // For radius 2.5 reach_ is 2: the offset (2, 1) has square 5, within 6.25 for a pixel
        // inside but beyond 4 near the image edge. Leaving out p itself keeps root above 0.
        if (square == 0 || square > (inside ? radius_ * radius_ : float(reach_ * reach_)) || !isKnown(x, y)) continue;
        const int gx = slope(x, y, c, 1, 0), gy = slope(x, y, c, 0, 1);
        float w;
        if (method_ == kelInpaintFront) {
          // This is 0 for an offset along the front. A minute factor then replaces it, so the
          // neighbour's weight is tiny but not 0.
          const int ahead = -dx * frontX - dy * frontY;
          const float level = std::abs(distances_.get(x, y) - distances_.get(p.x, p.y));
          // For the left neighbour, with frontX 4096 and distances that differ by 1, ahead is 4096
          // and w is 4096 / 4096 / 2 = 0.5.
          w = std::abs((1.0f / 4096) / (level + 1) * (1 / (root * square)) * (ahead ? float(ahead) : 2.5e-25f));
          alongX += float(dx * gx) * w, alongY += float(dy * gy) * w;
        } else {
          // If across is not 0, steep is not either, so no division by 0 occurs. Offset (1, 0)
          // with slopes 0 and 5 gives across 5, steep 25, near 2 and a weight of 0.5 in both
          // branches. They differ when across is 0: (2, 0) then weighs 1e-6 / 34 inside but 1e-6 /
          // 17 near the edge.
          const int across = std::abs(dx * gy - dy * gx);
          const float steep = float(gx * gx + gy * gy), near = square * square + 1;
          if (inside) {
            w = (across ? float(across) / std::sqrt(steep) : 1e-6f) * (1 / (near * root));
          } else {
            w = 1 / near * (across ? float(across) / std::sqrt(square * steep) : 1e-6f);
          }
        }
        weight += w;
        sum += image_.get(x, y, c) * w;
      }
    }
    // Reached in flat areas with the isophote method, or where the distances have no slope. The
    // direct neighbours decide instead: inside, the old sum is dropped and a known neighbour
    // weighs 255; near the edge the sum stays and a neighbour weighs 1. If none is known, the old
    // weight still keeps the divisor above 0.
    if (weight < 1e-4f) {
      const float unit = inside ? 255 : 1;
      if (inside) sum = 0;
      alongX = alongY = 0;
      for (const auto& [dx, dy] : {std::pair{0, -1}, {-1, 0}, {1, 0}, {0, 1}}) {
        if (isKnown(p.x + dx, p.y + dy)) sum += unit * image_.get(p.x + dx, p.y + dy, c), weight += unit;
      }
    }
    if (method_ == kelInpaintIsophote) return uint8_t(sum / weight + 0.5f);
    const float length = float(std::hypot(double(alongX), double(alongY)));
    // The gradient term can reach about 1.41 either way and so leave the range of a byte, hence
    // the clamp. With alongX 3, alongY 4 and a mean of 100 it is 7 / 5, and 101.9 becomes 101.
    return uint8_t(std::clamp(0.5 + sum / weight + (alongX + alongY) / (length + 1e-20), 0.0, 255.0));
  }

  const Image<float>& distances_;
  float radius_;
  int reach_;
  KelInpaintMethod method_;
  Image<uint8_t>& image_;
  std::vector<bool> missing_;
};

TEST(Inpaint, EqualsTheDefinition) {
  uint32_t seed = 0;
  for (const auto& [width, height] : {std::pair{1, 8}, {9, 1}, {5, 4}, {13, 17}, {40, 30}}) {
    for (const float radius : {1.0f, 1.5f, 2.5f, 5.0f}) {
      for (const KelInpaintMethod method : {kelInpaintFront, kelInpaintIsophote}) {
        for (const int channels : {1, 3}) {
          Image<uint8_t> mask(width, height, 1, {.gap = 3}), image(width, height, channels, {.gap = 2}),
              other(width, height, channels), out(width, height, channels, {.gap = 1}),
              expected(width, height, channels);
          Image<float> distances(width, height, 1, {.shift = 1});
          // A hole, and now and then a scratch or specks.
          std::mt19937 random(++seed);
          mask.fill([&](int x, int y, int) {
            const bool hole = std::abs(x - mask.width / 3) < 3 && std::abs(y - mask.height / 2) < 4;
            // Values from 2 to 81, as any nonzero byte marks a missing pixel.
            return hole || (seed % 3 == 0 && x + y == 6) || (seed % 3 == 1 && random() % 9 == 0) ? seed % 255 + 1 : 0;
          });
          measure(mask, distances);
          // Blocks with sharp borders and flat parts, so both weights and fallback are used. The
          // largest value, 150 + 7 * 9 + 40 = 253, still fits a byte.
          image.fill([&](int x, int y, int c) { return (x / 4 + y / 6) % 2 * 150 + x / 5 * 9 + 20 * c; });
          other.randomize(seed);
          const Inpainter inpainter(mask, distances, radius, method, channels);
          // The order matters: other comes last, so expected still holds its result for the run in
          // place below.
          for (const Image<uint8_t>* source : {&image, &other}) {
            PlainInpainting(mask, distances, radius, method, expected.copyFrom(*source));
            ASSERT_EQ(inpainter.run(*source, out), kelOk);
            ASSERT_TRUE(test::same(expected, out))
                << width << " x " << height << ", radius " << radius << ", method " << method << ", seed " << seed;
          }
          ASSERT_EQ(inpainter.run(other, other), kelOk);
          ASSERT_TRUE(test::same(expected, other)) << "in place";
        }
      }
    }
  }
}

TEST(Inpaint, NothingMissing) {
  Image<uint8_t> mask(6, 5), image(6, 5), out(6, 5);
  const Image<float> distances(6, 5);
  mask.fill([](int, int, int) { return 0; });
  image.randomize(1);
  int stateSize, bufferSize;
  EXPECT_EQ(keliInpaintGetSize(mask.at(), 6, {6, 5}, 3, 0, 3, &stateSize, &bufferSize), kelOk);
  EXPECT_EQ(stateSize, 192);
  // Without missing pixels no work memory is needed, and both calls below accept null for it.
  EXPECT_EQ(bufferSize, 0);
  test::Buffer memory(stateSize);
  KelInpaintState* state;
  EXPECT_EQ(keliInpaintInit_8u_C1R(&state, distances.at(), 24, mask.at(), 6, {6, 5}, 3, 0, memory.data(), nullptr),
            kelOk);
  EXPECT_EQ(keliInpaint_8u_C1R(image.at(), 6, out.at(), 6, {6, 5}, state, nullptr), kelOk);
  EXPECT_TRUE(test::same(image, out));
}

// Two rows away is more than 2^31 bytes.
TEST(Inpaint, RowsFarApart) {
  Image<uint8_t> mask(7, 7), image(7, 7), expected(7, 7);
  Image<float> distances(7, 7);
  mask.fill([](int x, int y, int) { return x == 3 && y == 3; });
  image.randomize(1);
  measure(mask, distances);
  const Inpainter inpainter(mask, distances, 3, kelInpaintFront, 1);
  ASSERT_EQ(inpainter.run(image, expected), kelOk);
  // From row 2 on, offsets exceed a signed 32-bit integer, so y times step needs 64 bits.
  const test::FarRows<uint8_t> far(7);
  ASSERT_EQ(inpainter.run(image, far.row(0), far.step), kelOk);
  EXPECT_EQ(*(far.row(3) + 3), expected.get(3, 3));
}

// Distances that are 0 at missing pixels leave these as they are.
TEST(Inpaint, DistancesThatDoNotFitTheMask) {
  Image<uint8_t> mask(8, 6), image(8, 6), out(8, 6);
  Image<float> distances(8, 6);
  mask.fill([](int x, int, int) { return x > 2; });
  distances.fill([](int x, int y, int) { return x == 3 && y == 2; });
  image.fill([](int x, int, int) { return x > 2 ? 0 : 90; });
  const Inpainter inpainter(mask, distances, 2, kelInpaintFront, 1);
  EXPECT_EQ(inpainter.run(image, out), kelOk);
  EXPECT_EQ(out.get(3, 2), 90);
  // Undoes the one filled pixel; the other missing ones must still have their 0 from the source.
  out.set(3, 2, 0);
  EXPECT_TRUE(test::same(image, out));
}

// A known pixel with a distance is filled too, and takes the place of a missing one. No front passes it and, this far
// from the others, no gradients guide it: it becomes the mean of those around it.
TEST(Inpaint, DistanceOfAKnownPixel) {
  Image<uint8_t> mask(15, 15), image(15, 15), out(15, 15);
  Image<float> distances(15, 15);
  mask.fill([](int x, int y, int) { return x == y && (x == 1 || x == 13); });
  // Distance 1 goes to (1, 1), (7, 7) and (13, 13), though the mask marks only the first and the
  // last. The checks below expect (7, 7) to be filled and (13, 13) to keep its value.
  distances.fill([](int x, int y, int) { return x == y && x % 6 == 1 ? 1 : x == 6 ? -1 : 0; });
  image.randomize(1);
  const int around = image.get(7, 6) + image.get(6, 7) + image.get(8, 7) + image.get(7, 8);
  for (const KelInpaintMethod method : {kelInpaintFront, kelInpaintIsophote}) {
    EXPECT_EQ(Inpainter(mask, distances, 2, method, 1).run(image, out), kelOk);
    // Rounds halves up: a sum of 402 means 100.5 and gives 101.
    EXPECT_EQ(out.get(7, 7), (around + 2) / 4);
    EXPECT_EQ(out.get(13, 13), image.get(13, 13));
  }
}

TEST(Inpaint, SizesAndChecks) {
  Image<uint8_t> mask(100, 50), image(100, 50, 3);
  Image<float> distances(100, 50);
  mask.fill([](int x, int y, int) { return x == 50 && y == 25; });
  int stateSize = -1, bufferSize = -1;
  const auto query = [&](KelSize size, int step, float radius, int method, int channels) {
    return keliInpaintGetSize(mask.at(), step, size, radius, method, channels, &stateSize, &bufferSize);
  };
  // Two faults at once show which check comes first: the step is too short for width 5 and the
  // height is 0, and the step wins.
  EXPECT_EQ(query({5, 0}, 3, 2, 0, 1), kelErrStep);
  EXPECT_EQ(query({0, 5}, 0, 2, 0, 1), kelErrSize);
  EXPECT_EQ(query({100, 50}, 100, 0.999f, 0, 2), kelErrBadArg);
  EXPECT_EQ(query({100, 50}, 100, NAN, 0, 1), kelErrBadArg);
  EXPECT_EQ(query({100, 50}, 100, 2, -1, 1), kelErrBadArg);
  EXPECT_EQ(query({100, 50}, 100, 2, 0, 2), kelErrNumChannels);
  for (const float radius : {5000.0f, 1e5f, INFINITY})
    EXPECT_EQ(query({100, 50}, 100, radius, 0, 1), kelErrSizeTooLarge);
  // Failed queries leave the output alone.
  EXPECT_EQ(stateSize, -1);
  EXPECT_EQ(query({100, 50}, 100, 2, 0, 1), kelOk);
  EXPECT_EQ(stateSize, 3712);
  EXPECT_EQ(bufferSize, 633);

  KelInpaintState* state = nullptr;
  test::Buffer memory(stateSize), buffer(bufferSize);
  const auto init = [&](KelSize size, int maskStep, int distanceStep, uint8_t* work, float radius) {
    return keliInpaintInit_8u_C1R(&state, distances.at(), distanceStep, mask.at(), maskStep, size, radius, 0,
                                  memory.data(), work);
  };
  // Here the size is checked before the step, while the query above answered the same 5 x 0 with
  // kelErrStep.
  EXPECT_EQ(init({5, 0}, 3, 20, buffer.data(), 2), kelErrSize);
  EXPECT_EQ(init({100, 50}, 99, 400, buffer.data(), 2), kelErrStep);
  EXPECT_EQ(init({100, 50}, 100, 402, nullptr, 2), kelErrStepMultiple);
  EXPECT_EQ(init({100, 50}, 100, 400, nullptr, 0), kelErrNullPtr);
  EXPECT_EQ(init({100, 50}, 100, 400, buffer.data(), 0), kelErrBadArg);
  EXPECT_EQ(init({100, 50}, 100, 400, buffer.data(), 1e5f), kelErrSizeTooLarge);
  EXPECT_EQ(state, nullptr);
  measure(mask, distances);
  EXPECT_EQ(init({100, 50}, 100, 400, buffer.data(), 2), kelOk);

  const auto run = [&](KelSize size, int step, uint8_t* work) {
    return keliInpaint_8u_C1R(image.at(), step, image.at(), step, size, state, work);
  };
  // The size must be that of the state, and this is checked before the step, which is too short as
  // well.
  EXPECT_EQ(run({99, 50}, 98, nullptr), kelErrSize);
  EXPECT_EQ(run({100, 49}, 98, nullptr), kelErrSize);
  EXPECT_EQ(run({100, 50}, 99, nullptr), kelErrStep);
  EXPECT_EQ(run({100, 50}, 100, nullptr), kelErrNullPtr);
  EXPECT_EQ(keliInpaint_8u_C3R(image.at(), 300, image.at(), 300, {100, 50}, state, buffer.data()), kelErrNumChannels);
}

}  // namespace
}  // namespace kel::distance

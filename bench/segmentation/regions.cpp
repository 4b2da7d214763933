// Fills, labels and speckles in large regions and in small ones.
#include <random>
#include <vector>

#include "support.h"

using namespace kel;
using namespace kel::bench;

static Frame<uint8_t> flat, painted, blobs, dust, labels;
static Frame<uint8_t> flatColour{1920, 1080, 3};
static Frame<float> flatFloats;
static Frame<int16_t> disparity, marked;
// Working memory of 64 MiB, shared by all library calls below, so these must not run at the same
// time.
static std::vector<uint8_t> buffer(64 << 20);
static KelFillRegion region;
static int number;

// Runs after the frames above are constructed and before the groups below, as statics of one file
// are initialised in order. The fixed seed gives the same images in every run of the program.
static const bool prepared = [] {
  std::mt19937 random(1);
  std::memset(flat.data(), 0, flat.bytes());
  std::memset(flatColour.data(), 0, flatColour.bytes());
  std::memset(flatFloats.data(), 0, flatFloats.bytes());
  for (int y = 0; y < 1080; ++y) {
    for (int x = 0; x < 1920; ++x) {
      const int dx = x % 64 - 32, dy = y % 64 - 32;
      // One disc in each 64 x 64 tile, with a radius of about 22, so neighbouring discs do not
      // touch. 30 columns by 17 rows make 510 of them.
      blobs.row(y)[x] = dx * dx + dy * dy < 500;
      dust.row(y)[x] = random() % 4 == 0;
      // About one pixel in fifty is an outlier; the others form a ramp from 500 to 595 that climbs
      // by 1 every 20 columns.
      disparity.row(y)[x] = int16_t(random() % 50 == 0 ? random() % 1000 : 500 + x / 20);
    }
  }
  return true;
}();

// Back and forth between two values: every run fills the whole image.
template <class T, class Fill> auto fill(const Frame<T>& image, Fill run) {
  return [&image, run] {
    // The first element flips between 0 and 1 and the others are zero, so the colour image
    // alternates between (1, 0, 0) and (0, 0, 0). This relies on each run reaching pixel (0, 0).
    const T value[3] = {T(1 - image.row(0)[0])};
    run(image, value);
  };
}
// The value must differ from the old one. Otherwise a painted pixel would still look unpainted and
// the loop would not end; fill ensures this by passing 1 - old.
static void plainFill(const Frame<uint8_t>& image, uint8_t value) {
  std::vector<std::pair<int, int>> waiting{{960, 540}};
  const uint8_t old = image.row(540)[960];
  while (!waiting.empty()) {
    // Copies the pair, since pop_back destroys the element.
    const auto [x, y] = waiting.back();
    waiting.pop_back();
    // Positions are checked when taken off the stack, not when pushed, so one outside the image or
    // pushed twice is simply dropped here.
    if (x < 0 || x >= image.width || y < 0 || y >= image.height || image.row(y)[x] != old) continue;
    image.row(y)[x] = value;
    waiting.insert(waiting.end(), {{x - 1, y}, {x + 1, y}, {x, y - 1}, {x, y + 1}});
  }
}
static Group fills =
    Group("flood fill, flat")
        .add("kelcv 8u",
             fill(flat,
                  [](auto& i, auto* value) {
                    keliFloodFill_4Con_8u_C1IR(i.data(), i.step, i.size(), {960, 540}, *value, &region, buffer.data());
                  }))
        .add("kelcv 8u C3",
             fill(flatColour,
                  [](auto& i, auto* value) {
                    keliFloodFill_4Con_8u_C3IR(i.data(), i.step, i.size(), {960, 540}, value, &region, buffer.data());
                  }))
        .add("kelcv 32f",
             fill(flatFloats,
                  [](auto& i, auto* value) {
                    keliFloodFill_4Con_32f_C1IR(i.data(), i.step, i.size(), {960, 540}, *value, &region, buffer.data());
                  }))
        .add("kelcv 8u by gradient", fill(flat,
                                          [](auto& i, auto* value) {
                                            keliFloodFill_Grad4Con_8u_C1IR(i.data(), i.step, i.size(), {960, 540},
                                                                           *value, 1, 1, &region, buffer.data());
                                          }))
        .add("plain loop 8u", fill(flat, [](auto& i, auto* value) { plainFill(i, *value); }))
        .add("set 8u", fill(flat, [](auto& i, auto* value) { std::memset(i.data(), *value, i.bytes()); }));

static auto label(const Frame<uint8_t>& markers) {
  return [&markers] {
    // Labelling overwrites its input, so each run starts from a fresh copy, and the time includes
    // that copy. The "copy" entry shows its share.
    copy(markers, labels);
    keliLabelMarkers_8u_C1IR(labels.data(), labels.step, labels.size(), 1, 254, kelNormL1, &number, buffer.data());
  };
}
// Marks every set pixel with 255 for "not yet labelled", then scans for such pixels and floods
// each region from the first one found.
static auto plainLabel(const Frame<uint8_t>& markers) {
  return [&markers] {
    for (int y = 0; y < labels.height; ++y)
      for (int x = 0; x < labels.width; ++x) labels.row(y)[x] = markers.row(y)[x] ? 255 : 0;
    number = 0;
    std::vector<std::pair<int, int>> waiting;
    for (int y = 0; y < labels.height; ++y) {
      for (int x = 0; x < labels.width; ++x) {
        if (labels.row(y)[x] != 255) continue;
        // Labels run from 1 to 254 and then start again, so none collides with the 255 still
        // waiting: region 254 gets label 254, region 255 gets label 1. number keeps the full
        // count.
        const uint8_t value = uint8_t(1 + number++ % 254);
        waiting.push_back({x, y});
        while (!waiting.empty()) {
          const auto [px, py] = waiting.back();
          waiting.pop_back();
          if (px < 0 || px >= labels.width || py < 0 || py >= labels.height || labels.row(py)[px] != 255) continue;
          labels.row(py)[px] = value;
          waiting.insert(waiting.end(), {{px - 1, py}, {px + 1, py}, {px, py - 1}, {px, py + 1}});
        }
      }
    }
  };
}
static Group labelled = Group("labels")
                            .add("500 blobs", label(blobs))
                            .add("500 blobs, plain loop", plainLabel(blobs))
                            .add("300000 specks", label(dust))
                            .add("300000 specks, plain loop", plainLabel(dust))
                            .add("copy", [] { copy(blobs, labels); });

static Group speckles = Group("speckles 16s").add("kelcv", [] {
  // Marking works in place, so the disparities are restored first.
  copy(disparity, marked);
  keliMarkSpeckles_16s_C1IR(marked.data(), marked.step, marked.size(), -1, 100, 4, kelNormL1, buffer.data());
});

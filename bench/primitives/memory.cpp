/*
 * Times the library's fills and copies against the C library from 4 KiB to 32 MiB, then copies
 * that add a border against a bare copy. Constructing the static objects sets up the groups, and
 * the closures keep using the frames inside them.
 */
#include <memory>

#include "primitives/copy_border.h"
#include "primitives/memory.h"
#include "support.h"

using namespace kel;
using namespace kel::bench;

// --- Ranges, beside the C library ---

static struct Ranges {
  Frame<float> a{1 << 20, 8}, b{1 << 20, 8};  // 32 MiB each
  Ranges() {
    for (const int kib : {4, 64, 1024, 32768}) {
      // Counts floats, 256 to a KiB: 4 KiB are 1024, and 32768 KiB are 8388608, the full 8 rows of
      // 2^20.
      const int n = kib * 256;
      const std::string size = " " + std::to_string(kib) + " KiB";
      Group("fill with a float" + size)
          .add("kelcv", [=, this] { Set_32f(1.5f, a.data(), n); })
          .add("memset", [=, this] { std::memset(a.data(), 1, size_t(n) * 4); });
      Group("copy" + size).add("kelcv", [=, this] { Copy_32f(a.data(), b.data(), n); }).add("memcpy", [=, this] {
        std::memcpy(b.data(), a.data(), size_t(n) * 4);
      });
    }
  }
} ranges;

// --- Copying with a border ---

template <class T> struct Borders {
  Frame<T> source;
  Borders(const std::string& type, KelResult (*replicate)(const T*, int, KelSize, T*, int, KelSize, int, int),
          KelResult (*mirror)(const T*, int, KelSize, T*, int, KelSize, int, int)) {
    for (const int border : {2, 16}) {
      // The border is added on both sides, so 16 gives 1952 x 1112. The frame is shared because
      // the closures outlive this round of the loop.
      const auto to = std::make_shared<Frame<T>>(1920 + 2 * border, 1080 + 2 * border);
      const auto run = [=, this](auto copyBorder) {
        copyBorder(source.data(), source.step, source.size(), to->data(), to->step, to->size(), border, border);
      };
      Group("border of " + std::to_string(border) + " " + type)
          .add("replicate", [=] { run(replicate); })
          .add("mirror", [=] { run(mirror); })
          .add("copy", [=, this] { copy(source, *to); });
    }
  }
};
static Borders<uint8_t> bytes("8u", CopyReplicateBorder_8u_C1R, CopyMirrorBorder_8u_C1R);
static Borders<float> floats("32f", CopyReplicateBorder_32f_C1R, CopyMirrorBorder_32f_C1R);

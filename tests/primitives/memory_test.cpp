/*
 * Checks fills, copies and zeroing of ranges and regions, and the kernels that touch one channel
 * or obey a mask. Ranges go through many lengths and alignments, and regions through the
 * combinations of row gaps. What must stay untouched counts as much as what is written: elements
 * past the end, a fourth channel, and bytes that a mask leaves out. Two tests use memory
 * protection, so that a wrong write, or the lack of a needed one, shows as a crash or as its
 * absence.
 */
#include "primitives/memory.h"

#include "support/image.h"

namespace kel {
namespace {

using test::GuardedBytes;
using test::Image;

// Fills and copies of every short length, which is where heads and tails go wrong, and of some long ones,
// which take other ways.
TEST(Memory, RangesOfEveryLength) {
  // The quiet bit is clear, so a trip through arithmetic would turn 0x7FA01234 into 0x7FE01234. A
  // NaN never equals itself, hence the memcmp below.
  const float value = std::bit_cast<float>(0x7FA01234);  // a NaN whose payload must survive
  for (int n = 1; n <= 2000; n += n < 70 ? 1 : 193) {
    for (int shift = 0; shift < 16; ++shift) {
      GuardedBytes bytes(size_t(n), 0xA5, size_t(shift)), floats(size_t(n) * 4, 0xA5, size_t(shift));
      ASSERT_EQ(Set_8u(7, bytes.data(), n), kelOk);
      ASSERT_EQ(Set_32f(value, reinterpret_cast<float*>(floats.data()), n), kelOk);
      for (int i = 0; i < n; ++i) {
        ASSERT_EQ(bytes.data()[i], 7);
        ASSERT_EQ(std::memcmp(floats.data() + 4 * i, &value, 4), 0);
      }
      // None of the four bytes of the value is 7, so a byte that was not copied would show.
      ASSERT_EQ(Copy_8u(floats.data(), bytes.data(), n), kelOk);
      ASSERT_EQ(std::memcmp(bytes.data(), floats.data(), size_t(n)), 0);
      GuardedBytes words(size_t(n) * 2, 0xA5, size_t(shift));
      ASSERT_EQ(Copy_16u(reinterpret_cast<uint16_t*>(floats.data()), reinterpret_cast<uint16_t*>(words.data()), n),
                kelOk);
      ASSERT_EQ(std::memcmp(words.data(), floats.data(), size_t(n) * 2), 0);
      ASSERT_EQ(Zero_32f(reinterpret_cast<float*>(floats.data()), n), kelOk);
      ASSERT_EQ(floats.data()[0] | floats.data()[4 * n - 1], 0);
    }
  }
  EXPECT_EQ(Zero_8u(nullptr, 0), kelErrNullPtr);
  uint8_t byte = 9;
  EXPECT_EQ(Zero_8u(&byte, 0), kelErrSize);
  EXPECT_EQ(byte, 9);
}

TEST(Memory, RangesOfOtherTypes) {
  float x[] = {1, 2, 3}, copy[3];
  ASSERT_EQ(Copy_32f(x, copy, 3), kelOk);
  EXPECT_EQ(std::memcmp(x, copy, sizeof x), 0);
  int16_t shorts[] = {1, 2, 3};
  ASSERT_EQ(Zero_16s(shorts, 2), kelOk);
  EXPECT_EQ(shorts[0] | shorts[1], 0);
  EXPECT_EQ(shorts[2], 3);
  int32_t ints[] = {1, 2, 3};
  // -70000 does not fit in 16 bits, so a narrower fill could not produce it.
  Set_32s(-70000, ints, 2);
  EXPECT_EQ(ints[0] + ints[1], -140000);
  EXPECT_EQ(ints[2], 3);
  double doubles[] = {1, 2, 3};
  Set_64f(0.1, doubles, 2);
  EXPECT_EQ(doubles[0] + doubles[1], 0.2);
  EXPECT_EQ(doubles[2], 3);
}

// The function type taken from copyRegion also pins down the signature of each copy. Without gaps
// a region is one unbroken run; with a gap on either side the rows lie apart in that image.
template <class T, int Channels, class Size = KelSize> void checkRegion(decltype(copyRegion<T, Channels, Size>) copy) {
  for (const auto& [srcGap, gap] : {std::pair{0, 0}, {1, 1}, {0, 8}, {8, 0}}) {
    Image<T> src(13, 5, Channels, {.gap = srcGap}), dst(13, 5, Channels, {.gap = gap});
    src.randomize(3);
    ASSERT_EQ(copy(src.at(), src.step, dst.at(), dst.step, Size{src.width, src.height}), kelOk);
    ASSERT_TRUE(test::same(src, dst)) << "gaps " << srcGap << " and " << gap;
  }
}

TEST(Memory, Regions) {
  checkRegion<uint8_t, 1>(Copy_8u_C1R);
  checkRegion<uint8_t, 3>(Copy_8u_C3R);
  checkRegion<uint16_t, 1>(Copy_16u_C1R);
  checkRegion<uint16_t, 3>(Copy_16u_C3R);
  checkRegion<uint16_t, 4>(Copy_16u_C4R);
  checkRegion<float, 1>(Copy_32f_C1R);
  checkRegion<float, 3>(Copy_32f_C3R);
  checkRegion<float, 4>(Copy_32f_C4R);
  checkRegion<uint8_t, 1, KelSizeL>(Copy_8u_C1R_L);

  Image<uint16_t> out(9, 4, 1, {.gap = 3}), expected(9, 4);
  expected.fill([](int, int, int) { return 0x1234; });
  ASSERT_EQ(Set_16u_C1R(0x1234, out.at(), out.step, out.size()), kelOk);
  EXPECT_TRUE(test::same(expected, out));
  EXPECT_EQ(Set_8u_C1R(1, nullptr, 0, {0, 0}), kelErrNullPtr);
}

// A region of one page more than 2^32 bytes, without gaps. Only its first page can be written: a length that wraps
// would end there, and the right one goes on and crashes.
TEST(Memory, RegionBeyondFourGigabytes) {
  // The product is 2^32 + 4096 bytes, which in 32 bits would come out as 4096, just the writable
  // page. It also exceeds an int, hence the casts to size_t.
  constexpr int page = 4096, pages = (1 << 20) + 1;
  void* const map = mmap(nullptr, size_t(page) * pages, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  ASSERT_NE(map, MAP_FAILED);
  ASSERT_EQ(mprotect(map, page, PROT_READ | PROT_WRITE), 0);
  auto* const image = static_cast<uint8_t*>(map);
  // This shows that the first page can be filled, so the death below comes from going past it.
  // EXPECT_DEATH makes the call in a child process, and this one lives on to unmap the region.
  ASSERT_EQ(Set_8u_C1R(5, image, page, {page, 1}), kelOk);
  EXPECT_DEATH(Set_8u_C1R(5, image, page, {page, pages}), "");
  munmap(map, size_t(page) * pages);
}

template <class T> void checkThreeOfFour(decltype(copyThreeOfFour<T>) copy) {
  Image<T> src(7, 3, 4), dst(7, 3, 4, {.gap = 1}), expected(7, 3, 4);
  src.randomize(1);
  dst.randomize(2);
  // This must run before the copy, because it takes the fourth channel from dst as it was.
  expected.fill([&](int x, int y, int c) { return (c == 3 ? dst : src).get(x, y, c); });
  ASSERT_EQ(copy(src.at(), src.step, dst.at(), dst.step, src.size()), kelOk);
  EXPECT_TRUE(test::same(expected, dst));
}

TEST(Memory, ThreeOfFourChannelsKeepTheFourth) {
  checkThreeOfFour<uint8_t>(Copy_8u_AC4R);
  checkThreeOfFour<uint16_t>(Copy_16u_AC4R);
  checkThreeOfFour<float>(Copy_32f_AC4R);
}

TEST(Memory, ChannelsAndMasks) {
  uint8_t src[40], mask[40], dst[40], four[160];
  // The first 16 mask bytes are all set; after that each multiple of 3 is 0, from 18 to 39. The
  // set ones hold a single bit that moves from 1 to 128, so a kernel that looked at one fixed bit
  // would fail.
  for (int i = 0; i < 40; ++i) src[i] = uint8_t(i + 1), mask[i] = i % 3 || i < 16 ? uint8_t(1 << i % 8) : 0;
  Zero_8u(four, 160);
  Zero_8u(dst, 40);
  CopyToChannelKernel_8u_C4(src, four + 2, 39);
  CopyFromChannelKernel_8u_C4(four + 2, dst, 39);
  EXPECT_EQ(std::memcmp(src, dst, 39), 0);
  // Bytes 1 and 3 are neighbours of the channel written at 2, and dst[39] lies just past the 39
  // elements copied.
  EXPECT_EQ(four[3] | four[1] | dst[39], 0);
  SetMaskedKernel_8u(200, dst, 40, mask);
  for (int i = 0; i < 39; ++i) EXPECT_EQ(dst[i], mask[i] ? 200 : i + 1);
  // With the same mask, the copy restores exactly what the fill replaced: element 17 goes from 200
  // back to 18, while element 18 was 19 all along.
  CopyMaskedKernel_8u(src, dst, 40, mask);
  EXPECT_EQ(std::memcmp(src, dst, 39), 0);
}

// Another thread may own what the mask leaves out, or nobody.
TEST(Memory, MasksKeepFromWriting) {
  // A static constant array normally lies in read-only memory, so even storing the old value back
  // would crash. The kernels must therefore not blend and write whole blocks.
  static const uint8_t readOnly[40] = {1, 2, 3};
  const uint8_t none[40] = {};
  SetMaskedKernel_8u(200, const_cast<uint8_t*>(readOnly), 40, none);
  CopyMaskedKernel_8u(none, const_cast<uint8_t*>(readOnly), 40, none);
  EXPECT_EQ(readOnly[2], 3);
}

}  // namespace
}  // namespace kel

// What states cost, what they accept, and whom they serve.
#include <cmath>

#include "kelcv.h"
#include "support/image.h"

namespace kel {
namespace {

constexpr int16_t kKernel[] = {1, 4, 6, 4, 1};
constexpr float kFloatKernel[] = {1, 4, 6, 4, 1};

// Callers store these sizes: they stay as they are.
TEST(LayerState, SizesAreFixed) {
  using DownSize = decltype(&keliPyramidLayerDownGetSize_8u_C1R);
  using UpSize = decltype(&keliPyramidLayerUpGetSize_8u_C1R);
  struct Case {
    DownSize down;
    int32_t large, small;  // for 640 x 480, and for 5 x 100, which is no wider than the kernel
    UpSize up;
    int32_t enlarged;  // for 8 x 8
  };
  for (const Case& c :
       {Case{keliPyramidLayerDownGetSize_8u_C1R, 631150, 6732, keliPyramidLayerUpGetSize_8u_C1R, 1956},
        {keliPyramidLayerDownGetSize_8u_C3R, 1890790, 11192, keliPyramidLayerUpGetSize_8u_C3R, 5220},
        {keliPyramidLayerDownGetSize_16u_C1R, 1245610, 6802, keliPyramidLayerUpGetSize_16u_C1R, 1812},
        {keliPyramidLayerDownGetSize_16u_C3R, 3734170, 11402, keliPyramidLayerUpGetSize_16u_C3R, 4788},
        {keliPyramidLayerDownGetSize_32f_C1R, 1245788, 6952, keliPyramidLayerUpGetSize_32f_C1R, 2168},
        {keliPyramidLayerDownGetSize_32f_C3R, 3734588, 11832, keliPyramidLayerUpGetSize_32f_C3R, 5816}}) {
    // Both are set anew for each kind, so a query that writes nothing can't pass with the numbers
    // of the one before.
    int32_t state = 0, work = 0;
    EXPECT_EQ(c.down({640, 480}, 2, 5, &state, &work), kelOk);
    EXPECT_EQ(state, c.large);
    EXPECT_EQ(work, 8 * 640);
    // A value that no query reports, to tell memory left untouched from memory reported as 0.
    work = -1;
    EXPECT_EQ(c.down({5, 100}, 2, 5, &state, &work), kelOk);
    EXPECT_EQ(state, c.small);
    EXPECT_EQ(work, -1);  // none is needed
    EXPECT_EQ(c.up({8, 8}, 2, 5, &state), kelOk);
    EXPECT_EQ(state, c.enlarged);

    // From here on sizes do not fit into 32 bits, and from the last one on not into 64.
    for (const KelSize size : {KelSize{40000, 30000}, {INT32_MAX, 100}, {INT32_MAX, INT32_MAX}}) {
      // For 8-bit images with one channel 640 x 480 takes 631150 bytes, about 2 a pixel. The 1.2
      // billion pixels of 40000 x 30000 then need about 2.5 billion bytes, more than an int32_t
      // holds, though the count of pixels itself would fit.
      EXPECT_EQ(c.down(size, 2, 5, &state, &work), kelErrSizeTooLarge);
      EXPECT_EQ(c.up(size, 2, 5, &state), kelErrSizeTooLarge);
    }
    // The first case is wrong in size, rate and kernel length at once and must report the size.
    // Rates have to be above 1 and at most 10, which NAN is not, and kernel lengths have to be odd
    // and more than 1.
    for (const auto& [size, rate, kernelSize, expected] :
         std::initializer_list<std::tuple<KelSize, float, int, KelResult>>{{{0, 5}, 1, 4, kelErrSize},
                                                                           {{5, 0}, 2, 5, kelErrSize},
                                                                           {{5, 5}, 1, 5, kelErrBadArg},
                                                                           {{5, 5}, 10.1f, 5, kelErrBadArg},
                                                                           {{5, 5}, NAN, 5, kelErrBadArg},
                                                                           {{5, 5}, 2, 4, kelErrBadArg},
                                                                           {{5, 5}, 2, 1, kelErrBadArg}}) {
      EXPECT_EQ(c.down(size, rate, kernelSize, &state, &work), expected);
      EXPECT_EQ(c.up(size, rate, kernelSize, &state), expected);
    }
    // Null pointers are reported before all else: size, rate and kernel length are wrong here too.
    EXPECT_EQ(c.down({0, 0}, 1, 4, &state, nullptr), kelErrNullPtr);
    EXPECT_EQ(c.up({5, 5}, 2, 5, nullptr), kelErrNullPtr);
  }
  // With wide sizes the counts are 64 bits, and the work memory takes 16 bytes a column instead of
  // 8.
  int64_t state = 0, work = 0;
  EXPECT_EQ(keliPyramidLayerDownGetSize_32f_C1R_L({640, 480}, 2, 5, &state, &work), kelOk);
  EXPECT_EQ(state, 1245884);
  EXPECT_EQ(work, 16 * 640);
  EXPECT_EQ(keliPyramidLayerUpGetSize_32f_C1R_L({640, 480}, 2, 5, &state), kelOk);
  EXPECT_EQ(state, 3745864);
}

TEST(LayerState, InitializersRefuse) {
  const test::Buffer buffer(4000);
  uint8_t* const b = buffer.data();
  KelPyramidDownState* down = nullptr;
  KelPyramidUpState* up = nullptr;
  const auto initDown = keliPyramidLayerDownInit_8u_C1R;
  EXPECT_EQ(initDown(nullptr, {0, 0}, 1, nullptr, 4, 1, nullptr, nullptr), kelErrBadArg);  // the mode comes first
  // With the mode accepted, the missing kernel is reported before the empty size, the rate of 1
  // and the even length.
  EXPECT_EQ(initDown(&down, {0, 0}, 1, nullptr, 4, 2, b, b), kelErrNullPtr);
  // A width of 8 is more than the 5 taps, so work memory is needed and its absence is an error.
  EXPECT_EQ(initDown(&down, {8, 8}, 2, kKernel, 5, 2, b, nullptr), kelErrNullPtr);
  // An empty width needs no work memory, so here the null pointer passes and the size is what is
  // refused.
  EXPECT_EQ(initDown(&down, {0, 8}, 1, kKernel, 5, 2, b, nullptr), kelErrSize);
  EXPECT_EQ(initDown(&down, {8, 8}, NAN, kKernel, 5, 2, b, b), kelErrBadArg);
  EXPECT_EQ(initDown(&down, {8, 8}, 2, kKernel, 4, 2, b, b), kelErrBadArg);
  // A refused call leaves the caller's pointer as it was.
  EXPECT_EQ(down, nullptr);
  // As wide as the kernel is still not wider, so the state is made without work memory.
  EXPECT_EQ(initDown(&down, {5, 8}, 2, kKernel, 5, 2, b, nullptr), kelOk);

  const auto initUp = keliPyramidLayerUpInit_8u_C1R;
  // Here the order differs from the other direction: size, rate and kernel length come before the
  // pointers, and the mode is looked at last. Each call below mends the fault that the call before
  // it reported.
  EXPECT_EQ(initUp(nullptr, {0, 8}, 1, nullptr, 4, 1, nullptr), kelErrSize);
  EXPECT_EQ(initUp(nullptr, {8, 8}, NAN, nullptr, 5, 1, nullptr), kelErrBadArg);
  EXPECT_EQ(initUp(nullptr, {8, 8}, 2, nullptr, 4, 1, nullptr), kelErrBadArg);
  EXPECT_EQ(initUp(&up, {8, 8}, 2, nullptr, 5, 1, b), kelErrNullPtr);
  EXPECT_EQ(initUp(&up, {8, 8}, 2, kKernel, 5, 1, b), kelErrBadArg);
  EXPECT_EQ(up, nullptr);
}

// Only the first half of a kernel counts. One that sums to 0 is taken as it is.
TEST(LayerState, KernelsAreMadeSymmetric) {
  const test::Buffer buffer(4000);
  test::Image<float> source(4, 4), result(2, 2), expected(2, 2);
  source.randomize(1);
  KelPyramidDownState* state;
  // Makes a state in the shared buffer, reduces with it at once and returns the initializer's
  // status. The reduction must succeed even after a warning, so a warning still leaves a usable
  // state.
  const auto reduce = [&](std::initializer_list<float> kernel, const test::Image<float>& out) {
    const KelResult status =
        keliPyramidLayerDownInit_32f_C1R(&state, {4, 4}, 2, kernel.begin(), 3, 2, buffer.data(), buffer.data());
    EXPECT_EQ(keliPyramidLayerDown_32f_C1R(source.at(), source.step, {4, 4}, out.at(), out.step, {2, 2}, state), kelOk);
    return status;
  };
  EXPECT_EQ(reduce({1, 2, 1}, expected), kelOk);
  // The last tap is replaced by the first before the sum is taken: the kernel acts as 1 2 1 with
  // the sum 4, not as 1 2 5 with the sum 8, and both results are the same.
  EXPECT_EQ(reduce({1, 2, 5}, result), kelWarnKernelAsymmetric);
  EXPECT_TRUE(test::same(expected, result));
  EXPECT_EQ(reduce({-1, 2, -1}, result), kelOk);
  // A single pixel of 1 at (2, 2), which is where pixel (1, 1) of the half-sized result is
  // centred.
  source.fill([](int x, int y, int) { return x == 2 && y == 2; });
  reduce({-1, 2, -1}, result);
  // The middle tap 2 counts once along each axis, 2 * 2 = 4. Division by the sum 0 would leave no
  // finite number.
  EXPECT_EQ(result.get(1, 1), 4);

  KelPyramidUpState* up;
  const int16_t kernel[] = {1, 2, 3};
  // The warning is the same in the other direction and for integer taps.
  EXPECT_EQ(keliPyramidLayerUpInit_8u_C1R(&up, {8, 8}, 2, kernel, 3, 2, buffer.data()), kelWarnKernelAsymmetric);
}

TEST(LayerState, OperationsRefuse) {
  const test::Buffer buffer(4000);
  alignas(8) uint8_t image[400] = {};
  // Source and target lie in one aligned block, 200 bytes apart. All operations below are refused,
  // so the pixels don't matter, just the pointers, steps and sizes.
  const auto* source = reinterpret_cast<float*>(image);
  auto* const target = reinterpret_cast<float*>(image + 200);
  const KelSize large{6, 6}, small{3, 3};
  KelPyramidDownState* down;
  ASSERT_EQ(keliPyramidLayerDownInit_32f_C1R(&down, large, 2, kFloatKernel, 5, 2, buffer.data(), buffer.data()), kelOk);
  const auto reduce = keliPyramidLayerDown_32f_C1R;
  // The missing state is reported before the empty size, and in the next call the empty size
  // before the steps of 0.
  EXPECT_EQ(reduce(source, 0, {0, 0}, target, 0, small, nullptr), kelErrNullPtr);
  EXPECT_EQ(reduce(source, 0, {0, 6}, target, 0, small, down), kelErrSize);
  // A row of 6 floats takes 24 bytes and one of 3 takes 12. The source step 25 is no multiple of 4
  // and the target step 11 is too short: the short one is reported first.
  EXPECT_EQ(reduce(source, 25, large, target, 11, small, down), kelErrStep);
  EXPECT_EQ(reduce(source, 24, large, target, 13, small, down), kelErrStepMultiple);
  // At rate 2 a height of 6 has exactly one coarser height, 3.
  EXPECT_EQ(reduce(source, 24, large, target, 12, {3, 2}, down), kelErrSize);
  // This state has too little memory for a larger image, or one of another kind.
  EXPECT_EQ(reduce(source, 28, {7, 6}, target, 16, {4, 3}, down), kelErrSize);
  // Both sizes fit each other, but a height of 7 is more than the 6 that the state was made for.
  EXPECT_EQ(reduce(source, 24, {6, 7}, target, 12, {3, 4}, down), kelErrSize);
  EXPECT_EQ(keliPyramidLayerDown_32f_C3R(source, 72, large, target, 36, small, down), kelErrChannels);
  EXPECT_EQ(keliPyramidLayerDown_8u_C1R(image, 6, large, image + 200, 3, small, down), kelErrDataType);

  // Nor has it the memory that the other direction needs.
  auto* up = reinterpret_cast<KelPyramidUpState*>(down);
  const auto enlarge = keliPyramidLayerUp_32f_C1R;
  EXPECT_EQ(enlarge(target, 12, small, target, 24, large, up), kelErrContextMismatch);

  // This overwrites the buffer that `down` still points to, so the next call finds a state for
  // enlarging behind it.
  ASSERT_EQ(keliPyramidLayerUpInit_32f_C1R(&up, large, 2, kFloatKernel, 5, 2, buffer.data()), kelOk);
  EXPECT_EQ(reduce(source, 24, large, target, 12, small, down), kelErrContextMismatch);
  EXPECT_EQ(enlarge(target, 0, {0, 0}, nullptr, 0, small, up), kelErrNullPtr);
  EXPECT_EQ(enlarge(target, 11, small, target, 24, large, up), kelErrStep);
  EXPECT_EQ(enlarge(target, 13, small, target, 24, large, up), kelErrStepMultiple);
  // At rate 2 a height of 3 may become 5 or 6, so 4 is too small; in the next call 2 may become 3
  // or 4, so 5 is too large.
  EXPECT_EQ(enlarge(target, 12, small, target, 24, {6, 4}, up), kelErrSize);
  EXPECT_EQ(enlarge(target, 8, {2, 2}, target, 16, {4, 5}, up), kelErrSize);
  EXPECT_EQ(enlarge(target, 16, {4, 3}, target, 28, {7, 6}, up), kelErrSize);  // larger than the state's
  EXPECT_EQ(keliPyramidLayerUp_8u_C1R(image, 3, small, image + 200, 6, large, up), kelErrDataType);

  // Memory that no initializer has filled has no rate.
  std::memset(buffer.data(), 0, 100);
  EXPECT_EQ(reduce(source, 24, large, target, 12, small, down), kelErrBadArg);
  EXPECT_EQ(enlarge(target, 12, small, target, 24, large, up), kelErrBadArg);
}

}  // namespace
}  // namespace kel

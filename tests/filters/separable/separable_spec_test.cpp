/*
 * Checks the size queries and initialisers of separable filter specs: the exact byte counts
 * reported, the error a faulty call gets, and the record an initialiser writes. The tests cover
 * 32-bit and `_L` forms, and many calls carry two faults at once to pin which is reported first.
 * Some results are preset or copied beforehand, so that a refused call can be shown to have left
 * them alone.
 */
#include "filters/separable/separable_spec.h"

#include "kelcv/filters.h"
#include "support/image.h"

namespace kel::filters {
namespace {

TEST(SeparableSpec, ReportsItsSizes) {
  int size = -1;
  int64_t sizeL = -1;
  const auto specSize = [&](KelSize kernel, int type) {
    EXPECT_EQ(keliFilterSeparableGetSpecSize(kernel, type, 1, &size), kelOk);
    return size;
  };
  // Both answers are 127 bytes more than the taps take: 3 + 5 = 8 taps are 16 bytes as 16-bit
  // integers and 32 as floats, which gives 143 and 159.
  EXPECT_EQ(specSize({3, 5}, kelType16s), 143);
  EXPECT_EQ(specSize({3, 5}, kelType32f), 159);
  const auto bufferSize = [&](KelSize roi, KelSize kernel, int type, int channels) {
    // The two queries get different pixel types, 16u and 8u, and still have to agree.
    EXPECT_EQ(keliFilterSeparableGetBufferSize(roi, kernel, kelType16u, type, channels, &size), kelOk);
    EXPECT_EQ(keliFilterSeparableGetBufferSize_L({roi.width, roi.height}, kernel, kelType8u, type, channels, &sizeL),
              kelOk);
    EXPECT_EQ(size, sizeL);
    return size;
  };
  EXPECT_EQ(bufferSize({100, 50}, {3, 5}, kelType16s, 1), 2872);
  EXPECT_EQ(bufferSize({100, 50}, {3, 5}, kelType32f, 3), 7072);
  EXPECT_EQ(bufferSize({1, 1}, {1, 1}, kelType32f, 1), 284);

  // What does not fit is not reported as something smaller.
  size = 7, sizeL = 7;
  EXPECT_EQ(keliFilterSeparableGetSpecSize({INT32_MAX, 1}, kelType16s, 1, &size), kelErrSizeTooLarge);
  // 2^29 + 1 taps of 4 bytes are 2^31 + 4 bytes. This `_L` query still reports through an int, so
  // it has to refuse them too.
  EXPECT_EQ(keliFilterSeparableGetSpecSize_L({1 << 29, 1}, kelType32f, 1, &size), kelErrSizeTooLarge);
  EXPECT_EQ(keliFilterSeparableGetBufferSize({100000, 1}, {1, 2000}, kelType32f, kelType32f, 4, &size),
            kelErrSizeTooLarge);
  EXPECT_EQ(keliFilterSeparableGetBufferSize_L({INT64_MAX / 4, 1}, {5, 5}, kelType8u, kelType16s, 1, &sizeL),
            kelErrSizeTooLarge);
  EXPECT_EQ(size, 7);
  EXPECT_EQ(sizeL, 7);
  // The size refused above fits 64 bits: 256 + 16000 + 3200000064 = 3200016320. The `ll` is needed
  // because 16 * 200000004 would overflow an int.
  EXPECT_EQ(keliFilterSeparableGetBufferSize_L({100000, 1}, {1, 2000}, kelType32f, kelType32f, 4, &sizeL), kelOk);
  EXPECT_EQ(sizeL, 256 + 2000 * 8 + 16 * (4 + 100000 * 2000ll));
}

TEST(SeparableSpec, ChecksQueriesInOrder) {
  int size;
  int64_t sizeL;
  const KelSize kernel{3, 3}, none{0, 3};
  // The 32-bit queries look for the result first.
  EXPECT_EQ(keliFilterSeparableGetSpecSize(none, kelType16s, 1, nullptr), kelErrNullPtr);
  // Here the empty kernel is found before the missing result, and in the next call the missing
  // result before the wrong type.
  EXPECT_EQ(keliFilterSeparableGetSpecSize_L(none, kelType16s, 1, nullptr), kelErrSize);
  EXPECT_EQ(keliFilterSeparableGetSpecSize_L(kernel, kelType8u, 1, nullptr), kelErrNullPtr);
  EXPECT_EQ(keliFilterSeparableGetSpecSize(kernel, kelType8u, 2, &size), kelErrDataType);
  EXPECT_EQ(keliFilterSeparableGetSpecSize(kernel, kelType16s, 2, &size), kelErrNumChannels);

  EXPECT_EQ(keliFilterSeparableGetBufferSize({0, 1}, kernel, kelType8u, kelType16s, 1, nullptr), kelErrNullPtr);
  EXPECT_EQ(keliFilterSeparableGetBufferSize_L({0, 1}, kernel, kelType8u, kelType16s, 1, nullptr), kelErrSize);
  EXPECT_EQ(keliFilterSeparableGetBufferSize_L({1, 1}, none, kelType8u, kelType16s, 1, &sizeL), kelErrSize);
  EXPECT_EQ(keliFilterSeparableGetBufferSize({1, 1}, kernel, kelType32s, kelType16s, 2, &size), kelErrDataType);
  EXPECT_EQ(keliFilterSeparableGetBufferSize({1, 1}, kernel, kelType8u, kelType16u, 2, &size), kelErrDataType);
  EXPECT_EQ(keliFilterSeparableGetBufferSize({1, 1}, kernel, kelType8u, kelType16s, 2, &size), kelErrNumChannels);
}

TEST(SeparableSpec, HoldsKernelsAtAnyAddress) {
  const int16_t row[] = {1, -2, 3}, column[] = {4, 5};
  const float floatRow[] = {1, -2, 3}, floatColumn[] = {4, 5};
  int size;
  // Sized for float taps, so the 16-bit record stored first, whose taps are half as long, fits as
  // well.
  ASSERT_EQ(keliFilterSeparableGetSpecSize({3, 2}, kelType32f, 4, &size), kelOk);
  const test::Buffer memory(size, 3);
  auto* const pSpec = memory.as<KelSeparableSpec>();
  KelSeparableSpec spec;
  const auto taps = [&](const void* kernel, const auto& expected) {
    // `expected` is a reference to an array, so sizeof covers all its taps and not just a pointer.
    return std::memcmp(kernel, expected, sizeof expected);
  };

  ASSERT_EQ(keliFilterSeparableInit_16s(row, column, {3, 2}, -7, 9, kelType8u, 4, pSpec), kelOk);
  // Fields are read from a copy, since memcpy does not need pSpec to be aligned for its type.
  std::memcpy(&spec, pSpec, sizeof spec);
  EXPECT_EQ(taps(spec.rowKernel16s, row), 0);
  EXPECT_EQ(taps(spec.columnKernel16s, column), 0);
  EXPECT_EQ(spec.divisor, -7);
  EXPECT_EQ(spec.rowKernel32f, nullptr);

  ASSERT_EQ(keliFilterSeparableInit_32f_L(floatRow, floatColumn, {3, 2}, kelType16u, 4, pSpec), kelOk);
  std::memcpy(&spec, pSpec, sizeof spec);
  EXPECT_EQ(taps(spec.rowKernel32f, floatRow), 0);
  EXPECT_EQ(taps(spec.columnKernel32f, floatColumn), 0);
  EXPECT_EQ(spec.columnKernel16s, nullptr);

  // Four calls with two neighbouring faults each pin the order: null pointers, kernel size, pixel
  // type, channels, and the divisor last.
  EXPECT_EQ(keliFilterSeparableInit_16s(row, nullptr, {0, 2}, 1, 0, kelType8u, 1, pSpec), kelErrNullPtr);
  EXPECT_EQ(keliFilterSeparableInit_16s(row, column, {0, 2}, 1, 0, kelType32f, 1, pSpec), kelErrSize);
  EXPECT_EQ(keliFilterSeparableInit_16s(row, column, {3, 2}, 1, 0, kelType16u, 2, pSpec), kelErrDataType);
  EXPECT_EQ(keliFilterSeparableInit_16s_L(row, column, {3, 2}, 0, 0, kelType16s, 2, pSpec), kelErrNumChannels);
  EXPECT_EQ(keliFilterSeparableInit_16s_L(row, column, {3, 2}, 0, 0, kelType16s, 3, pSpec), kelErrDivisorZero);
  EXPECT_EQ(keliFilterSeparableInit_32f(floatRow, floatColumn, {3, 0}, kelType16s, 1, pSpec), kelErrSize);
  EXPECT_EQ(keliFilterSeparableInit_32f(floatRow, floatColumn, {3, 2}, kelType16s, 2, pSpec), kelErrDataType);
  EXPECT_EQ(keliFilterSeparableInit_32f(floatRow, floatColumn, {3, 2}, kelType8u, 2, pSpec), kelErrNumChannels);
  KelSeparableSpec after;
  std::memcpy(&after, pSpec, sizeof after);
  EXPECT_EQ(std::memcmp(&after, &spec, sizeof spec), 0) << "a refused kernel was stored";
}

}  // namespace
}  // namespace kel::filters

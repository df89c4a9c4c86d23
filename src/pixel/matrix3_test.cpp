/*
 * Checks inversion by multiplying back to the identity, then the order of multiplication and the
 * error codes of both functions.
 */
#include "pixel/matrix3.h"

#include <gtest/gtest.h>

#include <array>

namespace pixora {
namespace {

using Matrix = std::array<double, 9>;

TEST(Matrix3, InverseTimesMatrixIsIdentity) {
    const Matrix matrices[] = {
        {1, 0, 0, 0, 1, 0, 0, 0, 1},
        {0.4124, 0.3576, 0.1805, 0.2126, 0.7152, 0.0722, 0.0193, 0.1192, 0.9505},
        {0, 2, 1, 3, 0, 4, 5, 6, 0},   // first pivot is 0
        {1, 2, 3, 1, 2, 5, 4, 1, -2},  // second pivot becomes 0
    };
    for (const Matrix& matrix : matrices) {
        Matrix inverse, product;
        ASSERT_EQ(S_OK, MatrixInverse3x3(matrix.data(), inverse.data()));
        ASSERT_EQ(S_OK, MatrixMultiply(matrix.data(), inverse.data(), product.data(), 3));
        for (int i = 0; i < 9; ++i) EXPECT_NEAR(i % 4 == 0 ? 1.0 : 0.0, product[i], 1e-14);
    }
    Matrix inverse;
    // Two equal rows: elimination turns the second into zeros, the swap moves it to the bottom,
    // and the last column finds no pivot.
    EXPECT_EQ(E_FAIL, MatrixInverse3x3(Matrix{1, 2, 3, 1, 2, 3, 0, 1, 1}.data(), inverse.data()));
}

TEST(Matrix3, MultipliesInTheOrderOfItsArguments) {
    // The swapped product b · a would be 3, 4, 10, 20, so a mix-up of the arguments shows.
    const double a[] = {1, 2, 3, 4}, b[] = {0, 1, 10, 0};
    double product[4];
    ASSERT_EQ(S_OK, MatrixMultiply(a, b, product, 2));
    EXPECT_EQ((std::array{20.0, 1.0, 40.0, 3.0}), std::to_array(product));
    // A size of 0 runs no loop and leaves product as it was.
    EXPECT_EQ(S_OK, MatrixMultiply(a, b, product, 0));
    EXPECT_EQ(20.0, product[0]);
    EXPECT_EQ(E_POINTER, MatrixMultiply(a, nullptr, product, 2));
}

}  // namespace
}  // namespace pixora

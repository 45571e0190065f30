// Transformations as Direct3D writes them: a vertex is a row, multiplied from the left.
#pragma once

#include <array>

namespace sim {

using Matrix = std::array<std::array<float, 4>, 4>;

inline constexpr Matrix kIdentity = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};

constexpr Matrix Multiply(const Matrix& first, const Matrix& second) {
    Matrix product = {};
    for (int row = 0; row < 4; ++row) {
        for (int column = 0; column < 4; ++column) {
            for (int i = 0; i < 4; ++i)
                product[row][column] += first[row][i] * second[i][column];
        }
    }
    return product;
}

// Answers the matrix as a shader wants it in four constants, one for each dot product.
constexpr Matrix Transposed(const Matrix& matrix) {
    Matrix transposed = {};
    for (int row = 0; row < 4; ++row) {
        for (int column = 0; column < 4; ++column)
            transposed[column][row] = matrix[row][column];
    }
    return transposed;
}

} // namespace sim

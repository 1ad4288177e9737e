#include "device/commands/eye_scan.h"
#include <cmath>
#include <gtest/gtest.h>
#include <vector>

namespace {

// Returns the error rates of a receiver with normally distributed jitter, whose eye closes at LOW and at HIGH. Rates
// below 1e-9 are 0, because no errors would be seen.
std::vector<double> jitter(int count, double low, double high, double sigma) {
    std::vector<double> rates;
    for (int i = 0; i < count; i++) {
        auto rate = [&](double distance) { return 0.5 * std::erfc(distance / sigma / std::sqrt(2.0)); };
        double sum = rate(i - low) + rate(high - i);
        rates.push_back(sum < 1e-9 ? 0 : sum);
    }
    return rates;
}

}

TEST(EyeScan, FindsWhereJitterReachesTheTargetRate) {
    constexpr double sigmas = 7.034; // the distance from the edge at which the error rate is 1e-12
    std::optional<eye_edges> edges = find_eye_edges(jitter(41, 4, 36, 1.2), 2);
    ASSERT_TRUE(edges);
    EXPECT_NEAR(edges->low, 2 * (4 + sigmas * 1.2), 0.2);
    EXPECT_NEAR(edges->high, 2 * (36 - sigmas * 1.2), 0.2);
}

TEST(EyeScan, TakesAssumedRatesWhereTheScanSawNoEdge) {
    // There are no errors at all, so the code assumes the rates 1e-8 and 1e-5 at the second and the third position from
    // each end.
    std::optional<eye_edges> edges = find_eye_edges(std::vector<double>(127, 0.0), 1);
    ASSERT_TRUE(edges);
    EXPECT_NEAR(edges->low, 2 + (7.034 - 5.612) / (5.612 - 4.265), 0.02);
    EXPECT_NEAR(edges->high, 125 - (7.034 - 5.612) / (5.612 - 4.265), 0.02);
}

TEST(EyeScan, SaysWhenThereIsNoOpening) {
    EXPECT_FALSE(find_eye_edges(std::vector<double>(41, 1e-3), 1));

    std::vector<double> noise(41, 0.9); // the same rate everywhere, so there is no slope
    noise[20] = 0;
    std::optional<eye_edges> edges = find_eye_edges(noise, 1);
    ASSERT_TRUE(edges);
    EXPECT_TRUE(std::isfinite(edges->low) && std::isfinite(edges->high));
}

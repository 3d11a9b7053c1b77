/*
 * Tests the tessellator in two ways: by what must hold for random patches, and by positions worked
 * out by hand. The first test adds up the signed areas of the triangles and compares the sum with
 * the area of the patch. The second reads the points of one line in order, which shows where a
 * partitioning puts them, and ends with a patch that yields nothing.
 */
#include "host/gpu/pipeline/tessellator.h"

#include <gtest/gtest.h>

#include <random>

namespace host {
namespace {

// Whatever the factors, the triangles turn one way and fill the patch: nothing is covered twice or left out.
TEST(Tessellator, CoversThePatchOnce) {
    constexpr uint32_t kSeed = 7;
    std::mt19937 random(kSeed);
    for (int round = 0; round < 2000; ++round) {
        const auto domain = static_cast<PatchDomain>(random() % 2);
        const auto partitioning = static_cast<Partitioning>(random() % 3);
        // One round in four draws factors up to 70, which is more than the maximum of 63 or 64
        // passed below.
        const float most = random() % 4 ? 9.0f : 70.0f;
        const auto factor = [&] { return random() % 5 ? std::uniform_real_distribution(0.1f, most)(random) : 1.0f; };
        const TessellationFactors factors{{factor(), factor(), factor(), factor()}, {factor(), factor()}};
        const bool isOdd = partitioning == Partitioning::FractionalOdd;
        const Tessellation result =
            Tessellate(domain, partitioning, PatchOutput::Clockwise, isOdd ? 63.0f : 64.0f, factors);
        double sum = 0;
        for (size_t i = 0; i < result.indices.size(); i += 3) {
            const auto &a = result.points[result.indices[i]], &b = result.points[result.indices[i + 1]],
                       &c = result.points[result.indices[i + 2]];
            // Twice the signed area, as the cross product of two edges: (0,0), (1,0), (0,1) give
            // 1. A triangle turned the other way would be negative.
            const double area = (double{b[0]} - a[0]) * (c[1] - a[1]) - (double{c[0]} - a[0]) * (b[1] - a[1]);
            EXPECT_GE(area, -1e-7) << round;
            sum += area;
        }
        // The areas are doubled, so the unit square of a quad gives 2 and the other domain, half
        // of it, gives 1.
        EXPECT_NEAR(sum, domain == PatchDomain::Quad ? 2 : 1, 1e-4) << "seed " << kSeed << " round " << round;
    }
}

TEST(Tessellator, PlacesPointsByPartitioning) {
    const struct {
        Partitioning partitioning;
        float factor;
        std::vector<float> places;
    } cases[] = {
        {Partitioning::Integer, 2.5f, {0, 1 / 3.0f, 2 / 3.0f, 1}},
        {Partitioning::FractionalOdd, 3, {0, 1 / 3.0f, 2 / 3.0f, 1}},
        {Partitioning::FractionalOdd, 2, {0, 1 / 6.0f, 5 / 6.0f, 1}},
        {Partitioning::FractionalEven, 3, {0, 0.375f, 0.5f, 0.625f, 1}},
        {Partitioning::FractionalEven, 2, {0, 0.5f, 1}},
        {Partitioning::FractionalEven, 0.5f, {0, 0.5f, 1}},
    };
    for (const auto& [partitioning, factor, places] : cases) {
        const Tessellation line =
            Tessellate(PatchDomain::Isoline, partitioning, PatchOutput::Lines, 64, {{1, factor}, {}});
        // The loop below indexes the points by the expected count, so a wrong count has to end the
        // test here.
        ASSERT_EQ(line.points.size(), places.size()) << factor;
        for (size_t i = 0; i < places.size(); ++i) EXPECT_NEAR(line.points[i][0], places[i], 1e-6f) << factor;
        // Two indices for each segment: four points make three segments and six indices.
        EXPECT_EQ(line.indices.size(), 2 * (places.size() - 1));
    }
    // A single edge factor of 0 drops the whole patch.
    EXPECT_TRUE(Tessellate(PatchDomain::Quad, Partitioning::Integer, PatchOutput::Points, 64, {{1, 0, 1, 1}, {1, 1}})
                    .points.empty());
}

}  // namespace
}  // namespace host

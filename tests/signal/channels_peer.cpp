// libswresample scales by powers of two and so differs by one step at most.
#include "testing.h"

extern "C" {
#include <libavutil/channel_layout.h>
#include <libswresample/swresample.h>
}

namespace {

// Converts with the same layout and sample rate on both sides, so that only the sample format and
// the packing change, with no mixing or resampling.
void convert(AVSampleFormat from, const void *const *src, AVSampleFormat to, void *const *dst, int channels,
             int length) {
    AVChannelLayout layout;
    av_channel_layout_default(&layout, channels);
    SwrContext *context = nullptr;
    swr_alloc_set_opts2(&context, &layout, to, 48000, &layout, from, 48000, 0, nullptr);
    ASSERT_EQ(swr_init(context), 0);
    // Without a change of rate nothing is held back, so one call must deliver all samples.
    ASSERT_EQ(swr_convert(context, (uint8_t **)dst, length, (const uint8_t **)src, length), length);
    swr_free(&context);
}

}  // namespace

TEST(ChannelsPeer, InterleavesAlike) {
    for (const int channels : {2, 6}) {
        const int length = 1000;
        std::vector<int16_t> all(channels * length), theirs(all.size()), ours(all.size());
        std::vector<int16_t *> planes(channels);
        for (auto &v : all) v = randomBetween(-32768, 32767);
        // The planes lie one after another in a single vector, channel k from k * length on, so
        // whole vectors can be compared.
        for (int k = 0; k < channels; k++) planes[k] = &theirs[k * length];
        const void *const src = all.data();
        convert(AV_SAMPLE_FMT_S16, &src, AV_SAMPLE_FMT_S16P, reinterpret_cast<void *const *>(planes.data()), channels,
                length);
        // Vectors promise no particular alignment for the planes, so any status that is not
        // negative will do.
        ASSERT_GE(krosInterleave_16s(planes.data(), channels, length, ours.data()), 0);
        EXPECT_EQ(ours, all);
        // The planes now point into `ours`, which is overwritten channel by channel. `theirs`
        // keeps the library's result for the comparison.
        for (int k = 0; k < channels; k++) planes[k] = &ours[k * length];
        ASSERT_GE(krosDeinterleave_16s(all.data(), channels, length, planes.data()), 0);
        EXPECT_EQ(ours, theirs);
    }
}

TEST(ChannelsPeer, Scales16BitSamplesAlike) {
    constexpr int kLength = 32768;  // stereo
    std::vector<int16_t> src(2 * kLength), back(src.size());
    // Each 16-bit value occurs once, the even places going to the left channel and the odd ones to
    // the right.
    for (size_t i = 0; i < src.size(); i++) src[i] = i - 32768;
    std::vector<float> ours(src.size()), theirs(src.size());
    float *const planes[] = {&ours[0], &ours[kLength]};
    void *const theirPlanes[] = {&theirs[0], &theirs[kLength]};
    const void *const all = src.data();
    convert(AV_SAMPLE_FMT_S16, &all, AV_SAMPLE_FMT_FLTP, theirPlanes, 2, kLength);
    ASSERT_EQ(krosSplitScaled_16s32f_D2L(src.data(), planes, 2, kLength), kroStatusOk);
    // The gap is widest at the top: 32767 is 1 here and 32767/32768 there, 1/32768 apart and just
    // within the bound.
    for (size_t i = 0; i < src.size(); i++) ASSERT_NEAR(ours[i], theirs[i], 1 / 32767.5) << i;

    // The library's floats are joined here, not our own, so a sample may come back one step off.
    ASSERT_EQ(krosJoinScaled_32f16s_D2L(reinterpret_cast<const float *const *>(theirPlanes), 2, kLength, back.data()),
              kroStatusOk);
    for (size_t i = 0; i < src.size(); i++) ASSERT_NEAR(back[i], src[i], 1);
}

TEST(ChannelsPeer, Scales24BitSamplesAlike) {
    constexpr int kLength = 1 << 24;
    std::vector<int32_t> src(kLength);  // theirs are 32 bits wide
    std::vector<uint8_t> packed(3 * kLength), back(packed.size());
    for (int i = 0; i < kLength; i++) {
        // Puts the 24 bits at the top of 32, so that the sign bit is in its place: 0x800000
        // becomes the smallest int32_t. The shift is done unsigned to keep it defined. `packed`
        // gets the same values, low byte first.
        src[i] = static_cast<int32_t>(static_cast<uint32_t>(i) << 8);
        for (int k = 0; k < 3; k++) packed[3 * i + k] = i >> (8 * k);
    }
    std::vector<float> ours(kLength), theirs(kLength);
    const void *const all = src.data();
    void *const theirPlane = theirs.data();
    convert(AV_SAMPLE_FMT_S32, &all, AV_SAMPLE_FMT_FLTP, &theirPlane, 1, kLength);
    float *const plane = ours.data();
    ASSERT_EQ(krosSplitScaled_24s32f_D2L(packed.data(), &plane, 1, kLength), kroStatusOk);
    double largest = 0;
    for (int i = 0; i < kLength; i++) largest = std::max<double>(largest, std::abs(ours[i] - theirs[i]));
    EXPECT_LE(largest, 1 / 8388607.5);
    // This way back starts from our own floats, so every one of the 2^24 values must return
    // exactly.
    ASSERT_EQ(krosJoinScaled_32f24s_D2L(&plane, 1, kLength, back.data()), kroStatusOk);
    EXPECT_TRUE(back == packed);
}

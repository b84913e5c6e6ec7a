// Sound channels beside libswresample's conversions: 1024 samples a channel, as a player handles them.
#include <benchmark/benchmark.h>
#include <kro/kro.h>

extern "C" {
#include <libavutil/channel_layout.h>
#include <libavutil/opt.h>
#include <libswresample/swresample.h>
}

#include <string>
#include <vector>

namespace {

// Times the change between planar and interleaved sound, with or without a change of sample
// format, in kro and in libswresample. add registers a kro call and addPeer the libswresample
// conversion set beside it, under the same name and channel count. Both work on a Samples object,
// whose interleaved buffer and planes swap the roles of source and destination according to the
// direction. Registration happens in the initialiser of kBenchmarks.
constexpr int kLength = 1024;

// Interleaved samples and a plane a channel, at multiples of 64.
struct Samples {
    // Room for eight channels of four-byte samples. A plane takes 4096 bytes, a multiple of 64, so
    // aligning the first plane aligns the others too.
    alignas(64) uint8_t interleaved[8 * kLength * 4] = {}, planes[8][kLength * 4] = {};
    // Points into this same object, so a Samples must not be copied and then used through plane.
    uint8_t *plane[8];

    Samples() {
        for (int i = 0; i < 8; i++) plane[i] = planes[i];
    }
    template <class T>
    T *const *channels() const {
        // T carries the constness: const float for planes that are read, float for planes that are
        // written.
        return reinterpret_cast<T *const *>(plane);
    }
    template <class T>
    T *all() {
        return reinterpret_cast<T *>(interleaved);
    }
};

template <class F>
void add(const std::string &name, int channels, F f) {
    benchmark::RegisterBenchmark((name + "_C" + std::to_string(channels) + "/kro").c_str(),
                                 [=](benchmark::State &state) {
                                     Samples s;
                                     for (auto _ : state) f(s, channels);
                                     state.SetItemsProcessed(state.iterations() * kLength * channels);
                                 });
}

void addPeer(const std::string &name, int channels, AVSampleFormat from, AVSampleFormat to) {
    benchmark::RegisterBenchmark(
        (name + "_C" + std::to_string(channels) + "/libswresample").c_str(), [=](benchmark::State &state) {
            AVChannelLayout layout;
            av_channel_layout_default(&layout, channels);
            SwrContext *context = nullptr;
            // Layout and rate are equal on both sides, so neither mixing nor resampling is asked
            // for and the sample format alone changes.
            swr_alloc_set_opts2(&context, &layout, to, 48000, &layout, from, 48000, 0, nullptr);
            swr_init(context);
            Samples s;
            uint8_t *all = s.interleaved;
            // A planar format needs one pointer a channel, an interleaved one a single pointer,
            // for which &all serves as an array of one. Each registered pair has exactly one
            // planar side, so source and destination never overlap.
            uint8_t **src = av_sample_fmt_is_planar(from) ? s.plane : &all;
            uint8_t **dst = av_sample_fmt_is_planar(to) ? s.plane : &all;
            // Both counts are samples a channel: the room in the output, then the length of the
            // input.
            for (auto _ : state) swr_convert(context, dst, kLength, const_cast<const uint8_t **>(src), kLength);
            // Samples of all channels count, so six channels make 6144 items an iteration.
            state.SetItemsProcessed(state.iterations() * kLength * channels);
            swr_free(&context);
        });
}

const auto kBenchmarks = [] {
    // With one channel, planar and interleaved order are the same, so a single channel is timed
    // only where the format changes as well.
    for (int channels : {1, 2, 6}) {
        add("Join16", channels, [](Samples &s, int n) {
            krosJoinScaled_32f16s_D2L(s.channels<const float>(), n, kLength, s.all<int16_t>());
        });
        addPeer("Join16", channels, AV_SAMPLE_FMT_FLTP, AV_SAMPLE_FMT_S16);
    }
    for (int channels : {2, 6}) {
        add("Interleave16", channels,
            [](Samples &s, int n) { krosInterleave_16s(s.channels<const int16_t>(), n, kLength, s.all<int16_t>()); });
        addPeer("Interleave16", channels, AV_SAMPLE_FMT_S16P, AV_SAMPLE_FMT_S16);
        add("InterleaveFloat", channels,
            [](Samples &s, int n) { krosInterleave_32f(s.channels<const float>(), n, kLength, s.all<float>()); });
        addPeer("InterleaveFloat", channels, AV_SAMPLE_FMT_FLTP, AV_SAMPLE_FMT_FLT);
        add("Deinterleave16", channels,
            [](Samples &s, int n) { krosDeinterleave_16s(s.all<int16_t>(), n, kLength, s.channels<int16_t>()); });
        addPeer("Deinterleave16", channels, AV_SAMPLE_FMT_S16, AV_SAMPLE_FMT_S16P);
        add("Split16", channels,
            [](Samples &s, int n) { krosSplitScaled_16s32f_D2L(s.all<int16_t>(), s.channels<float>(), n, kLength); });
        addPeer("Split16", channels, AV_SAMPLE_FMT_S16, AV_SAMPLE_FMT_FLTP);
        // Samples of 24 bits take 32 there.
        add("Split24", channels,
            [](Samples &s, int n) { krosSplitScaled_24s32f_D2L(s.interleaved, s.channels<float>(), n, kLength); });
        addPeer("Split24", channels, AV_SAMPLE_FMT_S32, AV_SAMPLE_FMT_FLTP);
        // C++ has no 24-bit integer type, so the packed samples are passed as plain bytes instead
        // of through all.
        add("Join24", channels,
            [](Samples &s, int n) { krosJoinScaled_32f24s_D2L(s.channels<const float>(), n, kLength, s.interleaved); });
        addPeer("Join24", channels, AV_SAMPLE_FMT_FLTP, AV_SAMPLE_FMT_S32);
    }
    return 0;
}();

}  // namespace

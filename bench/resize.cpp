// Resizing beside OpenCV, libyuv, libswscale and libzimg, on one thread. Names are Method/channels/factor/library, with
// the size after the method where the picture is small.
#include <benchmark/benchmark.h>
#include <kro/kro.h>
#include <libyuv.h>
#include <zimg.h>

#include <array>
#include <opencv2/imgproc.hpp>
#include <string>
#include <vector>

extern "C" {
#include <libswscale/swscale.h>
}

namespace {

// Times one resize after another, each described by a Job. The initialiser of `registered` builds
// the jobs and hands them to add, which binds a job to one library's run function under a name.
// That function makes its noise and most of its buffers ahead of the timed loop and calls the
// library inside it. A negative opencv or zimg number means that there is nothing to set beside
// the method, and the registration tests for it before it picks a runner.
struct Job {
    int channels, method, opencv, swscale, zimg;
    double factor;
    int srcWidth = 1280, srcHeight = 720;

    // Rounds to the nearest pixel, since the cast alone would cut off: 1280 * 0.1234 = 157.952
    // gives 158, and 720 * 0.1234 = 88.848 gives 89.
    int width() const { return static_cast<int>(srcWidth * factor + 0.5); }
    int height() const { return static_cast<int>(srcHeight * factor + 0.5); }
};

// A linear congruential generator that wraps at 32 bits. The top byte is taken because the low
// bits of such a generator repeat after a few steps. The fixed seed gives the libraries the same
// sequence, which starts with 60.
std::vector<uint8_t> noise(size_t size) {
    std::vector<uint8_t> bytes(size);
    uint32_t state = 1;
    for (uint8_t &b : bytes) b = static_cast<uint8_t>((state = state * 1664525 + 1013904223) >> 24);
    return bytes;
}

void runKro(benchmark::State &state, Job job) {
    const auto resize = job.channels == 1   ? kroiResizeSqrPixel_8u_C1R
                        : job.channels == 3 ? kroiResizeSqrPixel_8u_C3R
                                            : kroiResizeSqrPixel_8u_C4R;
    const ImageRect from = {0, 0, job.srcWidth, job.srcHeight}, to = {0, 0, job.width(), job.height()};
    const std::vector<uint8_t> src = noise(job.srcWidth * job.srcHeight * job.channels);
    std::vector<uint8_t> dst(to.width * to.height * job.channels);
    int32_t size;
    kroiResizeGetBufSize(from, to, job.channels, job.method, &size);
    std::vector<uint8_t> buffer(size);
    // The exact factor goes in beside the rounded target: it stays 0.1234 although 158 / 1280 is
    // 0.1234375.
    for (auto _ : state)
        resize(src.data(), {job.srcWidth, job.srcHeight}, job.srcWidth * job.channels, from, dst.data(),
               to.width * job.channels, to, job.factor, job.factor, 0, 0, job.method, buffer.data());
}

void runOpenCv(benchmark::State &state, Job job) {
    cv::setNumThreads(1);
    std::vector<uint8_t> bytes = noise(job.srcWidth * job.srcHeight * job.channels);
    const cv::Mat src(job.srcHeight, job.srcWidth, CV_8UC(job.channels), bytes.data());
    cv::Mat dst(job.height(), job.width(), CV_8UC(job.channels));
    // With both factors 0, OpenCV derives them from the sizes, which differ a little from
    // job.factor where the target was rounded.
    for (auto _ : state) cv::resize(src, dst, dst.size(), 0, 0, job.opencv);
}

void runLibyuv(benchmark::State &state, Job job) {
    const auto mode = job.method == kroInterNearest  ? libyuv::kFilterNone
                      : job.method == kroInterLinear ? libyuv::kFilterBilinear
                                                     : libyuv::kFilterBox;
    const std::vector<uint8_t> src = noise(job.srcWidth * job.srcHeight * job.channels);
    std::vector<uint8_t> dst(job.width() * job.height() * job.channels);
    // Null selects the ARGB call below, which takes four bytes a pixel. Three channels would be
    // misread there, and the registration keeps them away.
    const auto scale = job.channels == 1 ? libyuv::ScalePlane : nullptr;
    for (auto _ : state)
        if (scale)
            scale(src.data(), job.srcWidth, job.srcWidth, job.srcHeight, dst.data(), job.width(), job.width(),
                  job.height(), mode);
        else
            libyuv::ARGBScale(src.data(), 4 * job.srcWidth, job.srcWidth, job.srcHeight, dst.data(), 4 * job.width(),
                              job.width(), job.height(), mode);
}

// Its tables are made beforehand.
void runSwscale(benchmark::State &state, Job job) {
    const int bytes = job.channels;
    // Source and target share the format, so no colour conversion is asked for. The index is the
    // bytes per pixel less one: 2 picks YUYV422, 4 picks RGBA.
    const AVPixelFormat format =
        std::array{AV_PIX_FMT_GRAY8, AV_PIX_FMT_YUYV422, AV_PIX_FMT_RGB24, AV_PIX_FMT_RGBA}[bytes - 1];
    const std::vector<uint8_t> src = noise(job.srcWidth * job.srcHeight * bytes);
    std::vector<uint8_t> dst(job.width() * job.height() * bytes + 64);
    SwsContext *context = sws_getContext(job.srcWidth, job.srcHeight, format, job.width(), job.height(), format,
                                         job.swscale, nullptr, nullptr, nullptr);
    const uint8_t *const planes[] = {src.data(), nullptr, nullptr, nullptr};
    uint8_t *const results[] = {dst.data(), nullptr, nullptr, nullptr};
    const int srcSteps[] = {job.srcWidth * bytes, 0, 0, 0}, dstSteps[] = {job.width() * bytes, 0, 0, 0};
    for (auto _ : state) sws_scale(context, planes, srcSteps, 0, job.srcHeight, results, dstSteps);
    sws_freeContext(context);
}

// A plane for each channel. Its tables are made in every call, as ours are, or kept from the first one.
template <bool keepsTables>
void runZimg(benchmark::State &state, Job job) {
    const auto format = [](int width, int height) {
        zimg_image_format f;
        zimg_image_format_default(&f, ZIMG_API_VERSION);
        f.width = width, f.height = height, f.pixel_type = ZIMG_PIXEL_BYTE, f.color_family = ZIMG_COLOR_GREY;
        return f;
    };
    // Moves up to the next multiple of 64, by 63 bytes at most; hence the 64 spare bytes in all
    // three vectors. The unsigned negation gives the gap: an address 16 past a multiple yields -16
    // % 64 = 48.
    const auto aligned = [](std::vector<uint8_t> &v) { return v.data() + -reinterpret_cast<uintptr_t>(v.data()) % 64; };
    const zimg_image_format from = format(job.srcWidth, job.srcHeight), to = format(job.width(), job.height());
    zimg_graph_builder_params parameters;
    zimg_graph_builder_params_default(&parameters, ZIMG_API_VERSION);
    parameters.resample_filter = static_cast<zimg_resample_filter_e>(job.zimg);
    // Rows are padded to 64 bytes, so that the rows of an aligned plane start aligned too: a width
    // of 8 gets a step of 64, while 1280 stays 1280.
    const int srcStep = (job.srcWidth + 63) / 64 * 64, step = (job.width() + 63) / 64 * 64;
    std::vector<uint8_t> src = noise(srcStep * job.srcHeight * job.channels + 64);
    std::vector<uint8_t> dst(step * job.height() * job.channels + 64), work;
    // Null means that the graph has still to be built. With keepsTables that happens in the first
    // iteration alone, otherwise in each one, where its cost counts as part of the call.
    zimg_filter_graph *graph = nullptr;
    for (auto _ : state) {
        if (!graph) {
            graph = zimg_filter_graph_build(&from, &to, &parameters);
            size_t size;
            if (!graph || zimg_filter_graph_get_tmp_size(graph, &size)) return state.SkipWithError("no graph");
            work.resize(size + 64);
        }
        // The channels have equal sizes, so one graph serves them in turn. Their planes lie one
        // behind the other, channel c starting c * step * height bytes in.
        for (int c = 0; c < job.channels; c++) {
            // ZIMG_BUFFER_MAX says that the buffer holds the whole plane and not a ring of a few
            // rows.
            const zimg_image_buffer_const in = {
                ZIMG_API_VERSION, {{aligned(src) + c * srcStep * job.srcHeight, srcStep, ZIMG_BUFFER_MAX}}};
            const zimg_image_buffer out = {ZIMG_API_VERSION,
                                           {{aligned(dst) + c * step * job.height(), step, ZIMG_BUFFER_MAX}}};
            zimg_filter_graph_process(graph, &in, &out, aligned(work), nullptr, nullptr, nullptr, nullptr);
        }
        if (!keepsTables) {
            zimg_filter_graph_free(graph);
            graph = nullptr;
        }
    }
    // Frees the graph that keepsTables has kept; otherwise the pointer is null by now, which the
    // function accepts.
    zimg_filter_graph_free(graph);
}

void runYuv422(benchmark::State &state, Job job) {
    const std::vector<uint8_t> src = noise(job.srcWidth * job.srcHeight * 2);
    std::vector<uint8_t> dst(job.width() * job.height() * 2);
    for (auto _ : state)
        kroiResizeYUV422_8u_C2R(src.data(), {job.srcWidth, job.srcHeight}, 2 * job.srcWidth,
                                {0, 0, job.srcWidth, job.srcHeight}, dst.data(), 2 * job.width(),
                                {job.width(), job.height()}, job.factor, job.factor, job.method);
}

void add(const std::string &method, Job job, const char *library, void (*run)(benchmark::State &, Job)) {
    const std::string layout = job.channels == 2 ? "Yuv422" : "C" + std::to_string(job.channels);
    // Three decimals of the factor are kept: 1 / 3. becomes 0.333, and 0.1234 becomes 0.123, which
    // still differs from the 0.125 beside it.
    const std::string name = method + "/" + layout + "/" + std::to_string(job.factor).substr(0, 5) + "/" + library;
    benchmark::RegisterBenchmark(name.c_str(), run, job)->MinTime(0.05)->Unit(benchmark::kMicrosecond);
}

// A constant at namespace scope is initialised before main, so the benchmarks are registered in
// time to be run. The value itself means nothing.
const int registered = [] {
    constexpr int cubic = kroInterCubicCatmullRom, antialias = kroInterAntialias;
    const struct {
        const char *name;
        int method, opencv, swscale, zimg;
        std::vector<double> factors;
    } methods[] = {
        {"Nearest", kroInterNearest, cv::INTER_NEAREST, SWS_POINT, -1, {2, 1.5, 0.7, 0.5, 0.25, 0.2}},
        {"Linear", kroInterLinear, cv::INTER_LINEAR, SWS_BILINEAR, -1, {2, 1.5, 0.7, 0.5, 0.25, 0.2, 0.15, 0.1}},
        {"Cubic", cubic, cv::INTER_CUBIC, SWS_BICUBIC, ZIMG_RESIZE_BICUBIC, {2, 0.7, 0.1}},
        {"Lanczos", kroInterLanczos, cv::INTER_LANCZOS4, SWS_LANCZOS, ZIMG_RESIZE_LANCZOS, {2, 0.7, 0.1}},
        {"Super", kroInterSuper, cv::INTER_AREA, SWS_AREA, -1, {0.9, 0.7, 0.5, 1 / 3., 0.25, 0.125, 0.1234}},
        {"AntialiasedLinear", kroInterLinear | antialias, -1, SWS_BILINEAR, ZIMG_RESIZE_BILINEAR, {2, 0.7, 0.5, 0.1}},
        {"AntialiasedCubic", cubic | antialias, -1, SWS_BICUBIC, ZIMG_RESIZE_BICUBIC, {2, 0.7, 0.5, 0.1}},
        {"AntialiasedLanczos", kroInterLanczos | antialias, -1, SWS_LANCZOS, ZIMG_RESIZE_LANCZOS, {2, 0.7, 0.5, 0.1}},
    };
    for (const auto &m : methods)
        for (int channels : {1, 3, 4})
            for (double factor : m.factors) {
                const Job job{channels, m.method, m.opencv, m.swscale, m.zimg, factor};
                add(m.name, job, "kro", runKro);
                if (m.opencv >= 0) add(m.name, job, "OpenCV", runOpenCv);
                // libyuv has no three channels, and takes true means of gray halves and quarters only.
                const bool boxes = m.method == kroInterSuper && channels == 1 && (factor == 0.5 || factor == 0.25);
                // The methods are compared as a whole, so linear with the antialias bit set
                // doesn't count as linear here.
                if (boxes || (channels != 3 && (m.method == kroInterNearest || m.method == kroInterLinear)))
                    add(m.name, job, "libyuv", runLibyuv);
                // These two antialias every reduction.
                if (m.zimg >= 0 && (factor > 1 || m.method & antialias)) {
                    add(m.name, job, "libswscale", runSwscale);
                    add(m.name, job, "libzimg", runZimg<false>);
                }
            }
    // Positions in methods: Nearest, Linear, Cubic and Super. Reordering that table changes what
    // is picked here.
    for (int i : {0, 1, 2, 4})
        for (double factor : {1.5, 0.7, 0.5}) {
            const auto &m = methods[i];
            if (m.method == kroInterSuper && factor > 1) continue;
            // The Catmull-Rom cubic is swapped for kroInterCubic in this layout, while libswscale
            // still gets SWS_BICUBIC.
            const Job job{2, m.method == cubic ? kroInterCubic : m.method, -1, m.swscale, -1, factor};
            add(m.name, job, "kro", runYuv422);
            add(m.name, job, "libswscale", runSwscale);
        }

    const struct {
        const char *name;
        Job job;
    } small[] = {
        {"Nearest16x16", {3, kroInterNearest, cv::INTER_NEAREST, -1, -1, 0.5, 16, 16}},
        {"Nearest16x16", {4, kroInterNearest, cv::INTER_NEAREST, -1, -1, 0.625, 16, 16}},
        {"Linear32x32", {1, kroInterLinear, cv::INTER_LINEAR, -1, -1, 0.5, 32, 32}},
        {"Super32x32", {1, kroInterSuper, cv::INTER_AREA, -1, -1, 0.5, 32, 32}},
        {"AntialiasedCubic16x16", {1, cubic | antialias, -1, -1, ZIMG_RESIZE_BICUBIC, 0.5, 16, 16}},
        {"AntialiasedLanczos16x16", {1, kroInterLanczos | antialias, -1, -1, ZIMG_RESIZE_LANCZOS, 0.5, 16, 16}},
    };
    for (const auto &[name, job] : small) {
        add(name, job, "kro", runKro);
        if (job.opencv >= 0) add(name, job, "OpenCV", runOpenCv);
        if (job.zimg >= 0) add(name, job, "libzimg", runZimg<false>);
        // Set beside the line above, this shows how much of a small resize goes into building the
        // graph.
        if (job.zimg >= 0) add(name, job, "libzimg-kept", runZimg<true>);
    }
    return 0;
}();

}  // namespace

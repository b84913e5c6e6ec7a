// Resizing beside OpenCV, libyuv and libswscale, on one thread. Names are Method/channels/factor/library.
#include <benchmark/benchmark.h>
#include <kro/kro.h>
#include <libyuv.h>

#include <functional>
#include <opencv2/imgproc.hpp>
#include <string>
#include <vector>

extern "C" {
#include <libswscale/swscale.h>
}

namespace {

constexpr int kWidth = 1280, kHeight = 720;

struct Job {
    int channels, method, opencv, swscale;
    double factor;

    int width() const { return static_cast<int>(kWidth * factor + 0.5); }
    int height() const { return static_cast<int>(kHeight * factor + 0.5); }
};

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
    const ImageRect from = {0, 0, kWidth, kHeight}, to = {0, 0, job.width(), job.height()};
    const std::vector<uint8_t> src = noise(kWidth * kHeight * job.channels);
    std::vector<uint8_t> dst(to.width * to.height * job.channels);
    int32_t size;
    kroiResizeGetBufSize(from, to, job.channels, job.method, &size);
    std::vector<uint8_t> buffer(size);
    for (auto _ : state)
        resize(src.data(), {kWidth, kHeight}, kWidth * job.channels, from, dst.data(), to.width * job.channels, to,
               job.factor, job.factor, 0, 0, job.method, buffer.data());
}

void runOpenCv(benchmark::State &state, Job job) {
    cv::setNumThreads(1);
    std::vector<uint8_t> bytes = noise(kWidth * kHeight * job.channels);
    const cv::Mat src(kHeight, kWidth, CV_8UC(job.channels), bytes.data());
    cv::Mat dst(job.height(), job.width(), CV_8UC(job.channels));
    for (auto _ : state) cv::resize(src, dst, dst.size(), 0, 0, job.opencv);
}

void runLibyuv(benchmark::State &state, Job job) {
    const auto mode = job.method == kroInterNearest  ? libyuv::kFilterNone
                      : job.method == kroInterLinear ? libyuv::kFilterBilinear
                                                     : libyuv::kFilterBox;
    const std::vector<uint8_t> src = noise(kWidth * kHeight * job.channels);
    std::vector<uint8_t> dst(job.width() * job.height() * job.channels);
    const auto scale = job.channels == 1 ? libyuv::ScalePlane : nullptr;
    for (auto _ : state)
        if (scale)
            scale(src.data(), kWidth, kWidth, kHeight, dst.data(), job.width(), job.width(), job.height(), mode);
        else
            libyuv::ARGBScale(src.data(), 4 * kWidth, kWidth, kHeight, dst.data(), 4 * job.width(), job.width(),
                              job.height(), mode);
}

void runSwscale(benchmark::State &state, Job job, AVPixelFormat format) {
    const int bytes = format == AV_PIX_FMT_YUYV422 ? 2 : job.channels;
    const std::vector<uint8_t> src = noise(kWidth * kHeight * bytes);
    std::vector<uint8_t> dst(job.width() * job.height() * bytes + 64);
    SwsContext *context = sws_getContext(kWidth, kHeight, format, job.width(), job.height(), format, job.swscale,
                                         nullptr, nullptr, nullptr);
    const uint8_t *const planes[] = {src.data(), nullptr, nullptr, nullptr};
    uint8_t *const results[] = {dst.data(), nullptr, nullptr, nullptr};
    const int srcSteps[] = {kWidth * bytes, 0, 0, 0}, dstSteps[] = {job.width() * bytes, 0, 0, 0};
    for (auto _ : state) sws_scale(context, planes, srcSteps, 0, kHeight, results, dstSteps);
    sws_freeContext(context);
}

void runYuv422(benchmark::State &state, Job job) {
    const std::vector<uint8_t> src = noise(kWidth * kHeight * 2);
    std::vector<uint8_t> dst(job.width() * job.height() * 2);
    for (auto _ : state)
        kroiResizeYUV422_8u_C2R(src.data(), {kWidth, kHeight}, 2 * kWidth, {0, 0, kWidth, kHeight}, dst.data(),
                                2 * job.width(), {job.width(), job.height()}, job.factor, job.factor, job.method);
}

int add(const std::string &name, std::function<void(benchmark::State &)> run) {
    benchmark::RegisterBenchmark(name.c_str(), run)->MinTime(0.05)->Unit(benchmark::kMicrosecond);
    return 0;
}

const int registered = [] {
    const struct {
        const char *name;
        int method, opencv, swscale;
        std::vector<double> factors;
    } methods[] = {
        {"Nearest", kroInterNearest, cv::INTER_NEAREST, SWS_POINT, {2, 1.5, 0.7, 0.5, 0.2}},
        {"Linear", kroInterLinear, cv::INTER_LINEAR, SWS_FAST_BILINEAR, {2, 1.5, 0.7, 0.5, 0.2, 0.1}},
        {"Cubic", kroInterCubicCatmullRom, cv::INTER_CUBIC, SWS_BICUBIC, {2, 0.7, 0.1}},
        {"Lanczos", kroInterLanczos, cv::INTER_LANCZOS4, SWS_LANCZOS, {2, 0.7, 0.1}},
        {"Super", kroInterSuper, cv::INTER_AREA, SWS_AREA, {0.9, 0.7, 0.5, 1 / 3., 0.25, 0.125, 0.1234}},
        {"AntialiasedLinear", kroInterLinear | kroInterAntialias, -1, SWS_BILINEAR, {2, 0.7, 0.5, 0.1}},
        {"AntialiasedCubic", kroInterCubicCatmullRom | kroInterAntialias, -1, SWS_BICUBIC, {2, 0.7, 0.5, 0.1}},
        {"AntialiasedLanczos", kroInterLanczos | kroInterAntialias, -1, SWS_LANCZOS, {2, 0.7, 0.5, 0.1}},
    };
    for (const auto &m : methods)
        for (int channels : {1, 3, 4})
            for (double factor : m.factors) {
                const Job job{channels, m.method, m.opencv, m.swscale, factor};
                const std::string name = std::string(m.name) + "/C" + std::to_string(channels) + "/" +
                                         std::to_string(factor).substr(0, 5) + "/";
                add(name + "kro", [=](benchmark::State &state) { runKro(state, job); });
                if (m.opencv >= 0) {
                    add(name + "OpenCV", [=](benchmark::State &state) { runOpenCv(state, job); });
                    if (channels != 3 && (m.method == kroInterNearest || m.method == kroInterLinear))
                        add(name + "libyuv", [=](benchmark::State &state) { runLibyuv(state, job); });
                } else {
                    const AVPixelFormat format = channels == 1   ? AV_PIX_FMT_GRAY8
                                                 : channels == 3 ? AV_PIX_FMT_RGB24
                                                                 : AV_PIX_FMT_RGBA;
                    add(name + "libswscale", [=](benchmark::State &state) { runSwscale(state, job, format); });
                }
            }
    for (int i : {0, 1, 2, 4})
        for (double factor : {1.5, 0.7, 0.5}) {
            if (methods[i].method == kroInterSuper && factor > 1) continue;
            const int method = i == 2 ? int{kroInterCubic} : methods[i].method;
            const Job job{2, method, -1, i == 1 ? SWS_BILINEAR : methods[i].swscale, factor};
            const std::string name =
                std::string("Yuv422") + methods[i].name + "/" + std::to_string(factor).substr(0, 3) + "/";
            add(name + "kro", [=](benchmark::State &state) { runYuv422(state, job); });
            add(name + "libswscale", [=](benchmark::State &state) { runSwscale(state, job, AV_PIX_FMT_YUYV422); });
        }
    return 0;
}();

}  // namespace

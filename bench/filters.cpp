// Filters of a full HD image beside OpenCV's, on one thread.
#include <benchmark/benchmark.h>
#include <kro/kro.h>

#include <opencv2/imgproc.hpp>

namespace {

// Times filters and a dilation over 1920 x 1080 pixels of random bytes, in kro and in OpenCV. add
// makes the images and runs the loop; ours and masked build callables for it, from a kro function
// with a mask size or from cv::filter2D. The source has kBorder extra pixels on each side, as far
// as a 5x5 mask reaches.
constexpr int kWidth = 1920, kHeight = 1080, kBorder = 2;

template <class F>
void add(const std::string &name, int channels, F f) {
    benchmark::RegisterBenchmark(name.c_str(), [=](benchmark::State &state) {
        cv::setNumThreads(1);
        const int type = CV_MAKETYPE(CV_8U, channels);
        cv::Mat src(kHeight + 2 * kBorder, kWidth + 2 * kBorder, type), dst(kHeight, kWidth, type);
        cv::randu(src, 0, 256);
        // Shares the memory of src, so its step remains that of 1924 pixels and the neighbours
        // beyond its edges are real pixels.
        cv::Mat region = src(cv::Rect(kBorder, kBorder, kWidth, kHeight));
        f(region, dst);  // touches the memory
        for (auto _ : state) f(region, dst);
        state.SetItemsProcessed(state.iterations() * kWidth * kHeight);
    });
}

const auto kBenchmarks = [] {
    const auto ours = [](auto filter, int mask) {
        return [=](cv::Mat &src, cv::Mat &dst) {
            filter(src.data, src.step, dst.data, dst.step, {kWidth, kHeight}, mask);
        };
    };
    const auto masked = [](int size) {
        return [=](cv::Mat &src, cv::Mat &dst) {
            // All weights are -1 except the centre, so they add up to zero and a flat area gives
            // 0: for 5x5, 24 - 24. The mask is built within the timed call.
            cv::Mat mask(size, size, CV_32F, cv::Scalar(-1));
            mask.at<float>(size / 2, size / 2) = size * size - 1;
            cv::filter2D(src, dst, -1, mask);
        };
    };
    add("Gauss3x3_C1/kro", 1, ours(kroiFilterGauss_8u_C1R, kroMask3x3));
    add("Gauss3x3_C1/OpenCV", 1, [](cv::Mat &s, cv::Mat &d) { cv::GaussianBlur(s, d, {3, 3}, 0); });
    add("Gauss3x3_C3/kro", 3, ours(kroiFilterGauss_8u_C3R, kroMask3x3));
    add("Gauss3x3_C3/OpenCV", 3, [](cv::Mat &s, cv::Mat &d) { cv::GaussianBlur(s, d, {3, 3}, 0); });
    add("Gauss5x5_C4/kro", 4, ours(kroiFilterGauss_8u_C4R, kroMask5x5));
    add("Gauss5x5_C4/OpenCV", 4, masked(5));  // its own 5x5 Gauss is another mask
    add("Lowpass5x5_C3/kro", 3, ours(kroiFilterLowpass_8u_C3R, kroMask5x5));
    add("Lowpass5x5_C3/OpenCV", 3, [](cv::Mat &s, cv::Mat &d) { cv::blur(s, d, {5, 5}); });
    add("Laplace3x3_C1/kro", 1, ours(kroiFilterLaplace_8u_C1R, kroMask3x3));
    add("Laplace3x3_C1/OpenCV", 1, masked(3));
    add("Hipass5x5_C4/kro", 4, ours(kroiFilterHipass_8u_C4R, kroMask5x5));
    add("Hipass5x5_C4/OpenCV", 4, masked(5));
    // Both dilations work in place and leave dst alone, so later passes see an already dilated
    // image. An empty cv::Mat means a 3x3 rectangle.
    add("Dilate/kro", 1, [](cv::Mat &s, cv::Mat &) { kroiDilate3x3_8u_C1IR(s.data, s.step, {kWidth, kHeight}); });
    add("Dilate/OpenCV", 1, [](cv::Mat &s, cv::Mat &) { cv::dilate(s, s, cv::Mat()); });
    return 0;
}();

}  // namespace

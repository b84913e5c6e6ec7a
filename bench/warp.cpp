// Rotation and perspective of a full HD image beside OpenCV's and libyuv's, on one thread.
#include <benchmark/benchmark.h>
#include <kro/kro.h>
#include <libyuv/rotate.h>
#include <libyuv/rotate_argb.h>

#include <cmath>
#include <opencv2/imgproc.hpp>

namespace {

// Times rotations and perspective warps of one full HD picture of random bytes. The initialiser of
// kBenchmarks goes through channels, methods and angles and gives add a closure for each library.
// The closure runs later, on a source and a result made outside the timed loop. The libraries get
// the same transform in their own terms, so a change to one call must be matched in its
// neighbours.
constexpr int kWidth = 1920, kHeight = 1080;
constexpr ImageSize kSize = {kWidth, kHeight};
constexpr ImageRect kAll = {0, 0, kWidth, kHeight}, kUpright = {0, 0, kHeight, kWidth};

template <class F>
void add(const std::string &name, int channels, cv::Size result, F f) {
    // Captures by value, since the closure runs after the loops that called add have ended.
    benchmark::RegisterBenchmark(name.c_str(), [=](benchmark::State &state) {
        cv::setNumThreads(1);
        cv::Mat src(kHeight, kWidth, CV_8UC(channels)), dst(result, CV_8UC(channels), cv::Scalar());
        cv::randu(src, 0, 256);
        for (auto _ : state) f(src, dst);
        state.SetItemsProcessed(state.iterations() * kWidth * kHeight);
    });
}

const auto kBenchmarks = [] {
    const struct {
        const char *name;
        int kro, opencv;
    } methods[] = {{"Nearest", kroInterNearest, cv::INTER_NEAREST},
                   {"Linear", kroInterLinear, cv::INTER_LINEAR},
                   {"Lagrange", kroInterCubic, cv::INTER_CUBIC},
                   {"CatmullRom", kroInterCubicCatmullRom, cv::INTER_CUBIC}};
    for (int channels : {1, 3, 4}) {
        const auto rotate = channels == 1 ? kroiRotate_8u_C1R : channels == 3 ? kroiRotate_8u_C3R : kroiRotate_8u_C4R;
        const auto warp = channels == 1   ? kroiWarpPerspective_8u_C1R
                          : channels == 3 ? kroiWarpPerspective_8u_C3R
                                          : kroiWarpPerspective_8u_C4R;
        const std::string layout = "_C" + std::to_string(channels) + "/";
        const cv::Size size(kWidth, kHeight), upright(kHeight, kWidth);
        for (const auto &method : methods) {
            for (int angle : {1, 30}) {
                const std::string name = "Rotate" + std::to_string(angle) + method.name + layout;
                const double c = std::cos(angle * CV_PI / 180), s = std::sin(angle * CV_PI / 180);
                // The shifts bring the turned picture back over the frame. At 30 degrees its
                // middle (960, 540) goes to x = 831.4 + 270 - 300 = 801.4 and y = -480 + 467.7 +
                // 500 = 487.7.
                const double x = angle == 1 ? 0 : -300, y = angle == 1 ? 20 : 500;
                add(name + "kro", channels, size, [=](cv::Mat &src, cv::Mat &dst) {
                    rotate(src.data, kSize, src.step, kAll, dst.data, dst.step, kAll, angle, x, y, method.kro);
                });
                add(name + "OpenCV", channels, size, [=](cv::Mat &src, cv::Mat &dst) {
                    // Without WARP_INVERSE_MAP the matrix leads from source to result: c * x + s *
                    // y and -s * x + c * y, plus the shifts. BORDER_TRANSPARENT leaves those
                    // result pixels alone whose source lies outside.
                    cv::warpAffine(src, dst, cv::Matx23d(c, s, x, -s, c, y), size, method.opencv,
                                   cv::BORDER_TRANSPARENT);
                });
            }
            const cv::Matx33d tilt(1, .2, -50, .1, 1.1, -60, 1e-4, 2e-4, 1);
            add(std::string("Perspective") + method.name + layout + "kro", channels, size,
                [=](cv::Mat &src, cv::Mat &dst) {
                    warp(src.data, kSize, src.step, kAll, dst.data, dst.step, kAll, tilt.val, method.kro);
                });
            add(std::string("Perspective") + method.name + layout + "OpenCV", channels, size,
                [=](cv::Mat &src, cv::Mat &dst) {
                    cv::warpPerspective(src, dst, tilt, size, method.opencv, cv::BORDER_TRANSPARENT);
                });
        }
        for (int angle : {90, 180}) {
            const std::string name = "Turn" + std::to_string(angle) + layout;
            const cv::Size turned = angle == 90 ? upright : size;
            add(name + "kro", channels, turned, [=](cv::Mat &src, cv::Mat &dst) {
                // A turn by 90 degrees takes (x, y) to (y, -x), so a shift of kWidth - 1 brings
                // the second back into 0 to 1919: the top right corner (1919, 0) lands on (0, 0).
                // A half turn negates both and needs two shifts.
                rotate(src.data, kSize, src.step, kAll, dst.data, dst.step, angle == 90 ? kUpright : kAll, angle,
                       angle == 90 ? 0 : kWidth - 1, angle == 90 ? kWidth - 1 : kHeight - 1, kroInterNearest);
            });
            add(name + "OpenCV", channels, turned, [=](cv::Mat &src, cv::Mat &dst) {
                cv::rotate(src, dst, angle == 90 ? cv::ROTATE_90_COUNTERCLOCKWISE : cv::ROTATE_180);
            });
            // The libyuv functions used below take one plane or four-byte pixels, which leaves out
            // three channels.
            if (channels == 3) continue;
            // libyuv counts its angles clockwise, so its 270 is the 90 counterclockwise of the
            // others.
            add(name + "libyuv", channels, turned, [=](cv::Mat &src, cv::Mat &dst) {
                (channels == 1 ? libyuv::RotatePlane : libyuv::ARGBRotate)(
                    src.data, src.step, dst.data, dst.step, kWidth, kHeight,
                    angle == 90 ? libyuv::kRotate270 : libyuv::kRotate180);
            });
        }
    }
    return 0;
}();

}  // namespace

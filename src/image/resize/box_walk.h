// Super-sampling gives a destination pixel the mean of the source area that it covers, its box. This walks along the
// boxes of one axis, which lie side by side.
#pragma once

#include "core/arithmetic.h"
#include "image/resize/frame.h"

namespace kro::KRO_VARIANT::resize {

// A box that covers less than this of an element leaves it out.
constexpr double kLeastPart = 1e-7;

// Positions that are whole numbers may come out as much beside them.
constexpr double kRoundingError = 1e-10;

struct BoxAxis {
    double origin, length;  // where the first box begins, and how long each is, in source elements
    int size, count;        // source elements, boxes

    // The element in which the first box begins, and the part of it that the box covers: 0 where it begins at the edge
    // or a rounding error before it.
    double firstElement() const { return std::floor(origin + kRoundingError); }
    double firstPart() const {
        const double part = (1 - origin) + firstElement();
        return part < 1 ? part : 0;
    }

    // Whether boxes consist of whole elements, and such boxes.
    bool isWhole() const { return length - std::trunc(length) <= kLeastPart && firstPart() <= kLeastPart; }
    BoxAxis rounded() const { return {std::floor(origin + 0.5), std::trunc(length), size, count}; }
};

inline BoxAxis boxesOf(const Axis &axis) {
    return {multiplyAdd<double>(axis.begin, axis.scale, axis.shift), axis.scale, axis.size, axis.count};
}

// What a box covers. Elements before and after the image repeat its edge.
struct Cover {
    double first;        // this element counts with the weight `lead`
    double whole;        // so many after it count fully
    double lead, trail;  // the one after those counts with `trail`; 0: not at all
};

class BoxWalk {
  public:
    explicit BoxWalk(const BoxAxis &axis) : length(axis.length), next(axis.firstElement()), part(axis.firstPart()) {
        if (part > kRoundingError) return;
        // The box begins with whole elements: the one before them takes the first place, without weight.
        next--;
        part = 0;
    }

    Cover step() {
        const double rest = length - part, whole = std::floor(part > 0 ? rest + kLeastPart : rest),
                     trail = rest - whole;
        const Cover cover{next, whole, part > kLeastPart ? part : 0, trail > kLeastPart ? trail : 0};
        next += whole + 1;
        part = 1 - trail;
        return cover;
    }

  private:
    const double length;
    double next, part;  // the element in which the next box begins, and what the boxes before left of it
};

}  // namespace kro::KRO_VARIANT::resize

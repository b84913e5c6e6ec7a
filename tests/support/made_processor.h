// A processor made of its CPUID leaves, which takes the place of the real one as long as it lives.
#pragma once

#include <vector>

#include "core/cpu.h"

struct CpuidLeaf {
    uint32_t number;
    kro::CpuidResult result;
    uint32_t subleaf = 0;
};

class MadeProcessor {
  public:
    // itsStates: what the system saves, the low half of XCR0.
    MadeProcessor(uint32_t itsStates, std::vector<CpuidLeaf> itsLeaves) : real(kro::processor()) {
        states = itsStates;
        leaves = std::move(itsLeaves);
        kro::replaceProcessor({[] { return true; }, query, [] { return states; }});
    }
    ~MadeProcessor() { kro::replaceProcessor(real); }
    MadeProcessor(const MadeProcessor &) = delete;
    MadeProcessor &operator=(const MadeProcessor &) = delete;

  private:
    static kro::CpuidResult query(uint32_t number, uint32_t subleaf) {
        for (const CpuidLeaf &leaf : leaves)
            if (leaf.number == number && leaf.subleaf == subleaf) return leaf.result;
        return {};
    }

    static inline uint32_t states;
    static inline std::vector<CpuidLeaf> leaves;
    const kro::CpuidSource real;
};

// Leaf 0 of the expected vendor.
constexpr CpuidLeaf identified(uint32_t maxLeaf) {
    return {0, {maxLeaf, 0x566F724B, 0x72745372, 0x6F646E65}};  // "KroV", "rStr", "endo"
}

constexpr uint32_t bits(std::initializer_list<int> list) {
    uint32_t word = 0;
    for (const int n : list) word |= 1u << n;
    return word;
}

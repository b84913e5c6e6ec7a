/*
 * Tests a DEFLATE coder from both ends: the search that turns bytes into literals and matches, the
 * coders that turn these pairs into blocks, the decoders that go back to bytes directly or through
 * pairs, and the checksums. Expected results come from fixed streams, from ReferenceSearch, from
 * simple loops and from round trips. The status of an encoder's state leads it from searching to
 * coding to closing, and block coders and trailer are refused in the wrong phase. Source and Room
 * hand over the data in pieces, so that what a state has to keep between calls is tested as well.
 */
#include "compression/deflate/checksums.h"
#include "compression/deflate/decoder.h"
#include "compression/deflate/encoder.h"
#include "streams.h"

// Declares both checksum functions in the namespaces of the variants, with the types of the common
// ones, so that the test Checksums can take their addresses and pick one by variant number.
#define DECLARE_CHECKSUMS(variant, ...)                     \
    namespace kro::variant::deflate {                       \
    decltype(common::deflate::Adler32Update) Adler32Update; \
    decltype(common::deflate::Crc32Update) Crc32Update;     \
    }
KRO_VARIANTS(DECLARE_CHECKSUMS, )

namespace {

// %n stores how many characters were read, the blank before a byte included: 2 for the first byte
// of "4b 1c" and 3 for the second. It doesn't count in the result of sscanf, so 1 means that a
// byte was found, and the loop ends with the text or at anything that isn't hexadecimal.
Bytes fromHex(const char *text) {
    Bytes bytes;
    for (unsigned v, n; std::sscanf(text, "%2x%n", &v, &n) == 1; text += n) bytes.push_back(v);
    return bytes;
}

Bytes fromText(const char *text) { return Bytes(text, text + std::strlen(text)); }

// 10000 is more than any output decoded with these has; the longest is that of LongDistanceCodes
// with 129 + 3 * 1596 = 4917 bytes.
constexpr Sizes kWhole = {10000, 10000, 0}, kWholeAsPairs = {10000, 10000, 10000};

// Makes a single call and returns its pairs in a form that can be compared and printed; a literal
// is its byte with distance 0. A pair covers at least one byte and the default room exceeds every
// source here, so the destination can only be full when a smaller room is asked for.
std::vector<std::pair<int, int>> search(const Bytes &data, int flush, LZ77State *s, int32_t slots = 100000) {
    Source<uint8_t> src(data, 0, data.size());
    Room<LZ77Pair> dst(slots);
    const KroStatus status = krosEncodeLZ77_8u(&src.p, &src.left, &dst.p, &dst.left, flush, s);
    EXPECT_EQ(status, src.left ? kroStatusDestinationFull : kroStatusOk);
    std::vector<std::pair<int, int>> pairs;
    for (int i = 0; i < dst.used(); i++) pairs.emplace_back(dst.memory[i].lengthOrLiteral, dst.memory[i].distance);
    return pairs;
}

// What the search is meant to find, from its description: every earlier place with the same three bytes is a candidate,
// as long as distance and number allow.
class ReferenceSearch {
  public:
    explicit ReferenceSearch(int level) : level(level) {}

    // Has to come before the first search, since it replaces the history and counts positions from
    // 0. The last two bytes have no third one behind them and never become places.
    void remember(const Bytes &dictionary) {
        all = dictionary;
        for (size_t i = 0; i + 2 < all.size(); i++) places.push_back(i);
    }

    std::vector<std::pair<int, int>> search(const Bytes &data, bool fullFlush) {
        std::vector<std::pair<int, int>> pairs;
        // The history grows over the calls, so i starts where the last one ended, and matches may
        // reach back into earlier sources.
        size_t i = all.size();
        all.insert(all.end(), data.begin(), data.end());
        std::pair<int, int> match, next;  // at i and behind it: level 2 prefers the longer one
        // known says that match was already computed as next in the round before.
        for (bool known = false; i + tail() < all.size();) {
            if (!known) match = longest(i, fullFlush);
            // i becomes a place after its own search, or it would match itself, and before the
            // search for i + 1, which may match it at distance 1.
            places.push_back(i);
            if (level == 2) next = longest(i + 1, fullFlush);
            // Level 2 gives up a match of three bytes beyond distance 4096 and writes a literal
            // instead.
            const bool isFar = level == 2 && match.first == 3 && match.second > 4096;
            // If the match one byte on is longer, the byte here becomes a literal and next takes
            // over. At equal length the earlier match stays.
            known = level == 2 && (match.first < 3 || isFar || next.first > match.first);
            if (known || match.first < 3) {
                pairs.emplace_back(all[i++], 0);
                match = next;
            } else {
                pairs.push_back(match);
                // Positions inside a match count as places too. The match can't reach into the
                // tail, so each of them still has three bytes.
                for (int k = 1; k < match.first; k++) places.push_back(i + k);
                i += match.first;
            }
        }
        // These last bytes are literals and never become places. After a call with equal letters
        // at level 0 or 1, the nearest place for the next call is therefore 3 back, which is where
        // the pair {258, 3} in the test Pairs comes from.
        for (; i < all.size(); i++) pairs.emplace_back(all[i], 0);
        // Ends the history for later calls. Within this call, longest leaves out place 0.
        if (fullFlush) {
            all.clear();
            places.clear();
        }
        return pairs;
    }

  private:
    // The number of bytes at the end that no match may cover. Ten equal letters give a literal, a
    // match of 10 - 1 - 2 = 7 and two literals at levels 0 and 1, but a match of 10 - 1 - 3 = 6
    // and three literals at level 2, which needs one byte more for its look at i + 1.
    size_t tail() const { return level == 2 ? 3 : 2; }

    // The nearest of the longest matches.
    std::pair<int, int> longest(size_t i, bool fullFlush) const {
        // Length 2 stands for no match: a candidate has to be longer than the best so far, and
        // search takes nothing below 3.
        std::pair<int, int> best(2, 0);
        const int most = std::min<int>(all.size() - i - tail(), 258);
        int candidates = level == 0 ? 1 : level == 1 ? 16 : 512;
        // Runs from the newest place to the oldest, so the nearest of equally long matches stays.
        // places ascends, so the first distance of 32768 ends the loop for good, and so does a
        // match that can't get any longer.
        for (size_t k = places.size(); k-- && i - places[k] < 32768 && best.first < most;) {
            const size_t place = places[k];
            // Places with other letters are passed over before the count goes down, so just those
            // that share three bytes use up the 1, 16 or 512 candidates of the level.
            if (!std::equal(&all[i], &all[i] + 3, &all[place]) || (fullFlush && place == 0)) continue;
            int length = 3;
            while (length < most && all[i + length] == all[place + length]) length++;
            if (length > best.first) best = {length, i - place};
            if (--candidates == 0) break;
        }
        return best;
    }

    const int level;
    Bytes all;
    std::vector<size_t> places;  // that matches may begin at
};

}  // namespace

// Each stream is decoded whole and in pieces of one byte, directly and through pairs. As an
// example, 4b 04 holds 3 bits of header, 8 for the letter a and 5 of the 7 zeros that end the
// block, so the letter comes out and more input is asked for.
TEST(LZ77Decoder, Streams) {
    const struct {
        const char *stream;
        KroStatus status;
        // What has to come out even if the stream fails: the bytes before the fault.
        Bytes bytes;
        // Bytes behind the end that must not count as used, even if the decoder has read ahead. It
        // is compared only when the stream ends.
        int unused;
    } cases[] = {
        {"4b 1c 05 00", kroStatusStreamEnd, Bytes(259, 'a'), 0},
        {"4b 4c 02 41 00", kroStatusStreamEnd, fromText("ababab"), 0},
        // A distance code with a single symbol, and one without any
        {"0d c0 01 01 00 00 00 80 90 ad fe 9f 28 16", kroStatusStreamEnd, fromText("aaaa"), 0},
        {"05 c0 01 05 00 00 00 00 a0 ad fd 3f 11 02", kroStatusStreamEnd, fromText("aa"), 0},
        // An empty dynamic block, and an empty stored one behind a fixed one, both before other data
        {"05 c1 01 09 00 00 00 00 90 fc 3f 8d 12 34", kroStatusStreamEnd, {}, 2},
        {"4a 04 04 00 00 ff ff 12 34 56 78 9a bc de f0 12", kroStatusStreamEnd, fromText("a"), 9},
        {"4b 04", kroStatusNeedMoreInput, fromText("a"), 0},
        {"9b 00 04", kroStatusNeedMoreInput, Bytes(4, 0x90), 0},  // the last bit completes a match
        // Distance 2 after a single byte
        {"4b 04 42 00", kroStatusError, fromText("a"), 0},
        // The reserved block type
        {"07", kroStatusError, {}, 0},
        {"01 05 00 fb ff", kroStatusBadSize, {}, 4},
        // A code-length code with a single symbol
        {"05 c0 01 00 00 00 00 00 10 fe ff ff", kroStatusBadSize, {}, 0},
        // Length symbol 286, distance symbol 30, and the code that a single distance leaves unused
        {"f5 c1 01 01 00 00 00 80 90 ad fe 9f 68 49 38", kroStatusBadSize, fromText("a"), -1},
        {"0d de 01 01 00 00 00 80 90 ad fe 9f 28 4b 78", kroStatusBadSize, fromText("a"), -1},
        {"0d c0 01 01 00 00 00 80 90 ad fe 9f 28 1e", kroStatusBadSize, fromText("a"), -1},
    };
    forEachVariant([&](int) {
        for (const auto &c : cases)
            for (const Sizes sizes : {kWhole, kWholeAsPairs, Sizes{1, 1, 0}, Sizes{1, 1, 1}}) {
                const State s = newDecoder();
                const Bytes stream = fromHex(c.stream);
                const Decoded d = decode(stream, sizes, s.get());
                EXPECT_EQ(d.status, c.status) << c.stream;
                EXPECT_TRUE(d.bytes == c.bytes) << c.stream;
                if (d.status == kroStatusStreamEnd) EXPECT_EQ(stream.size() - d.used, c.unused) << c.stream;
            }
    });
}

// Every distance occurs as often as the two before it together, which makes codes of up to 14 bits.
TEST(LZ77Decoder, LongDistanceCodes) {
    Pairs pairs;
    Bytes data;
    // The 129 literals come first, so that even the farthest distance has something to copy.
    for (int i = 0; i < 129; i++) {
        pairs.push_back({static_cast<uint16_t>(i), 0});
        data.push_back(i);
    }
    int times = 1, nextTimes = 1;
    // Each distance is the smallest of its own distance code, which makes 15 symbols that are used
    // 1, 1, 2, 3, 5 and so on up to 610 times.
    for (const uint16_t distance : {129, 97, 65, 49, 33, 25, 17, 13, 9, 7, 5, 4, 3, 2, 1}) {
        pairs.insert(pairs.end(), times, {3, distance});
        // Copies byte by byte, because a distance below 3 reads bytes that this very match has
        // just made.
        for (int i = 0; i < 3 * times; i++) data.push_back(data[data.size() - distance]);
        // exchange stores the new sum in nextTimes and returns its old value, which is one step in
        // the row.
        times = std::exchange(nextTimes, times + nextTimes);
    }
    forEachVariant([&](int) {
        const State s = newEncoder(1);
        // No search has run on this state, so it has to be switched to coding by hand; while it is
        // searching, block coders return an error.
        krosEncodeLZ77SetStatus_8u(kroLZ77Coding, s.get());
        Source<LZ77Pair> src(pairs, 0, pairs.size());
        Room<uint8_t> dst(5000);
        EXPECT_EQ(krosEncodeLZ77DynamicHuff_8u(&src.p, &src.left, &dst.p, &dst.left, kroFlushFinish, s.get()),
                  kroStatusStreamEnd);
        Bytes stream;
        dst.appendTo(stream);
        EXPECT_TRUE(decode(stream, kWhole, newDecoder().get()).bytes == data);
    });
}

TEST(LZ77Decoder, PairsExpandInAnyPieces) {
    forEachVariant([](int) {
        const State s = newDecoder();
        // Leaves the state at the end of the decoded stream, which is where the following calls of
        // expand go on from. That is why they can report the end of the stream although they see
        // nothing but pairs.
        const auto pairsOf = [&](const char *text, KroStatus expected) {
            krosDecodeLZ77Reset_8u(s.get());
            const Bytes stream = fromHex(text);
            Source<uint8_t> src(stream, 0, stream.size());
            Room<LZ77Pair> dst(10);
            EXPECT_EQ(krosDecodeLZ77FixedHuff_8u(&src.p, &src.left, &dst.p, &dst.left, 0, s.get()), expected);
            Pairs pairs;
            dst.appendTo(pairs);
            return pairs;
        };
        // Expands n pairs from the given index on. Whatever doesn't fit in the room has to be kept
        // by the state for the next call.
        const auto expand = [&](const Pairs &pairs, size_t from, size_t n, int32_t room, KroStatus expected) {
            Source<LZ77Pair> src(pairs, from, n);
            Room<uint8_t> dst(room);
            EXPECT_EQ(krosDecodeLZ77_8u(&src.p, &src.left, &dst.p, &dst.left, 0, s.get()), expected);
            Bytes bytes;
            dst.appendTo(bytes);
            return std::string(bytes.begin(), bytes.end());
        };

        // The rest of a match comes even when no pairs are left.
        Pairs pairs = pairsOf("4b 1c 05 00", kroStatusStreamEnd);
        // A literal and a match of 258 make 259 bytes, which come out as 100, 100 and 59.
        ASSERT_EQ(pairs.size(), 2);
        EXPECT_EQ(expand(pairs, 0, 2, 100, kroStatusDestinationFull), std::string(100, 'a'));
        EXPECT_EQ(expand(pairs, 2, 0, 0, kroStatusDestinationFull), "");
        EXPECT_EQ(expand(pairs, 2, 0, 100, kroStatusDestinationFull), std::string(100, 'a'));
        EXPECT_EQ(expand(pairs, 2, 0, 100, kroStatusStreamEnd), std::string(59, 'a'));
        // The end was reported with the last piece, so a further call just finds nothing to do.
        EXPECT_EQ(expand(pairs, 2, 0, 100, kroStatusOk), "");

        // Each call that ends with the stream's last pairs is still history for the next.
        pairs = pairsOf("4b 4c 02 41 00", kroStatusStreamEnd);
        ASSERT_EQ(pairs.size(), 3);
        // The pairs are a, b and four bytes from distance 2, so the third call copies what the
        // first two wrote into other rooms.
        EXPECT_EQ(expand(pairs, 0, 1, 9, kroStatusStreamEnd), "a");
        EXPECT_EQ(expand(pairs, 1, 1, 9, kroStatusStreamEnd), "b");
        EXPECT_EQ(expand(pairs, 2, 1, 9, kroStatusStreamEnd), "abab");

        // Pairs that no stream has: long matches, empty ones, literals with more than 8 bits.
        krosDecodeLZ77Reset_8u(s.get());
        // Of 0x1241 only the low byte 0x41 remains, an A. The match of length 0 gives nothing, and
        // the one of 300 repeats AB up to 302 bytes. Distance 400 then reaches before the
        // beginning and fails, but the bytes before it have been written.
        const Pairs own = {{0x1241, 0}, {'B', 0}, {0, 7}, {300, 2}, {1, 400}};
        EXPECT_EQ(expand(own, 0, 5, 400, kroStatusError).substr(298), "ABAB");
    });
}

// The distance may reach as far as there is history, but not beyond the format's 32768: a dictionary, then the output.
TEST(LZ77Decoder, Dictionary) {
    forEachVariant([](int) {
        Bytes dictionary(40000);
        // With a period of 251, neighbouring bytes differ, so a distance that is off by one shows.
        for (size_t i = 0; i < dictionary.size(); i++) dictionary[i] = i % 251;
        for (const int size : {1, 10, 40000}) {
            const int reach = std::min(size, 32768);
            // 32769 still fits in the 16 bits of a distance. After a dictionary of 40000 bytes it
            // has to fail although that byte was given.
            for (const int distance : {1, reach, reach + 1}) {
                const State s = newDecoder();
                EXPECT_EQ(krosDecodeLZ77SetDictionary_8u(dictionary.data(), size, s.get()), kroStatusOk);
                const Pairs pairs = {{3, static_cast<uint16_t>(distance)}};
                Source<LZ77Pair> src(pairs, 0, 1);
                Room<uint8_t> dst(20);
                const KroStatus status = krosDecodeLZ77_8u(&src.p, &src.left, &dst.p, &dst.left, 0, s.get());
                ASSERT_EQ(status, distance > reach ? kroStatusError : kroStatusOk) << distance;
                // The first byte copied lies distance bytes before the end of the dictionary, as
                // nothing has been put out yet.
                if (!status) EXPECT_EQ(dst.memory[0], dictionary[size - distance]);
            }
        }
        const State s = newDecoder();
        EXPECT_EQ(krosDecodeLZ77SetDictionary_8u(dictionary.data(), 0, s.get()), kroStatusBadSize);
    });
}

// Decoders leave blocks of other types alone, whether their header was read or not.
TEST(LZ77Decoder, OtherBlocks) {
    // The index is the type that the query has to find: 0 for fixed, 1 for dynamic and 2 for
    // stored blocks.
    const char *const streams[] = {"4b 04 00", "05 c0 01 05 00 00 00 00 a0 ad fd 3f 11 02", "01 01 00 fe ff 61"};
    forEachVariant([&](int) {
        for (int type = 0; type < 3; type++)
            for (const bool query : {false, true})
                for (int decoder = 0; decoder < 6; decoder++) {
                    const State s = newDecoder();
                    const Bytes stream = fromHex(streams[type]);
                    Source<uint8_t> src(stream, 0, stream.size());
                    KroHuffMode found = -1;
                    if (query) {
                        ASSERT_EQ(krosDecodeLZ77GetBlockType_8u(&src.p, &src.left, &found, s.get()), kroStatusOk);
                        ASSERT_EQ(found, type);
                    }
                    const int32_t left = src.left;
                    Room<uint8_t> bytes(10);
                    Room<LZ77Pair> pairs(10);
                    const KroStatus status =
                        decoder == 0
                            ? krosDecodeLZ77FixedHuffFull_8u(&src.p, &src.left, &bytes.p, &bytes.left, 0, s.get())
                        : decoder == 1
                            ? krosDecodeLZ77DynamicHuffFull_8u(&src.p, &src.left, &bytes.p, &bytes.left, 0, s.get())
                        : decoder == 2 ? krosDecodeLZ77StoredBlock_8u(&src.p, &src.left, &bytes.p, &bytes.left, s.get())
                        : decoder == 3
                            ? krosDecodeLZ77FixedHuff_8u(&src.p, &src.left, &pairs.p, &pairs.left, 0, s.get())
                        : decoder == 4
                            ? krosDecodeLZ77DynamicHuff_8u(&src.p, &src.left, &pairs.p, &pairs.left, 0, s.get())
                            : krosDecodeLZ77StoredHuff_8u(&src.p, &src.left, &pairs.p, &pairs.left, s.get());
                    // Stored blocks become bytes after the query and pairs without it.
                    const bool fits = decoder % 3 == type && (type < 2 || query == (decoder == 2));
                    // Decoders 0 to 2 give bytes and 3 to 5 pairs, both in the order of the types,
                    // so decoder % 3 is the type that each takes. For a stored block, decoder 2
                    // fits after the query and decoder 5 without it.
                    EXPECT_EQ(status, fits ? kroStatusStreamEnd : kroStatusError) << type << query << decoder;
                    if (!fits) {
                        // The header has 3 bits, so a refusal may have used up one byte at most.
                        // The state has to keep these bits, or the query that follows couldn't
                        // name the type any more.
                        EXPECT_GE(src.left, left - 1);
                        EXPECT_EQ(krosDecodeLZ77GetBlockType_8u(&src.p, &src.left, &found, s.get()), kroStatusOk);
                        EXPECT_EQ(found, type);
                    }
                }
    });
}

TEST(LZ77Decoder, SkipsToTheNextFlush) {
    forEachVariant([](int) {
        const State s = newDecoder();
        for (const auto &[decoder, size] : {std::pair(krosDecodeLZ77DynamicHuff_8u, 1),
                                            {krosDecodeLZ77FixedHuff_8u, 1},
                                            {krosDecodeLZ77FixedHuff_8u, 100}}) {
            krosDecodeLZ77Reset_8u(s.get());
            // The flush point is 00 00 ff ff, the lengths of an empty stored block, and ends with
            // byte 7. The three bytes behind it are a stream of their own with the letter a. In
            // pieces of one byte the point is spread over several calls.
            const Bytes stream = fromHex("4a 99 00 00 00 ff ff 4b 04 00");
            KroStatus status;
            size_t used = 0;
            Room<LZ77Pair> pairs(4);
            do {
                Source<uint8_t> src(stream, used, size);
                status = decoder(&src.p, &src.left, &pairs.p, &pairs.left, kroFlushSync, s.get());
                used += src.used();
            } while (status == kroStatusNeedMoreInput && used < stream.size());
            EXPECT_EQ(status, kroStatusOk);
            EXPECT_EQ(used, 7);

            // The point stays found until the state is reset.
            Source<uint8_t> rest(stream, used, stream.size());
            EXPECT_EQ(decoder(&rest.p, &rest.left, &pairs.p, &pairs.left, kroFlushFull, s.get()), kroStatusOk);
            // Without a flush the same state refuses to go on, so the rest can be decoded only
            // after the reset below.
            EXPECT_EQ(decoder(&rest.p, &rest.left, &pairs.p, &pairs.left, kroFlushNone, s.get()), kroStatusError);
            EXPECT_EQ(rest.used(), 0);
            krosDecodeLZ77Reset_8u(s.get());
            const Decoded d = decode(Bytes(stream.begin() + used, stream.end()), kWholeAsPairs, s.get());
            EXPECT_EQ(d.status, kroStatusStreamEnd);
            EXPECT_TRUE(d.bytes == fromText("a"));
        }

        // Behind a match that reaches too far back, nothing read ahead is lost.
        krosDecodeLZ77Reset_8u(s.get());
        Bytes damaged = fromHex("9a 00 84 00 00 00 00 ff ff");
        // The zeros behind the point let the decoder read ahead before it meets the damage. Even
        // so, the second call has to stop right behind ff ff, at byte 9.
        damaged.resize(50);
        Source<uint8_t> src(damaged, 0, damaged.size());
        Room<uint8_t> bytes(10);
        Room<LZ77Pair> pairs(10);
        EXPECT_EQ(krosDecodeLZ77FixedHuffFull_8u(&src.p, &src.left, &bytes.p, &bytes.left, 0, s.get()), kroStatusError);
        EXPECT_EQ(krosDecodeLZ77FixedHuff_8u(&src.p, &src.left, &pairs.p, &pairs.left, kroFlushFull, s.get()),
                  kroStatusOk);
        EXPECT_EQ(src.used(), 9);

        // A code of nothing but a length of 15 bits isn't one: what it lacks would hold the point and a byte behind it.
        krosDecodeLZ77Reset_8u(s.get());
        const Bytes lone =
            fromHex("02 08 20 00 79 7f b4 20 49 92 24 49 92 ff ff ff af 07 48 2c 6a 1e 59 3d fb 07 77 00 00 ff ff 4b");
        EXPECT_EQ(decode(lone, kWhole, s.get()).status, kroStatusBadSize);
    });
}

// A copy goes on like the original, from anywhere in a stream; it keeps its own pairs.
TEST(LZ77Decoder, CopyState) {
    forEachVariant([](int) {
        Bytes data(3000);
        for (size_t i = 0; i < data.size(); i++)
            data[i] = i < 300 ? randomBetween(0, 30) : data[i - randomBetween(1, 3)];
        const Bytes stream = encode(data, {500, 1000, 10000}, newEncoder(1).get(), true);
        // Makes at most 50 cuts, from an empty first part on. The last 8 bytes are left out, since
        // each first part has to end by asking for more input.
        for (size_t cut = 0; cut < stream.size() - 8; cut += 1 + stream.size() / 50) {
            const State s = newDecoder(), copy = newDecoder();
            const Bytes start(stream.begin(), stream.begin() + cut), rest(stream.begin() + cut, stream.end());
            Decoded first = decode(start, kWhole, s.get());
            ASSERT_EQ(first.status, kroStatusNeedMoreInput);
            ASSERT_EQ(krosDecodeLZ77CopyState_8u(s.get(), copy.get()), kroStatusOk);
            // Both states get the same rest. If they shared anything that decoding changes, the
            // second would go wrong after the first had run.
            for (LZ77State *state : {s.get(), copy.get()}) {
                const Decoded d = decode(rest, kWhole, state);
                ASSERT_EQ(d.status, kroStatusStreamEnd);
                ASSERT_TRUE(std::equal(d.bytes.begin(), d.bytes.end(), data.end() - d.bytes.size()));
                // The two parts together have the full length, so nothing is lost or put out twice
                // at the cut.
                ASSERT_EQ(first.bytes.size() + d.bytes.size(), data.size());
            }
        }

        const State s = newDecoder(), copy = newDecoder();
        Room<LZ77Pair> few(100);
        LZ77Pair *pairs;
        int32_t position, length;
        for (const auto &[from, to] : {std::pair(s.get(), copy.get()), std::pair(copy.get(), s.get())}) {
            krosDecodeLZ77SetPairs_8u(few.p, 5, 100, copy.get());
            krosDecodeLZ77GetPairs_8u(&pairs, &position, &length, from);
            // The mark goes into the last of the 100 pairs, so a copy that stops short is noticed.
            const uint16_t distance = pairs[99].distance = randomBetween(1, 32768);
            EXPECT_EQ(krosDecodeLZ77CopyState_8u(from, to), kroStatusOk);
            EXPECT_EQ(krosDecodeLZ77GetPairs_8u(&pairs, &position, &length, to), kroStatusOk);
            EXPECT_EQ(pairs[99].distance, distance);
            EXPECT_EQ(length, 100);
            // The pairs are copied, but not the pointer to them: copy still uses few, and s memory
            // of its own.
            EXPECT_EQ(pairs == few.p, to == copy.get());
        }
        // The pairs may lie in the destination already.
        const State own = newDecoder();
        // The memory of own is lent to s here, so the pairs are source and destination of the copy
        // at the same time.
        krosDecodeLZ77GetPairs_8u(&pairs, &position, &length, own.get());
        pairs[0] = {300, 7};
        krosDecodeLZ77SetPairs_8u(pairs, 0, 100, s.get());
        EXPECT_EQ(krosDecodeLZ77CopyState_8u(s.get(), own.get()), kroStatusOk);
        EXPECT_EQ(pairs[0].lengthOrLiteral, 300);

        krosDecodeLZ77SetPairs_8u(few.p, 0, 0, copy.get());  // no pairs, but still their room
        // The reset brings back the room of 100 from the earlier call, not the length 0 of the
        // last one.
        krosDecodeLZ77Reset_8u(copy.get());
        krosDecodeLZ77GetPairs_8u(&pairs, &position, &length, copy.get());
        EXPECT_EQ(std::tuple(pairs, position, length), std::tuple(few.p, 0, 100));
    });
}

// Whatever is damaged, all ways to decode agree on what comes before the damage.
TEST(LZ77Decoder, DamagedStreams) {
    forEachVariant([](int) {
        const State s = newDecoder();
        const Bytes sound = encode(makeData(2000), {700, 10000, 10000}, newEncoder(1).get(), true);
        for (int i = 0; i < 300; i++) {
            Bytes stream = sound;
            // Flips a single bit. Odd rounds walk through the bytes from the front, where the
            // header and the code lengths lie, and even rounds pick any byte.
            stream[i % 2 ? i % stream.size() : randomBetween<size_t>(0, stream.size() - 1)] ^= 1 << randomBetween(0, 7);
            Decoded first{};
            for (const Sizes sizes :
                 {Sizes{10000, 10000, 0}, Sizes{10000, 10000, 10000}, Sizes{40, 50, 0}, Sizes{30, 70, 9}}) {
                krosDecodeLZ77Reset_8u(s.get());
                const Decoded d = decode(stream, sizes, s.get());
                // The first of the four sizes sets the result for the other three. Whether the
                // damage causes an error or just other bytes doesn't matter, as long as they
                // agree.
                if (sizes.source == 10000 && !sizes.pairs) first = d;
                ASSERT_EQ(d.status, first.status) << i;
                ASSERT_TRUE(d.bytes == first.bytes) << i;
            }
        }
    });
}

TEST(LZ77Decoder, StreamsInARow) {
    forEachVariant([](int) {
        const State s = newDecoder();
        // The first stream has 3 bytes. The second has 7: a fixed block that isn't the last, and
        // an empty stored one that is. No reset comes between them, so the state has to start anew
        // by itself after an end.
        const Bytes stream = fromHex("4b 04 00 4a 04 04 00 00 ff ff");
        for (const Sizes &sizes : {kWhole, kWholeAsPairs}) {
            const Decoded first = decode(stream, sizes, s.get());
            EXPECT_EQ(first.used, 3);
            const Decoded second = decode(Bytes(stream.begin() + 3, stream.end()), sizes, s.get());
            EXPECT_EQ(second.used, 7);
            EXPECT_TRUE(first.bytes == fromText("a") && second.bytes == first.bytes);
        }
    });
}

TEST(LZ77Encoder, FindsTheNearestLongestMatches) {
    forEachVariant([](int variant) {
        for (int i = 0; i < 30; i++) {
            const int level = i % 3;
            const State s = newEncoder(level);
            ReferenceSearch reference(level);
            // Few letters, so that no two triples share a hash.
            const auto letters = [](int n) {
                Bytes data(n);
                // After the first 101 letters, nine in ten are copied from 90 to 100 back and the
                // others are drawn from a to d, so matches are broken off again and again.
                for (size_t k = 0; k < data.size(); k++)
                    data[k] =
                        k > 100 && randomBetween(0, 9) ? data[k - randomBetween(90, 100)] : randomBetween('a', 'd');
                return data;
            };
            // Every fourth round has a dictionary. The encoder and the reference get the same one
            // before their first search.
            if (i % 4 == 0) {
                const Bytes dictionary = letters(i % 8 ? randomBetween(3, 2000) : 40000);  // more than the window
                krosEncodeLZ77SetDictionary_8u(dictionary.data(), dictionary.size(), s.get());
                reference.remember(dictionary);
            }
            // Five calls on one state, so that matches across the borders between calls are
            // compared as well.
            for (int call = 0; call < 5; call++) {
                const Bytes data = letters(randomBetween(1, variant ? 300 : 3000));
                // Just one round in five uses flushes. The reference knows only the full one, so
                // the other kinds must not change the pairs.
                const int flush = i % 5 ? kroFlushNone : randomBetween<int>(0, 3);
                ASSERT_EQ(search(data, flush, s.get()), reference.search(data, flush == kroFlushFull)) << i << call;
            }
        }
    });
}

TEST(LZ77Encoder, Pairs) {
    using Found = std::vector<std::pair<int, int>>;
    const std::pair<int, int> a(97, 0);
    forEachVariant([&](int) {
        const Bytes ten(10, 97);
        for (const int level : {0, 1, 2, 9}) {  // 9 counts as 1
            const Found expected = level != 2 ? Found{a, {7, 1}, a, a} : Found{a, {6, 1}, a, a, a};
            EXPECT_EQ(search(ten, 0, newEncoder(level).get()), expected);
        }
        // A call that runs out of room goes on in the next.
        State s = newEncoder(1);
        // One slot takes one letter. The next call brings the other nine and finds 9 - 2 = 7 bytes
        // at distance 1, as if there had been no break.
        EXPECT_EQ(search(ten, 0, s.get(), 1), (Found{a}));
        EXPECT_EQ(search(Bytes(9, 97), 0, s.get()), (Found{{7, 1}, a, a}));
        // The longest match begins before the source.
        EXPECT_EQ(search(Bytes(260, 97), 0, s.get()), (Found{{258, 3}, a, a}));
        // A full flush never refers to the first byte, and later calls not to any before it.
        s = newEncoder(1);
        // Position 0 is no candidate, so the second letter becomes a literal too, and the match
        // begins at the third with 10 - 2 - 2 = 6 bytes.
        EXPECT_EQ(search(ten, kroFlushFull, s.get()), (Found{a, a, {6, 1}, a, a}));
        EXPECT_EQ(search(ten, 0, s.get()), (Found{a, {7, 1}, a, a}));
        // The same without further source.
        EXPECT_EQ(search({}, kroFlushFull, s.get()), Found{});
        // The call before had no source, but it still has to end the history, or this one would
        // begin with a match instead of a literal.
        EXPECT_EQ(search(ten, 0, s.get()), (Found{a, {7, 1}, a, a}));

        // The farthest matches, of any length and of three bytes at level 2
        for (const int distance : {4096, 4097, 32767, 32768}) {
            Bytes data(distance + 20, 'x');
            std::memcpy(data.data(), "abcd", 4);
            // The fourth byte is the closing zero of the text. It differs from the d above, so the
            // match is exactly three bytes long.
            std::memcpy(data.data() + distance, "abc", 4);
            for (int level = 0; level < 3; level++) {
                const Found found = search(data, 0, newEncoder(level).get());
                // The search stops at 32767, one short of the 32768 that the decoder accepts in
                // the test Dictionary.
                const bool expected = level < 2 ? distance < 32768 : distance <= 4096;
                EXPECT_EQ(std::count(found.begin(), found.end(), std::pair(3, distance)), expected)
                    << level << distance;
            }
        }
    });
}

// Positions count modulo 2^32, and nobody notices.
TEST(LZ77Encoder, MoreThanFourGigabytes) {
    forEachVariant([](int) {
        for (int level = 0; level < 3; level++) {
            const State s = newEncoder(level), late = newEncoder(level);
            Bytes data(50000);
            for (size_t i = 0; i < data.size(); i++)
                data[i] = randomBetween(0, 9) ? data[i / 2] : randomBetween(0, 255);
            // Both encoders are alike up to here, so any later difference comes from the changed
            // positions.
            ASSERT_EQ(search(data, 0, s.get()), search(data, 0, late.get()));
            auto &record = *static_cast<kro::common::deflate::Encoder *>(late.get());
            // Adds 0xFFFE0000 to the position, the start of the window and the hash heads alike,
            // so the distances between them stay as they are. This leaves 131072 up to 2^32, less
            // than the 50000 bytes already read and the three rounds of 50000 to come.
            const uint32_t moved = 0xFFFF0000 - 0x10000;
            record.inputPosition += moved;
            record.windowStart += moved;
            for (uint32_t &head : record.hashHeads) head += moved;
            for (int i = 0; i < 3; i++) ASSERT_EQ(search(data, 0, s.get()), search(data, 0, late.get()));

            // Everything was last seen exactly so long ago.
            const Bytes ten(10, 'a');
            const auto expected = search(ten, 0, newEncoder(level).get());
            // The difference between head and position is 0 now, which must not pass for a match.
            for (uint32_t &head : record.hashHeads) head = record.inputPosition;
            ASSERT_EQ(search(ten, 0, late.get()), expected);

            // Nothing reaches behind a reset or a full flush, where it would find the same letters.
            std::memset(record.chainLinks, 'a', sizeof record.chainLinks);
            // The links are overwritten and the heads point ahead of the input. A search that
            // still followed them could give other pairs than a new encoder does.
            for (uint32_t &head : record.hashHeads) head = record.inputPosition + 20000;
            krosEncodeLZ77Reset_8u(late.get());
            ASSERT_EQ(search(ten, kroFlushNone, late.get()), expected);
            search(ten, kroFlushFull, late.get());
            ASSERT_EQ(search(ten, kroFlushNone, late.get()), expected);

            // Nor does what was never seen, where positions are about to run out.
            for (int left : {40000, 65540}) {
                krosEncodeLZ77Init_8u(level, kroChecksumNone, late.get());
                std::memset(record.chainLinks, 'a', sizeof record.chainLinks);
                record.inputPosition = UINT32_MAX - left;
                krosEncodeLZ77Reset_8u(late.get());
                // The seven digits share no three bytes with the ten letters, so the pairs of a
                // new encoder are still expected.
                search(fromText("1234567"), kroFlushNone, late.get());
                ASSERT_EQ(search(ten, kroFlushNone, late.get()), expected) << left;
            }
        }
    });
}

// The frequencies that make the longest codes, and equal ones: the order among them decides.
TEST(LZ77Encoder, CodeLengths) {
    // Literal i occurs frequencies[i] times. The symbol 256, which ends the block, isn't among the
    // pairs but gets a code as well, and its length comes last in the result.
    const auto lengths = [](std::vector<int> frequencies) {
        Pairs pairs;
        for (size_t i = 0; i < frequencies.size(); i++)
            pairs.insert(pairs.end(), frequencies[i], {static_cast<uint16_t>(i), 0});
        kro::deflate::DynamicBlock block;
        kro::deflate::BuildDynamicBlockCodes(pairs.data(), pairs.size(), block);
        std::vector<int> bits;
        for (size_t i = 0; i < frequencies.size(); i++) bits.push_back(block.codes.literals[i].length);
        bits.push_back(block.codes.literals[256].length);
        return bits;
    };
    std::vector<int> fibonacci = {1, 2};
    while (fibonacci.size() < 21) fibonacci.push_back(fibonacci.end()[-1] + fibonacci.end()[-2]);
    // With the end symbol the frequencies are 1, 1, 2, 3, 5 and so on for 22 symbols, which would
    // need codes of up to 21 bits. The format allows 15, so the rare symbols are levelled out at
    // 13 to 15 bits, and together the codes still use up all bit patterns.
    EXPECT_EQ(lengths(fibonacci),
              (std::vector<int>{15, 15, 15, 15, 15, 15, 15, 14, 14, 13, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1, 15}));
    // A third symbol with frequency 1 makes ties at each step: 1 + 1 = 2 beside another 2, then 1
    // + 2 = 3 beside another 3. Which of the equal ones is taken first decides the lengths, and
    // here none exceeds 12 bits.
    fibonacci.insert(fibonacci.begin(), 1);
    EXPECT_EQ(lengths(fibonacci),
              (std::vector<int>{12, 12, 11, 11, 10, 10, 9, 9, 8, 8, 7, 7, 6, 6, 5, 5, 4, 4, 3, 3, 2, 2, 11}));
}

TEST(LZ77Encoder, Blocks) {
    // Calls the coder with a new room until it is no longer full and joins the pieces. The result
    // must not depend on the room, so the state has to keep the bits and the pairs that are still
    // to be written.
    const auto code = [](auto coder, const Pairs &pairs, int32_t flush, LZ77State *s, int32_t room = 1000) {
        krosEncodeLZ77SetStatus_8u(kroLZ77Coding, s);
        Source<LZ77Pair> src(pairs, 0, pairs.size());
        Bytes out;
        KroStatus status;
        do {
            Room<uint8_t> dst(room);
            status = coder(&src.p, &src.left, &dst.p, &dst.left, flush, s);
            dst.appendTo(out);
        } while (status == kroStatusDestinationFull);
        EXPECT_EQ(status, flush == kroFlushFinish ? kroStatusStreamEnd : kroStatusOk);
        return out;
    };
    forEachVariant([&](int) {
        const Pairs farthest = {{258, 32768}, {3, 257}, {255, 0}};
        for (const int32_t room : {1, 5, 1000}) {
            const State s = newEncoder(1);
            EXPECT_EQ(code(krosEncodeLZ77DynamicHuff_8u, {}, kroFlushFinish, s.get(), room),
                      fromHex("05 c1 01 09 00 00 00 00 90 fc 3f 8d"));
            // 3 bits of header and the 7 zeros of the end code make 10 bits, hence two bytes.
            EXPECT_EQ(code(krosEncodeLZ77FixedHuff_8u, {}, kroFlushFinish, s.get(), room), fromHex("03 00"));
            // Header, letter and end take 18 bits, and the header of an empty stored block makes
            // them 21. Filled up to three bytes, they are followed by its lengths 00 00 ff ff.
            for (const int32_t flush : {kroFlushSync, kroFlushFull})
                EXPECT_EQ(code(krosEncodeLZ77FixedHuff_8u, {{'a', 0}}, flush, s.get(), room),
                          fromHex("4a 04 00 00 00 ff ff"));
            // 3 bits of header, 8 + 5 + 13 for the farthest match, 7 + 5 + 7 for the second, 9 for
            // the literal 255 and 7 for the end make 64, exactly the 8 bytes.
            EXPECT_EQ(code(krosEncodeLZ77FixedHuff_8u, farthest, kroFlushFinish, s.get(), room),
                      fromHex("1b bd ff 1f 18 00 ff 01"));
        }
        // An empty stored block aligns the stream.
        const State s = newEncoder(1);
        const uint8_t byte = 0, *none = &byte;
        int32_t length = 0;
        Room<uint8_t> dst(10);
        EXPECT_EQ(krosEncodeLZ77StoredBlock_8u(&none, &length, &dst.p, &dst.left, kroFlushNone, s.get()), kroStatusOk);
        // One byte for the header and its filling, two for the length 0 and two for its
        // complement.
        EXPECT_EQ(dst.used(), 5);
    });
}

TEST(LZ77Encoder, SelectsTheShortestBlock) {
    const auto literals = [](int count, int first, int different) {
        Pairs pairs;
        for (int i = 0; i < count; i++) pairs.push_back({static_cast<uint16_t>(first + i % different), 0});
        return pairs;
    };
    const struct {
        Pairs pairs;
        bool isSecond;  // behind a block that ends within a byte
        // Of equally long blocks, dynamic goes before fixed and fixed before stored. The 29
        // literals from 144 on take 9 bits each, with header and end 271 bits or 34 bytes, and 5 +
        // 29 = 34 if stored. All 256 literals take 2170 bits or 272 bytes as a fixed block, but
        // 261 stored.
        KroHuffMode mode;
    } cases[] = {
        {{}, false, kroHuffModeFixed},
        {literals(1, 'A', 1), false, kroHuffModeFixed},
        {literals(256, 0, 256), false, kroHuffModeStored},
        {literals(29, 144, 29), false, kroHuffModeFixed},   // as long as stored
        {literals(16, 'a', 2), false, kroHuffModeDynamic},  // as long as fixed
        {literals(14, 'a', 1), false, kroHuffModeDynamic},
        {literals(14, 'a', 1), true, kroHuffModeFixed},
        {literals(256, 0, 256), true, kroHuffModeStored},
        // Matches count with the bits behind their codes.
        {Pairs(10, {258, 32768}), false, kroHuffModeFixed},
        {Pairs(11, {258, 32768}), false, kroHuffModeDynamic},
        {Pairs(9, {39, 1}), false, kroHuffModeFixed},
    };
    forEachVariant([&](int) {
        for (const auto &c : cases) {
            const State s = newEncoder(1);
            Room<uint8_t> dst(100);
            KroHuffMode mode = -1;
            if (c.isSecond) {
                krosEncodeLZ77SetStatus_8u(kroLZ77Coding, s.get());
                Source<LZ77Pair> first({{'a', 0}}, 0, 1);
                krosEncodeLZ77SelectHuffMode_8u(first.p, 1, &mode, s.get());
                krosEncodeLZ77FixedHuff_8u(&first.p, &first.left, &dst.p, &dst.left, kroFlushNone, s.get());
            }
            // An empty vector may give a null pointer, which the call refuses even for 0 pairs.
            const LZ77Pair none{};
            EXPECT_EQ(krosEncodeLZ77SelectHuffMode_8u(c.pairs.empty() ? &none : c.pairs.data(), c.pairs.size(), &mode,
                                                      s.get()),
                      kroStatusOk);
            EXPECT_EQ(mode, c.mode) << &c - cases;
        }
        // A block keeps its type, though the rest of this one would be shorter in another.
        const State s = newEncoder(1);
        krosEncodeLZ77SetStatus_8u(kroLZ77Coding, s.get());
        // These 256 literals are best stored, as the third case shows, but ten bytes of a fixed
        // block are written before the question is asked.
        Source<LZ77Pair> block(cases[2].pairs, 0, 256);
        Room<uint8_t> dst(10);
        KroHuffMode mode = -1;
        krosEncodeLZ77FixedHuff_8u(&block.p, &block.left, &dst.p, &dst.left, kroFlushNone, s.get());
        EXPECT_EQ(krosEncodeLZ77SelectHuffMode_8u(block.p, block.left, &mode, s.get()), kroStatusOk);
        EXPECT_EQ(mode, kroHuffModeFixed);
    });
}

// The final block keeps its type until its end, and nothing comes behind it.
TEST(LZ77Encoder, FinalBlocks) {
    const Bytes data = [] {
        Bytes letters(400);
        for (size_t i = 0; i < letters.size(); i++) letters[i] = 'a' + i % 4;
        return letters;
    }();
    Pairs pairs;
    for (const uint8_t letter : data) pairs.push_back({letter, 0});
    forEachVariant([&](int) {
        for (const KroHuffMode type : {kroHuffModeFixed, kroHuffModeDynamic, kroHuffModeStored}) {
            const State s = newEncoder(1);
            // block and raw hold the same letters. A coder moves on in just the one that it reads,
            // so block.left stays 400 while a stored block is written.
            Source<LZ77Pair> block(pairs, 0, pairs.size());
            Source<uint8_t> raw(data, 0, data.size());
            const auto code = [&](KroHuffMode type, Room<uint8_t> &dst) {
                return type == kroHuffModeStored
                           ? krosEncodeLZ77StoredBlock_8u(&raw.p, &raw.left, &dst.p, &dst.left, kroFlushFinish, s.get())
                       : type == kroHuffModeFixed ? krosEncodeLZ77FixedHuff_8u(&block.p, &block.left, &dst.p, &dst.left,
                                                                               kroFlushFinish, s.get())
                                                  : krosEncodeLZ77DynamicHuff_8u(&block.p, &block.left, &dst.p,
                                                                                 &dst.left, kroFlushFinish, s.get());
            };
            krosEncodeLZ77SetStatus_8u(kroLZ77Coding, s.get());
            Bytes stream;
            KroStatus status;
            do {
                // Each of the three blocks is longer than this: 402 bytes fixed, 405 stored and
                // 127 dynamic. The first call therefore stops within the block.
                Room<uint8_t> dst(125);
                status = code(type, dst);
                dst.appendTo(stream);
                if (status != kroStatusDestinationFull) break;
                KroHuffMode selected = -1;
                // Asked within the final block, the state names the type of that block, whatever
                // would be shortest for the rest.
                EXPECT_EQ(krosEncodeLZ77SelectHuffMode_8u(block.p, block.left, &selected, s.get()), kroStatusOk);
                EXPECT_EQ(selected, type);
                krosEncodeLZ77SetStatus_8u(kroLZ77Coding, s.get());
                Room<uint8_t> more(125);
                // While the final block is open, the other coders have to refuse. Once no pairs
                // are left, this is tried with the stored one only.
                for (const KroHuffMode other : {kroHuffModeFixed, kroHuffModeDynamic, kroHuffModeStored})
                    if (other != type && (block.left || other == kroHuffModeStored))
                        EXPECT_EQ(code(other, more), kroStatusError);
            } while (!HasFailure());
            EXPECT_EQ(status, kroStatusStreamEnd);
            // Three of the letters get codes of 2 bits, the fourth and the end symbol 3, which
            // makes 600 + 300 + 3 = 903 bits. The rest of the 127 bytes is the header with the
            // code lengths.
            if (type == kroHuffModeDynamic) EXPECT_EQ(stream.size(), 127);
            EXPECT_TRUE(decode(stream, kWhole, newDecoder().get()).bytes == data);

            Room<uint8_t> dst(10);
            block.left = 0;
            // Behind the end, a call without pairs reports the end again and writes nothing,
            // whichever type the final block had.
            EXPECT_EQ(code(kroHuffModeFixed, dst), kroStatusStreamEnd);
            EXPECT_EQ(dst.used(), 0);
        }
    });
}

// An empty final block and the trailer are written once, whatever comes between the calls that they take.
TEST(LZ77Encoder, EndsOnce) {
    forEachVariant([](int) {
        for (const bool stores : {false, true}) {
            const State s = newEncoder(1);
            Bytes stream;
            // Asks for the end of the stream without giving any data. The pointer to the pairs may
            // be null, since there are none to read.
            const auto end = [&](int32_t room, bool stores) {
                const uint8_t none = 0, *bytes = &none;
                const LZ77Pair *pairs = nullptr;
                int32_t count = 0;
                Room<uint8_t> dst(room);
                const KroStatus status =
                    stores ? krosEncodeLZ77StoredBlock_8u(&bytes, &count, &dst.p, &dst.left, kroFlushFinish, s.get())
                           : krosEncodeLZ77FixedHuff_8u(&pairs, &count, &dst.p, &dst.left, kroFlushFinish, s.get());
                dst.appendTo(stream);
                return status;
            };
            // A room of 3 splits the 8 bytes of the trailer into 3, 3 and 2, so the third call is
            // the first that returns Ok. Without data the checksum and the length are both 0.
            const auto writeTrailer = [&] {
                krosEncodeLZ77SetStatus_8u(kroLZ77Closing, s.get());
                Room<uint8_t> dst(3);
                const KroStatus status = krosEncodeLZ77Flush_8u(&dst.p, &dst.left, s.get());
                dst.appendTo(stream);
                return status;
            };
            // The empty fixed block is 03 00, so one byte is written and one is still owed.
            EXPECT_EQ(end(1, false), kroStatusDestinationFull);
            krosEncodeLZ77SetStatus_8u(kroLZ77Coding, s.get());
            // The owed byte comes out even if the coder for stored blocks is called, which must
            // not begin a block of its own. The second call adds nothing.
            EXPECT_EQ(end(10, stores), kroStatusStreamEnd);
            EXPECT_EQ(end(10, stores), kroStatusStreamEnd);
            EXPECT_EQ(writeTrailer(), kroStatusDestinationFull);
            // Going back to coding within the trailer must restart neither the block nor the
            // trailer; the next call goes on with the fourth byte.
            krosEncodeLZ77SetStatus_8u(kroLZ77Coding, s.get());
            EXPECT_EQ(writeTrailer(), kroStatusDestinationFull);
            EXPECT_EQ(end(10, stores), kroStatusStreamEnd);
            EXPECT_EQ(writeTrailer(), kroStatusOk);
            EXPECT_EQ(stream, fromHex("03 00 00 00 00 00 00 00 00 00"));
        }
    });
}

// Pairs may change in their place: before their block begins they get other codes, then those without one are refused.
TEST(LZ77Encoder, PairsThatChange) {
    forEachVariant([](int) {
        const State s = newEncoder(1);
        Pairs pairs(300, {'a', 0});
        krosEncodeLZ77SetStatus_8u(kroLZ77Coding, s.get());
        KroHuffMode mode = -1;
        EXPECT_EQ(krosEncodeLZ77SelectHuffMode_8u(pairs.data(), 300, &mode, s.get()), kroStatusOk);
        EXPECT_EQ(mode, kroHuffModeDynamic);
        Bytes stream;
        const LZ77Pair *p = pairs.data();
        int32_t count = 300;
        const auto code = [&](int32_t room) {
            Room<uint8_t> dst(room);
            const KroStatus status =
                krosEncodeLZ77DynamicHuff_8u(&p, &count, &dst.p, &dst.left, kroFlushFinish, s.get());
            dst.appendTo(stream);
            return status;
        };
        // The change comes after the question for the type but before the block begins, so the
        // codes have to be made anew, or b would have none.
        pairs[0] = {'b', 0};
        // 300 literals take at least 300 bits, more than 20 bytes can hold. The block is open
        // after this call, and its codes can't change any more.
        EXPECT_EQ(code(20), kroStatusDestinationFull);
        // The letter c and the lengths 3 and 11 have no code in this block. The others fit in no
        // block at all: the literal 256, the lengths 2 and 259 and the distance 32769.
        for (const LZ77Pair wrong : {LZ77Pair{'c', 0}, {256, 0}, {3, 1}, {11, 1}, {2, 1}, {259, 1}, {3, 32769}}) {
            pairs.back() = wrong;
            EXPECT_EQ(code(100), kroStatusBadSize);
            // The pairs before the wrong one are used up, and the wrong one is left. Once it is
            // corrected, the block can go on where it stopped.
            EXPECT_EQ(count, 1);
        }
        pairs.back() = {'a', 0};
        EXPECT_EQ(code(100), kroStatusStreamEnd);
        Bytes expected(300, 'a');
        expected[0] = 'b';
        EXPECT_TRUE(decode(stream, kWhole, newDecoder().get()).bytes == expected);
    });
}

TEST(LZ77Encoder, BytesDontDependOnTheRoom) {
    forEachVariant([](int) {
        const State s = newEncoder(0), decoder = newDecoder();
        for (int level = 0; level < 3; level++)
            for (const int size : {0, 1000, 70000}) {
                const Bytes data = makeData(size);
                // Init gives the used state another level, while the reset in the loop below has
                // to keep the level, or the streams would differ.
                krosEncodeLZ77Init_8u(level, kroChecksumNone, s.get());
                const Bytes stream = encode(data, {20000, 50000, 10000}, s.get());
                for (const int32_t room : {1, 7, 100}) {
                    krosEncodeLZ77Reset_8u(s.get());
                    if (room > 1 || size < 2000) EXPECT_TRUE(encode(data, {20000, room, 10000}, s.get()) == stream);
                }
                for (const int32_t pairs : {0, 5000}) {
                    krosDecodeLZ77Reset_8u(decoder.get());
                    const Decoded d = decode(stream, {9000, 30000, pairs}, decoder.get());
                    EXPECT_TRUE(d.status == kroStatusStreamEnd && d.bytes == data);
                    // The decoder stops at the end of the last block and leaves the 8 bytes of the
                    // trailer to the caller.
                    EXPECT_EQ(stream.size() - d.used, 8);
                }
            }
    });
}

// The trailer, with any room, and its checksums for all addresses, lengths and sums that would overflow.
TEST(LZ77Encoder, Trailer) {
    // Runs the search just for its effect on the checksum: the pairs are dropped, and an empty
    // final block takes their place before the trailer is asked for. The result depends on the
    // source alone. A pair covers at least one byte, so length + 1 of them are enough.
    const auto trailer = [](const uint8_t *data, int32_t length, LZ77State *s, int32_t room) {
        krosEncodeLZ77Reset_8u(s);
        Room<LZ77Pair> pairs(length + 1);
        krosEncodeLZ77_8u(&data, &length, &pairs.p, &pairs.left, kroFlushFinish, s);
        krosEncodeLZ77SetStatus_8u(kroLZ77Coding, s);
        // Exactly the two bytes 03 00 of an empty fixed block.
        Room<uint8_t> block(2);
        const LZ77Pair *none = nullptr;
        int32_t count = 0;
        EXPECT_EQ(krosEncodeLZ77FixedHuff_8u(&none, &count, &block.p, &block.left, kroFlushFinish, s),
                  kroStatusStreamEnd);
        krosEncodeLZ77SetStatus_8u(kroLZ77Closing, s);
        Bytes out;
        for (KroStatus status = kroStatusDestinationFull; status == kroStatusDestinationFull;) {
            Room<uint8_t> dst(room);
            status = krosEncodeLZ77Flush_8u(&dst.p, &dst.left, s);
            EXPECT_TRUE(status == kroStatusOk || status == kroStatusDestinationFull);
            dst.appendTo(out);
        }
        return out;
    };
    kro::SetEnabledCpuFeatures(kro::DetectCpuFeatures(kro::processor()));  // as the first call does
    forEachVariant([&](int) {
        const State adler = newEncoder(0, kroChecksumAdler32), crc = newEncoder(0, kroChecksumCrc32);
        const Bytes abc = fromText("abc");
        for (const int32_t room : {1, 4, 8, 9}) {
            // For abc, a is 1 + 97 + 98 + 99 = 295 = 0x127 and b is 98 + 196 + 295 = 589 = 0x24D.
            // The trailer holds b and then a, each with the high byte first.
            EXPECT_EQ(trailer(abc.data(), 3, adler.get(), room), fromHex("02 4d 01 27"));
            // The CRC 0x352441C2 is written with the low byte first, and the length 3 follows in
            // four bytes.
            EXPECT_EQ(trailer(abc.data(), 3, crc.get(), room), fromHex("c2 41 24 35 03 00 00 00"));
        }

        Bytes data(20000, 255);
        const auto check = [&](size_t offset, size_t length) {
            uint32_t a = 1, b = 0, c = 0xFFFFFFFF;
            for (size_t i = offset; i < offset + length; i++) {
                // Takes the remainder after each byte, so that these sums can't overflow, unlike
                // those of code that does it less often.
                a = (a + data[i]) % 65521;
                b = (b + a) % 65521;
                c ^= data[i];
                for (int bit = 0; bit < 8; bit++) c = c >> 1 ^ (c & 1 ? 0xEDB88320 : 0);
            }
            c = ~c;
            const auto byte = [](uint32_t v, int i) { return static_cast<uint8_t>(v >> 8 * i); };
            ASSERT_EQ(trailer(&data[offset], length, adler.get(), 100),
                      (Bytes{byte(b, 1), byte(b, 0), byte(a, 1), byte(a, 0)}))
                << offset << " " << length;
            const uint32_t n = length;
            ASSERT_EQ(trailer(&data[offset], length, crc.get(), 100),
                      (Bytes{byte(c, 0), byte(c, 1), byte(c, 2), byte(c, 3), byte(n, 0), byte(n, 1), 0, 0}))
                << offset << " " << length;
        };
        // 5552 is the largest number of bytes that Adler-32 can add up in 32 bits without a
        // remainder, whatever values its sums had before. 5553 needs one in between. The bytes are
        // all 255 here, which makes the sums grow fastest.
        for (const size_t length : {5552, 5553, 20000}) check(0, length);
        for (uint8_t &v : data) v = randomBetween(0, 255);
        // Offsets from 0 to 16 change the address along with the length, so blocks and rests meet
        // many alignments.
        for (size_t length = 1; length < 200; length++) check(length % 17, length);
    });
}

TEST(LZ77Encoder, Checksums) {
    using Update = decltype(&kro::common::deflate::Adler32Update);
    // Both arrays are indexed with the number that forEachVariant passes, so their order has to be
    // that of the variants.
    const Update adler[] = {KRO_VARIANTS(KRO_ADDRESS_IN, deflate::Adler32Update)};
    const Update crc[] = {KRO_VARIANTS(KRO_ADDRESS_IN, deflate::Crc32Update)};
    const uint8_t abc[] = {'a', 'b', 'c'};
    // The two functions differ in what they refuse. Without a source, Adler-32 sets the value to
    // its start, 1, and returns Ok, and without bytes it leaves the value alone. The CRC reports
    // both and leaves the 77 in place.
    const struct {
        const Update *update;
        const uint8_t *src;
        int32_t length;
        uint32_t start;
        KroStatus status;
        uint32_t value;
    } cases[] = {
        {adler, abc, 3, 1, kroStatusOk, 0x024D0127}, {crc, abc, 3, 0, kroStatusOk, 0x352441C2},
        {adler, abc, 0, 77, kroStatusOk, 77},        {crc, abc, 0, 77, kroStatusBadSize, 77},
        {adler, abc, -1, 77, kroStatusOk, 77},       {crc, abc, -1, 77, kroStatusBadSize, 77},
        {adler, nullptr, 3, 77, kroStatusOk, 1},     {crc, nullptr, 3, 77, kroStatusNullPointer, 77},
    };
    forEachVariant([&](int variant) {
        for (const auto &c : cases) {
            uint32_t value = c.start;
            EXPECT_EQ(c.update[variant](c.src, c.length, &value), c.status) << &c - cases;
            EXPECT_EQ(value, c.value) << &c - cases;
            EXPECT_EQ(c.update[variant](abc, 3, nullptr), kroStatusNullPointer);
        }
    });
}

TEST(LZ77Encoder, WrongCalls) {
    forEachVariant([](int) {
        const State s = newEncoder(1);
        // Each has one fault: a literal above 255, a length below 3, one above 258 and a distance
        // above 32768.
        const Pairs good = {{'a', 0}}, wrong[] = {{{256, 0}}, {{2, 1}}, {{259, 1}}, {{3, 32769}}};
        uint8_t memory[100], *dst = memory;
        int32_t room = 100;
        // dst and room are shared by all calls, so anything that a refused one writes would show
        // in room.
        const auto encodeBlock = [&](auto coder, const Pairs &pairs) {
            const LZ77Pair *p = pairs.data();
            int32_t count = pairs.size();
            return coder(&p, &count, &dst, &room, 0, s.get());
        };
        // The state is still searching, so neither a block nor the trailer may be written. The
        // trailer is refused even in the closing phase as long as no final block has ended the
        // stream.
        EXPECT_EQ(encodeBlock(krosEncodeLZ77FixedHuff_8u, good), kroStatusError);
        EXPECT_EQ(krosEncodeLZ77Flush_8u(&dst, &room, s.get()), kroStatusError);
        krosEncodeLZ77SetStatus_8u(kroLZ77Closing, s.get());
        EXPECT_EQ(krosEncodeLZ77Flush_8u(&dst, &room, s.get()), kroStatusError);
        krosEncodeLZ77SetStatus_8u(kroLZ77Coding, s.get());
        for (const Pairs &pairs : wrong) {
            KroHuffMode mode = -1;
            EXPECT_EQ(krosEncodeLZ77SelectHuffMode_8u(pairs.data(), 1, &mode, s.get()), kroStatusBadSize);
            EXPECT_EQ(encodeBlock(krosEncodeLZ77FixedHuff_8u, pairs), kroStatusBadSize);
            EXPECT_EQ(encodeBlock(krosEncodeLZ77DynamicHuff_8u, pairs), kroStatusBadSize);
        }
        EXPECT_EQ(room, 100);

        // A stored block that still needs its source
        const uint8_t data[20] = {}, *src = data;
        int32_t length = 20;
        room = 10;
        // The header takes 5 of the 10 bytes, so 5 of the 20 source bytes go out and 15 remain.
        // The length 20 is already in the stream, which obliges the caller to bring the rest.
        EXPECT_EQ(krosEncodeLZ77StoredBlock_8u(&src, &length, &dst, &room, 0, s.get()), kroStatusDestinationFull);
        EXPECT_EQ(length, 15);
        room = 90;
        // No other block can begin while the stored one still lacks bytes.
        EXPECT_EQ(encodeBlock(krosEncodeLZ77FixedHuff_8u, good), kroStatusError);
        // Fewer bytes than the block lacks are refused, and the refusal leaves it open, so the
        // call with all 15 still succeeds.
        for (const int32_t n : {14, -1, 15}) {
            length = n;
            EXPECT_EQ(krosEncodeLZ77StoredBlock_8u(&src, &length, &dst, &room, 0, s.get()),
                      n < 15 ? kroStatusBadSize : kroStatusOk);
        }
    });
}

TEST(LZ77State, CallersAccess) {
    forEachVariant([](int variant) {
        int32_t size = 0;
        // The sizes are fixed here, so a change to a state's layout that alters them has to be
        // entered below as well. Variant 0 has smaller states than the others.
        EXPECT_EQ(krosEncodeLZ77GetSize_8u(&size), kroStatusOk);
        EXPECT_EQ(size, variant ? 598948 : 598508);
        EXPECT_EQ(krosDecodeLZ77GetSize_8u(&size), kroStatusOk);
        EXPECT_EQ(size, variant ? 112896 : 105544);

        const State s = newEncoder(1);
        // Returns the position within the pairs and their length, which is the room while
        // searching and the number of pairs while coding.
        const auto mailbox = [&] {
            LZ77Pair *pairs;
            int32_t position, length;
            EXPECT_EQ(krosEncodeLZ77GetPairs_8u(&pairs, &position, &length, s.get()), kroStatusOk);
            return std::pair(position, length);
        };
        EXPECT_EQ(mailbox(), std::pair(0, 65280));
        LZ77Pair own[100];
        krosEncodeLZ77SetPairs_8u(own, 100, 65280, s.get());
        // At this change the position 100, up to which pairs have been found, becomes the length,
        // and the position returns to 0. The change back to searching opens the whole room of
        // 65280 again.
        krosEncodeLZ77SetStatus_8u(kroLZ77Coding, s.get());
        EXPECT_EQ(mailbox(), std::pair(0, 100));
        krosEncodeLZ77SetStatus_8u(kroLZ77Searching, s.get());
        EXPECT_EQ(mailbox(), std::pair(0, 65280));
        krosEncodeLZ77SetPairs_8u(own, 7, 50, s.get());
        EXPECT_EQ(mailbox(), std::pair(7, 50));

        const State decoder = newDecoder();
        int32_t status = -1;
        EXPECT_EQ(krosEncodeLZ77GetStatus_8u(&status, s.get()), kroStatusOk);
        EXPECT_EQ(status, kroLZ77Searching);
        // Any number is stored as it is, even -5, and stays until Init sets it to 0.
        EXPECT_EQ(krosDecodeLZ77SetStatus_8u(-5, decoder.get()), kroStatusOk);
        EXPECT_EQ(krosDecodeLZ77GetStatus_8u(&status, decoder.get()), kroStatusOk);
        EXPECT_EQ(status, -5);
        EXPECT_EQ(krosDecodeLZ77Init_8u(kroChecksumNone, decoder.get()), kroStatusOk);
        EXPECT_EQ(krosDecodeLZ77GetStatus_8u(&status, decoder.get()), kroStatusOk);
        EXPECT_EQ(status, 0);

        const uint8_t dictionary[3] = {};
        // This state has been in use, and a dictionary of 3 bytes is refused, while a new state
        // takes one. Two bytes are too few for a match and are accepted even here.
        EXPECT_EQ(krosEncodeLZ77SetDictionary_8u(dictionary, 3, s.get()), kroStatusError);
        EXPECT_EQ(krosEncodeLZ77SetDictionary_8u(dictionary, 2, s.get()), kroStatusOk);
        EXPECT_EQ(krosEncodeLZ77SetDictionary_8u(dictionary, -1, s.get()), kroStatusBadSize);
    });
}

// On 32 bits that is more than there are addresses.
TEST(LZ77State, AnyRoomForPairs) {
    forEachVariant([](int) {
        // Promises room for INT32_MAX pairs though the memory holds 10, so the data has to give
        // fewer than that. With 32-bit addresses, an end computed from dst.p and dst.left would
        // wrap around.
        const auto takes = [](const Bytes &data, int pairs, auto call) {
            Source<uint8_t> src(data, 0, data.size());
            Room<LZ77Pair> dst(10);
            dst.left = INT32_MAX;
            EXPECT_GE(call(&src.p, &src.left, &dst.p, &dst.left), kroStatusOk);
            EXPECT_EQ(src.left, 0);
            // The count has to go down by exactly the pairs found, so a coder that works with a
            // smaller room inside must not hand that one back.
            EXPECT_EQ(dst.left, INT32_MAX - pairs);
            EXPECT_EQ(dst.p - dst.memory.get(), pairs);
        };
        const State encoder = newEncoder(1), decoder = newDecoder();
        // A literal, a match of 7 and two literals, as in the test Pairs.
        takes(Bytes(10, 'a'), 4, [&](auto... p) { return krosEncodeLZ77_8u(p..., 0, encoder.get()); });
        takes(fromHex("4b 4c 02 41 00"), 3,
              [&](auto... p) { return krosDecodeLZ77FixedHuff_8u(p..., 0, decoder.get()); });
        // Each byte of a stored block becomes a literal of its own, here a and b.
        takes(fromHex("01 02 00 fd ff 61 62"), 2,
              [&](auto... p) { return krosDecodeLZ77StoredHuff_8u(p..., decoder.get()); });
    });
}

TEST(LZ77State, Arguments) {
    forEachVariant([](int) {
        const State encoder = newEncoder(1), decoder = newDecoder();
        LZ77State *const e = encoder.get(), *const d = decoder.get();
        uint8_t memory[10] = {}, *dst = memory, *noDst = nullptr;
        const uint8_t *src = memory, *noSrc = nullptr;
        LZ77Pair found[10] = {}, *pairs = found, *noPairs = nullptr;
        const LZ77Pair *in = found, *noIn = nullptr;
        int32_t some = 5, room = 5, none = 0, less = -1;
        KroHuffMode mode;
        // The calls run in order while the list is built, and the loop only compares their
        // results. A null pointer is reported even beside a length of 0. It also comes before the
        // phase: this encoder is still searching, where a block coder with good arguments returns
        // an error.
        for (const KroStatus status :
             {krosEncodeLZ77_8u(nullptr, &some, &pairs, &room, 0, e),
              krosEncodeLZ77_8u(&noSrc, &some, &pairs, &room, 0, e),
              krosEncodeLZ77_8u(&src, &some, &noPairs, &room, 0, e),
              krosEncodeLZ77SelectHuffMode_8u(nullptr, 0, &mode, e),
              krosEncodeLZ77FixedHuff_8u(&noIn, &some, &dst, &room, 0, e),
              krosEncodeLZ77StoredBlock_8u(&noSrc, &none, &dst, &room, 0, e),
              krosDecodeLZ77GetBlockType_8u(&noSrc, &none, &mode, d),
              krosDecodeLZ77FixedHuffFull_8u(&noSrc, &none, &dst, &room, 0, d),
              krosDecodeLZ77FixedHuff_8u(&noSrc, &some, &pairs, &room, 0, d),
              krosDecodeLZ77DynamicHuff_8u(&src, &some, &noPairs, &room, 0, d),
              krosDecodeLZ77StoredHuff_8u(&src, nullptr, &pairs, &room, d),
              krosDecodeLZ77_8u(&noIn, &some, &dst, &room, 0, d), krosDecodeLZ77_8u(&in, &some, &noDst, &room, 0, d),
              krosDecodeLZ77_8u(&in, &some, &dst, &room, 0, nullptr)})
            EXPECT_EQ(status, kroStatusNullPointer);
        // Each call has one negative length, for the source or for the room.
        for (const KroStatus status :
             {krosEncodeLZ77_8u(&src, &less, &pairs, &room, 0, e), krosEncodeLZ77_8u(&src, &some, &pairs, &less, 0, e),
              krosEncodeLZ77FixedHuff_8u(&in, &some, &dst, &less, 0, e),
              krosEncodeLZ77StoredBlock_8u(&src, &some, &dst, &less, 0, e),
              krosEncodeLZ77StoredBlock_8u(&src, &less, &dst, &room, 0, e),
              krosEncodeLZ77SelectHuffMode_8u(in, -1, &mode, e), krosDecodeLZ77GetBlockType_8u(&src, &less, &mode, d),
              krosDecodeLZ77DynamicHuffFull_8u(&src, &some, &dst, &less, 0, d),
              krosDecodeLZ77FixedHuff_8u(&src, &less, &pairs, &room, 0, d),
              krosDecodeLZ77_8u(&in, &less, &dst, &room, 0, d)})
            EXPECT_EQ(status, kroStatusBadSize);
        // A room of 0 is reported before a null destination, as the calls with noPairs and noDst
        // show, and also when there is no source left to work on.
        for (const KroStatus status : {krosEncodeLZ77_8u(&src, &none, &pairs, &none, 0, e),
                                       krosEncodeLZ77DynamicHuff_8u(&in, &some, &dst, &none, 0, e),
                                       krosEncodeLZ77StoredBlock_8u(&src, &some, &dst, &none, 0, e),
                                       krosDecodeLZ77FixedHuffFull_8u(&src, &some, &dst, &none, 0, d),
                                       krosDecodeLZ77DynamicHuff_8u(&src, &some, &noPairs, &none, 0, d),
                                       krosDecodeLZ77StoredBlock_8u(&src, &some, &dst, &none, d),
                                       krosDecodeLZ77_8u(&in, &some, &noDst, &none, 0, d)})
            EXPECT_EQ(status, kroStatusDestinationFull);
        // What is used up may be null.
        EXPECT_EQ(krosEncodeLZ77_8u(&noSrc, &none, &pairs, &room, 0, e), kroStatusOk);
        // Without input a decoder of blocks asks for more, while the search and the expansion of
        // pairs have nothing to do and return Ok.
        EXPECT_EQ(krosDecodeLZ77FixedHuff_8u(&noSrc, &none, &pairs, &room, 0, d), kroStatusNeedMoreInput);
        EXPECT_EQ(krosDecodeLZ77_8u(&noIn, &none, &dst, &room, 0, d), kroStatusOk);
        // None of the calls above, whether refused or without work, may have moved the caller's
        // pointers.
        EXPECT_TRUE(src == memory && dst == memory && pairs == found && in == found);
    });
}

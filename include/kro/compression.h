/* Lossless compression: deflate, Huffman, Burrows-Wheeler, run lengths, intervals. */
#ifndef KRO_COMPRESSION_H
#define KRO_COMPRESSION_H

#include "kro/types.h"

/* Library services, as in jpeg.h */
KRO_API KroStatus KRO_CALL krodcInit(void);
KRO_API KroStatus KRO_CALL krodcSetNumThreads(int32_t numThreads);
KRO_API KroStatus KRO_CALL krodcGetNumThreads(int32_t *pNumThreads);
KRO_API const LibVersionRecord *KRO_CALL krodcGetLibVersion(void);

/* States that the InitAlloc functions make and the Free functions release; null is allowed there. */
typedef struct LZ77State LZ77State;
typedef struct HuffState HuffState;
typedef struct GITState GITState;
typedef struct MTFState MTFState;

KRO_API void KRO_CALL krosLZ77Free_8u(LZ77State *pState);
KRO_API void KRO_CALL krosHuffFree_8u(HuffState *pState);
KRO_API void KRO_CALL krosGITFree_8u(GITState *pState);
KRO_API void KRO_CALL krosMTFFree_8u(MTFState *pState);

/* Deflate (RFC 1951)

   Encoding goes in two steps. krosEncodeLZ77_8u finds literals and matches in the source, the pairs; a coder writes
   them as a block. Decoding goes by blocks, to bytes at once or by way of pairs. Everything works in pieces of any
   size, down to single bytes. Calls move the pointers and lower the lengths that they get by reference.
   What they return:
      0   done: the source is used up, or a block ended that isn't the last
     32   the source ended; go on with more of it
     33   the destination is full; go on with more room, and with what is left of the source
     34   the last block ended; a decoder's source pointer then stands behind it, and its next call would begin a new
          stream there: stop, or Reset
     -2   a call out of order, a header of another block type, or a match that reaches back before the data
     -6   a negative length; pairs without a code; more pairs than the block has left, or less source than a stored one
          still needs; damaged data: start anew with Reset

   The headers of zlib and gzip files are up to the caller; krosEncodeLZ77Flush_8u writes what follows the data. */

/* A literal byte with distance 0, or a match: 3 to 258 bytes that repeat those 1 to 32768 before. */
typedef struct {
    uint16_t lengthOrLiteral, distance;
} LZ77Pair;

/* The types of blocks */
typedef int32_t KroHuffMode;
enum { kroHuffModeFixed = 0, kroHuffModeDynamic = 1, kroHuffModeStored = 2 };

/* What an encoder's call ends with: nothing; a point that decoders can find, where all bytes so far are written (sync),
   and behind which nothing refers back either (full); or the stream. Between blocks, sync and full do nothing: search
   without source and code an empty block for them. Stored blocks leave no mark there: decoders that seek such a point
   find the next one behind another block. */
enum { kroFlushNone = 0, kroFlushSync = 1, kroFlushFull = 2, kroFlushFinish = 3 };

/* What follows the data: nothing of use, Adler-32 (zlib), or CRC-32 and the length (gzip) */
enum { kroChecksumNone = 0, kroChecksumAdler32 = 1, kroChecksumCrc32 = 2 };

/* What an encoder is about to do */
enum { kroLZ77Ready = 0, kroLZ77Searching = 1, kroLZ77Coding = 2, kroLZ77Closing = 3 };

/* The encoder's state, in the caller's memory of GetSize bytes or allocated; krosLZ77Free_8u releases the latter. The
   size depends on the processor. The memory must begin at a multiple of 8, which the size itself need not be; a state
   can't be copied or moved. Levels are 0 (fast), 1 and 2 (small); any other counts as 1. Reset begins a new stream with
   the same settings; the status stays, so set kroLZ77Ready before a dictionary. */
KRO_API KroStatus KRO_CALL krosEncodeLZ77GetSize_8u(int32_t *pSize);
KRO_API KroStatus KRO_CALL krosEncodeLZ77Init_8u(int32_t level, int32_t checksumKind, LZ77State *pLZ77State);
KRO_API KroStatus KRO_CALL krosEncodeLZ77InitAlloc_8u(int32_t level, int32_t checksumKind, LZ77State **ppLZ77State);
KRO_API KroStatus KRO_CALL krosEncodeLZ77Reset_8u(LZ77State *pLZ77State);

/* A stream goes like this, with the same flush for the search and the coder:
     krosEncodeLZ77_8u            the pairs of a block
     krosEncodeLZ77SetStatus_8u   kroLZ77Coding: a block begins
     krosEncodeLZ77SelectHuffMode_8u, if the caller has no preference
     the coder of that type       until it returns 0, or 34 with kroFlushFinish once all of the source is searched
     krosEncodeLZ77SetStatus_8u   after the last block: kroLZ77Closing
     krosEncodeLZ77Flush_8u       the checksum

   The state has room for 65280 pairs, which GetPairs gives; any other array does as well. The coders don't use what is
   set here: it is a place for callers to keep a position and a length. Reset and kroLZ77Searching set them to 0 and
   65280, even for a smaller array of the caller; kroLZ77Coding makes the position the length, and 0 the position. */
KRO_API KroStatus KRO_CALL krosEncodeLZ77SetStatus_8u(int32_t status, LZ77State *pLZ77State);
KRO_API KroStatus KRO_CALL krosEncodeLZ77GetStatus_8u(int32_t *pStatus, const LZ77State *pLZ77State);
KRO_API KroStatus KRO_CALL krosEncodeLZ77GetPairs_8u(LZ77Pair **ppPairs, int32_t *pPairsPos, int32_t *pPairsLen,
                                                     const LZ77State *pLZ77State);
KRO_API KroStatus KRO_CALL krosEncodeLZ77SetPairs_8u(LZ77Pair *pPairs, int32_t pairsPos, int32_t pairsLen,
                                                     LZ77State *pLZ77State);

/* Bytes that both sides know before the stream begins; the last 32768 count, and fewer than 3 are ignored. -2 unless
   the status is kroLZ77Ready. */
KRO_API KroStatus KRO_CALL krosEncodeLZ77SetDictionary_8u(const uint8_t *pDict, int32_t dictLen, LZ77State *pLZ77State);

/* Finds pairs, at most *pPairCount. Matches never reach the last 2 or 3 bytes of a call's source: pass 64 KB or more at
   a time where you can. */
KRO_API KroStatus KRO_CALL krosEncodeLZ77_8u(const uint8_t **ppSrc, int32_t *pSrcLen, LZ77Pair **ppPairs,
                                             int32_t *pPairCount, int32_t flush, LZ77State *pLZ77State);

/* Names the block type that takes the least room for these pairs. It keeps to its answer, whatever the pairs, until the
   search goes on or the block is finished: one may ask before every call of a coder. */
KRO_API KroStatus KRO_CALL krosEncodeLZ77SelectHuffMode_8u(const LZ77Pair *pSrc, int32_t srcLen, KroHuffMode *pHuffMode,
                                                           LZ77State *pLZ77State);

/* Write a block of these pairs, all of which belong to its first call; the stored form takes the bytes that the pairs
   stand for. After 0 with kroFlushNone some of the output may still wait for the next block. Bytes of the destination
   behind those written may change. */
KRO_API KroStatus KRO_CALL krosEncodeLZ77FixedHuff_8u(const LZ77Pair **ppSrc, int32_t *pSrcLen, uint8_t **ppDst,
                                                      int32_t *pDstLen, int32_t flush, LZ77State *pLZ77State);
KRO_API KroStatus KRO_CALL krosEncodeLZ77DynamicHuff_8u(const LZ77Pair **ppSrc, int32_t *pSrcLen, uint8_t **ppDst,
                                                        int32_t *pDstLen, int32_t flush, LZ77State *pLZ77State);
KRO_API KroStatus KRO_CALL krosEncodeLZ77StoredBlock_8u(const uint8_t **ppSrc, int32_t *pSrcLen, uint8_t **ppDst,
                                                        int32_t *pDstLen, int32_t flush, LZ77State *pLZ77State);

/* Writes the 4 bytes of Adler-32, or 8 bytes: CRC-32, or zeros with kroChecksumNone, and the length of the source. Room
   that is used up to the last byte gives 33; the next call returns 0. -2: the status isn't kroLZ77Closing, the final
   block isn't coded, or the kind of checksum is another one. */
KRO_API KroStatus KRO_CALL krosEncodeLZ77Flush_8u(uint8_t **ppDst, int32_t *pDstLen, LZ77State *pLZ77State);

/* The decoder's state, as above. It computes no checksum and ignores its kind. CopyState copies everything to another
   state, which keeps its own array of pairs and gets as many of them as it has room for. */
KRO_API KroStatus KRO_CALL krosDecodeLZ77GetSize_8u(int32_t *pSize);
KRO_API KroStatus KRO_CALL krosDecodeLZ77Init_8u(int32_t checksumKind, LZ77State *pState);
KRO_API KroStatus KRO_CALL krosDecodeLZ77InitAlloc_8u(int32_t checksumKind, LZ77State **ppState);
KRO_API KroStatus KRO_CALL krosDecodeLZ77Reset_8u(LZ77State *pState);
KRO_API KroStatus KRO_CALL krosDecodeLZ77CopyState_8u(const LZ77State *pSrcState, LZ77State *pDstState);

/* Room for 8192 pairs, and a status of the caller's own; the decoders use neither. An array that was set has room
   for the greatest length that was set with it, at most 8192: Reset restores that, and CopyState may fill it. The state
   knows it by its address: before you set a smaller one at the same address, set another one or call Init. */
KRO_API KroStatus KRO_CALL krosDecodeLZ77GetPairs_8u(LZ77Pair **ppPairs, int32_t *pPairsPos, int32_t *pPairsLen,
                                                     const LZ77State *pState);
KRO_API KroStatus KRO_CALL krosDecodeLZ77SetPairs_8u(LZ77Pair *pPairs, int32_t pairsPos, int32_t pairsLen,
                                                     LZ77State *pState);
KRO_API KroStatus KRO_CALL krosDecodeLZ77GetStatus_8u(int32_t *pStatus, const LZ77State *pState);
KRO_API KroStatus KRO_CALL krosDecodeLZ77SetStatus_8u(int32_t status, LZ77State *pState);

/* The dictionary that the encoder had, right after Init or Reset. */
KRO_API KroStatus KRO_CALL krosDecodeLZ77SetDictionary_8u(const uint8_t *pDictionary, int32_t dictLen,
                                                          LZ77State *pState);

/* To bytes: ask for the type of the next block, and call its decoder until it returns 0 or 34. The type is known from
   the block's header on, so one may ask before every call. The destination need not go on where the last call's ended.
   33 says that the room is full, not that data is left: maybe only ends of blocks and empty blocks follow. Go on with a
   byte of room at least; 32 tells then if source is missing. flush is ignored. */
KRO_API KroStatus KRO_CALL krosDecodeLZ77GetBlockType_8u(const uint8_t **ppSrc, int32_t *pSrcLen,
                                                         KroHuffMode *pBlockType, LZ77State *pState);
KRO_API KroStatus KRO_CALL krosDecodeLZ77FixedHuffFull_8u(const uint8_t **ppSrc, int32_t *pSrcLen, uint8_t **ppDst,
                                                          int32_t *pDstLen, int32_t flush, LZ77State *pState);
KRO_API KroStatus KRO_CALL krosDecodeLZ77DynamicHuffFull_8u(const uint8_t **ppSrc, int32_t *pSrcLen, uint8_t **ppDst,
                                                            int32_t *pDstLen, int32_t flush, LZ77State *pState);
KRO_API KroStatus KRO_CALL krosDecodeLZ77StoredBlock_8u(const uint8_t **ppSrc, int32_t *pSrcLen, uint8_t **ppDst,
                                                        int32_t *pDstLen, LZ77State *pState);

/* To pairs: each decoder returns -2 for blocks of the other types, so that one can try them in turn. Don't ask for the
   type of stored blocks first. With kroFlushSync or kroFlushFull the first two skip everything up to the encoder's next
   point of either kind, and return 0 there, again and again until the state is reset. Then decoding goes on behind it:
   the way past damaged data. They know a point by its bytes 00 00 FF FF, which any block can also hold as data: errors
   or garbage follow then. Behind a sync point krosDecodeLZ77_8u returns -2 at the first match that reaches back before
   it: seek the next. */
KRO_API KroStatus KRO_CALL krosDecodeLZ77FixedHuff_8u(const uint8_t **ppSrc, int32_t *pSrcLen, LZ77Pair **ppDst,
                                                      int32_t *pDstLen, int32_t flush, LZ77State *pState);
KRO_API KroStatus KRO_CALL krosDecodeLZ77DynamicHuff_8u(const uint8_t **ppSrc, int32_t *pSrcLen, LZ77Pair **ppDst,
                                                        int32_t *pDstLen, int32_t flush, LZ77State *pState);
KRO_API KroStatus KRO_CALL krosDecodeLZ77StoredHuff_8u(const uint8_t **ppSrc, int32_t *pSrcLen, LZ77Pair **ppDst,
                                                       int32_t *pDstLen, LZ77State *pState);

/* Writes the bytes that pairs stand for. Once the final block is decoded, every call that uses up its pairs returns 34,
   not just the last one; calls with nothing to write return 0. 33 while part of a match waits for room, even when no
   pairs are left. flush is ignored. */
KRO_API KroStatus KRO_CALL krosDecodeLZ77_8u(const LZ77Pair **ppSrc, int32_t *pSrcLen, uint8_t **ppDst,
                                             int32_t *pDstLen, int32_t flush, LZ77State *pState);

/* Generic coders

   Streams and tables are bytes that may lie at any address; source and destination must not overlap unless a function
   allows it. */

/* Huffman codes for bytes, of 1 to 32 bits. Encoder and decoder make the same codes from the code lengths: a table of
   256 numbers by byte value, 0 for a value without a code.

   A state is made from how often each of the 256 values occurs, for encoding, or from code lengths, for either
   direction. It takes as many bytes as GetSize says, anywhere in the caller's memory. The Alloc forms allocate it; it
   must be freed even after an error, unless the pointer is null because memory was short, which also returns -8. Each
   stream starts with an initialised state, and a state serves one stream at a time.
   -197: no value occurs, a frequency is negative, or they add up to 2^31 or more.
   -198: a length outside 0..32, no codes at all, or codes that would begin alike.
   -199: a code would need more than 32 bits; use less extreme frequencies. */
KRO_API KroStatus KRO_CALL krosHuffGetSize_8u(int32_t *pSize);
KRO_API KroStatus KRO_CALL krosEncodeHuffInit_8u(const int32_t *pFreqTable, HuffState *pState);
KRO_API KroStatus KRO_CALL krosEncodeHuffInitAlloc_8u(const int32_t *pFreqTable, HuffState **ppState);
KRO_API KroStatus KRO_CALL krosDecodeHuffInit_8u(const int32_t *pLenTable, HuffState *pState);
KRO_API KroStatus KRO_CALL krosDecodeHuffInitAlloc_8u(const int32_t *pLenTable, HuffState **ppState);
KRO_API KroStatus KRO_CALL krosHuffGetLenCodeTable_8u(int32_t *pLenTable, const HuffState *pState);

/* Room for the codes of srcLen bytes, and for what srcLen bytes of codes decode to; either pointer may be null. A call
   of the encoder that continues a stream may need 3 bytes more. The second size is 8 times too large: an eighth of it
   and 1 byte are enough. -6: a size beyond 2^31 - 1; pass null for one that isn't needed. */
KRO_API KroStatus KRO_CALL krosHuffGetDstBuffSize_8u(const int32_t *pLenTable, int32_t srcLen, int32_t *pEncDstSize,
                                                     int32_t *pDecDstSize);

/* Encodes a piece of a stream. Writes whole groups of 4 bytes, stores their length, and keeps the remaining bits in the
   state; Final writes those, up to 4 bytes, the last one filled with 0 bits. The outputs of all calls make the stream.
   -198: a byte without a code; the state stays as it was before the call. */
KRO_API KroStatus KRO_CALL krosEncodeHuff_8u(const uint8_t *pSrc, int32_t srcLen, uint8_t *pDst, int32_t *pDstLen,
                                             HuffState *pState);
KRO_API KroStatus KRO_CALL krosEncodeHuffFinal_8u(uint8_t *pDst, int32_t *pDstLen, const HuffState *pState);

/* Decodes a piece of a stream. *pDstLen is the room, then the number of bytes written. The stream has no end mark:
   where there's room, the last byte's fill bits may decode to further bytes, so give the last call exactly the room
   that is still to come. A call stops without a warning when the room is full, and then source that it didn't need is
   lost: give the others room for all that their piece may hold.
   -2: bits that no code begins with; the state and *pDstLen stay as they were. */
KRO_API KroStatus KRO_CALL krosDecodeHuff_8u(const uint8_t *pSrc, int32_t srcLen, uint8_t *pDst, int32_t *pDstLen,
                                             HuffState *pState);

/* Single codes. Bit offsets are 0 to 7, from the highest bit of the first byte. The next code stands as many bits
   further as the value's code length says. Unless the offset is 0, the encoder keeps the first byte's bits around the
   code, whose own place must hold zeros. Those behind the code in other bytes become 0. -198: the value has no code.
   The decoder reads no further than the code; -2: no code begins like that. */
KRO_API KroStatus KRO_CALL krosEncodeHuffOne_8u(uint8_t value, uint8_t *pDst, int32_t dstBitOffset,
                                                const HuffState *pState);
KRO_API KroStatus KRO_CALL krosDecodeHuffOne_8u(const uint8_t *pSrc, int32_t srcBitOffset, uint8_t *pDst,
                                                const HuffState *pState);

/* Stores a table of code lengths in few bytes, never more than 256, and reads it back. The length is the room or what
   the source has, then what was written or used. -6: too little of it. -198: Pack was given a length outside 0..32. */
KRO_API KroStatus KRO_CALL krosHuffLenCodeTablePack_8u(const int32_t *pLenTable, uint8_t *pDst, int32_t *pDstLen);
KRO_API KroStatus KRO_CALL krosHuffLenCodeTableUnpack_8u(const uint8_t *pSrc, int32_t *pSrcLen, int32_t *pLenTable);

/* Burrows-Wheeler transform of blocks of 1 to 32768 bytes: the last byte of each rotation, in the order of the
   rotations, and the place of the block itself in that order, which the inverse needs. Both take a work area of the
   size that GetSize reports for the block, at any address. Only the forward transform may work in place. */
KRO_API KroStatus KRO_CALL krosBWTGetSize_SmallBlock_8u(int32_t blockLen, int32_t *pSize);
KRO_API KroStatus KRO_CALL krosBWTFwd_SmallBlock_8u(const uint8_t *pSrc, uint8_t *pDst, int32_t len, int32_t *pIndex,
                                                    uint8_t *pWork);
KRO_API KroStatus KRO_CALL krosBWTInv_SmallBlock_8u(const uint8_t *pSrc, uint8_t *pDst, int32_t len, int32_t index,
                                                    uint8_t *pWork);

/* A list of the 256 byte values in ascending order. No function takes it but krosMTFFree_8u. */
KRO_API KroStatus KRO_CALL krosMTFInitAlloc_8u(MTFState **ppState);

/* Run lengths. The pointer and the length of the source move past what was used; *pDstLen is the room, then the number
   of bytes written. 33: source is left, call again with more room. -6: no room, or for the first two no source. All of
   the room may be overwritten.

   Each call of the encoder writes a chunk, which must be decoded apart from others. The decoder needs up to 257 bytes
   of room to get any further. */
KRO_API KroStatus KRO_CALL krosEncodeRLE_8u(const uint8_t **ppSrc, int32_t *pSrcLen, uint8_t *pDst, int32_t *pDstLen);
KRO_API KroStatus KRO_CALL krosDecodeRLE_8u(const uint8_t **ppSrc, int32_t *pSrcLen, uint8_t *pDst, int32_t *pDstLen);

/* Undoes the first stage of bzip2, the last one for a decoder. The source must be a whole block, or what an earlier
   call left of it. Up to 259 bytes of room are needed to get any further. Also returns 33 when the last byte just fits:
   the next call, with an empty source, then returns 0. */
KRO_API KroStatus KRO_CALL krosDecodeRLE_BZ2_8u(const uint8_t **ppSrc, int32_t *pSrcLen, uint8_t *pDst,
                                                int32_t *pDstLen);

/* GIT, a generalised interval transform: codes a block by the distances between equal bytes, which suits the output of
   the Burrows-Wheeler transform.

   A state is made for one direction and serves any number of blocks. It takes as many bytes as GetSize says, about 256
   for each byte of the longest block, or is allocated. The encoder takes the longest block and the longest stream; a
   longest block below 4096 counts as 4096 with streams of up to 8192 bytes, whatever maxDstLen says, which status 33
   reports. The decoder takes the longest block of the encoder as maxLen, and the room of its destination.
   -6: a state of 2^31 bytes or more, which blocks from 8 MB on would need. When memory is short, the encoder's Alloc
   form returns -9, the decoder's -8 with a null pointer. */
KRO_API KroStatus KRO_CALL krosEncodeGITGetSize_8u(int32_t maxSrcLen, int32_t maxDstLen, int32_t *pSize);
KRO_API KroStatus KRO_CALL krosEncodeGITInit_8u(int32_t maxSrcLen, int32_t maxDstLen, GITState *pState);
KRO_API KroStatus KRO_CALL krosEncodeGITInitAlloc_8u(int32_t maxSrcLen, int32_t maxDstLen, GITState **ppState);
KRO_API KroStatus KRO_CALL krosDecodeGITGetSize_8u(int32_t maxLen, int32_t *pSize);
KRO_API KroStatus KRO_CALL krosDecodeGITInit_8u(int32_t maxDstLen, GITState *pState);
KRO_API KroStatus KRO_CALL krosDecodeGITInitAlloc_8u(int32_t maxLen, int32_t maxDstLen, GITState **ppState);

/* One block there and back, also in place. The destination has the room that the state was made for, and *pDstLen is
   only written. No stream is shorter than 1281 bytes. The decoder must get the encoder's strategy, since the stream
   doesn't tell it: 0 and 1 move frequent values to the front of the order, 2 to its end, 3 keeps the order and saves a
   little on short blocks, others keep it too.
   -6: the block, its stream or the decoded block is longer than the state allows, or a byte value comes after more than
   524,000 bytes without it, which in rare cases takes a code too long for the stream.
   -2, by chance also -6 or 0: a damaged stream, or the wrong strategy.
   -9: no memory for a copy of the stream, which the decoder needs where its buffers overlap. */
KRO_API KroStatus KRO_CALL krosEncodeGIT_8u(const uint8_t *pSrc, int32_t srcLen, uint8_t *pDst, int32_t *pDstLen,
                                            int32_t strategy, GITState *pState);
KRO_API KroStatus KRO_CALL krosDecodeGIT_8u(const uint8_t *pSrc, int32_t srcLen, uint8_t *pDst, int32_t *pDstLen,
                                            int32_t strategy, GITState *pState);

#endif

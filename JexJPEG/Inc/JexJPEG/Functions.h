// The flat interface of the library: functions over an opaque decoder or encoder handle.
//
// Every function answers a JexJPEGError: 0 is success. No exception leaves a function. A null
// handle is answered with eJexJPEGErrorInvalidArgument, as is a null pointer where one must be
// given.
//
// A handle is used by one thread at a time; different handles are independent. The functions return
// only after all work that they gave to the task scheduler has finished.
#pragma once

#include "JexJPEG/Records.h"

#include <cstdint>

struct JexJPEGDecoder;
struct JexJPEGEncoder;

// Initialisation is process-wide. The library keeps the hooks of the first call until it is
// terminated; blocks that it holds may still go back through them after that. Hosts may terminate
// it around every frame, so its threads stay: JexThreading::DestroyThreadPool ends them.
int32_t JexJPEGInitialize(const JexJPEGAllocatorHooks* hooks);
void JexJPEGTerminate();

namespace JexJPEG {

// Fills the descriptor with the library's own scheduler and returns it. Kind 0 runs tasks on one
// pool of threads for the whole process, kind 3 at once on the calling thread; other values above 4
// count as 0. The kinds 1, 2 and 4 have no workers: decoding with them fails.
JexJPEGTaskScheduler* MakeTaskScheduler(JexJPEGTaskScheduler* scheduler, uint32_t kind);

} // namespace JexJPEG

namespace JexThreading {

// The pool has a thread for each processor that the process may use, or as many as the cap. Only
// the first call with a cap other than 0 counts, and only for a pool made afterwards.
void SetMaxThreads(uint32_t cap);
// For the end of a host's session: ends every thread that the library has started, idle ones at
// once and the others after what is queued, and returns when they have ended. Decoders that are at
// work go on without them; the next one that needs the pool makes a new one. Not to be called from
// a task.
void DestroyThreadPool();

} // namespace JexThreading

// --- Creation ---------------------------------------------------------------------------------
// The records are copied. The warning handler and whatever a record's context points to must
// outlive the handle, as must the bytes of a memory source. A tolerant decoder asks the warning
// handler about recoverable problems; without a handler it accepts them. Creation parses nothing
// but the tables reader's stream. On failure *decoder is left as it was.

// Full size, no tables reader.
int32_t JexJPEGDecoderOptionsInit(JexJPEGDecoderOptions* options);

// The scale mode is 0, or for divisors (1, 1) one of the reduced sizes: 2 half, 3 a quarter, 5
// three quarters. Where the divisors ask for a resampled size it is ignored.
int32_t JexJPEGDecoderCreate(const JexJPEGReader* source, const JexJPEGDecoderOptions* options,
                             uint8_t tolerant, const JexJPEGWarningHandler* warningHandler,
                             JexJPEGDecoder** decoder, uint32_t scaleMode);
int32_t JexJPEGDecoderCreateFromMemory(const JexJPEGMemorySource* source,
                                       const JexJPEGDecoderOptions* options, uint8_t tolerant,
                                       const JexJPEGWarningHandler* warningHandler,
                                       JexJPEGDecoder** decoder);
// Reduced transforms: (2, 2) gives half the size, (4, 4) a quarter, (3, 4) three quarters. Decode
// with JexJPEGDecoderDecodeScaled and the same pair. The image info still reports the full size.
int32_t JexJPEGDecoderCreateFromMemoryScaled(const JexJPEGMemorySource* source,
                                             const JexJPEGDecoderOptions* options, uint8_t tolerant,
                                             const JexJPEGWarningHandler* warningHandler,
                                             JexJPEGDecoder** decoder, uint16_t first,
                                             uint16_t second);
// Asks the source for exactly the bytes that are needed.
int32_t JexJPEGDecoderCreateUnbuffered(const JexJPEGReader* source,
                                       const JexJPEGDecoderOptions* options, uint8_t tolerant,
                                       const JexJPEGWarningHandler* warningHandler,
                                       JexJPEGDecoder** decoder);

// Null is ignored.
void JexJPEGDecoderDestroy(JexJPEGDecoder* decoder);

// --- Settings and queries ---------------------------------------------------------------------

int32_t JexJPEGDecoderGetOptions(JexJPEGDecoder* decoder, JexJPEGDecodeOptions* options);
int32_t JexJPEGDecoderSetOptions(JexJPEGDecoder* decoder, const JexJPEGDecodeOptions* options);
int32_t JexJPEGDecoderSetColorType(JexJPEGDecoder* decoder, uint32_t colorType);
// Horizontal chroma upsampling by 2: 0 repeats samples, 211 interpolates linearly, 212 keeps edges.
int32_t JexJPEGDecoderSetUpsampling(JexJPEGDecoder* decoder, uint32_t mode);
// A larger image is refused with eJexJPEGErrorImageTooLarge before memory is allocated for it.
int32_t JexJPEGDecoderSetMaxDimensions(JexJPEGDecoder* decoder, uint32_t width, uint32_t height);
// Whether the reduced transforms serve the image's sampling and colour type. The answer is 0 even
// for a header that can't be read, which has no such path.
int32_t JexJPEGDecoderHasFastPath(JexJPEGDecoder* decoder, uint8_t* hasFastPath);
int32_t JexJPEGDecoderHasMoreRows(JexJPEGDecoder* decoder, uint8_t* hasMoreRows);
int32_t JexJPEGDecoderGetStripeInfo(JexJPEGDecoder* decoder, JexJPEGStripe* stripe);

// --- Header -----------------------------------------------------------------------------------
// The stream is parsed up to its first scan once; later calls report the same. The handler stays in
// use until another call replaces or (with null) removes it.

int32_t JexJPEGDecoderReadHeader(JexJPEGDecoder* decoder, const JexJPEGMetaDataHandler* handler,
                                 JexJPEGImageInfo* info);
int32_t JexJPEGDecoderReadHeaderAndTables(JexJPEGDecoder* decoder,
                                          const JexJPEGMetaDataHandler* handler,
                                          JexJPEGImageInfo* info, JexJPEGTables* tables);

// --- Decoding ---------------------------------------------------------------------------------
// The decode options need a task scheduler first, else eJexJPEGErrorInvalidTaskScheduler. A handle
// decodes its image once, whole or stripe by stripe.

int32_t JexJPEGDecoderDecode(JexJPEGDecoder* decoder, uint32_t colorType,
                             const JexJPEGPlaneLayout* layout);
// Row r of the reduced image goes to r row steps from the layout's first row. A decoder that was
// made for another size refuses the pair.
int32_t JexJPEGDecoderDecodeScaled(JexJPEGDecoder* decoder, uint32_t colorType,
                                   const JexJPEGPlaneLayout* layout, uint16_t first,
                                   uint16_t second);
int32_t JexJPEGDecoderDecodeToWriter(JexJPEGDecoder* decoder, uint32_t colorType,
                                     const JexJPEGTiledContentWriter* writer);
// The layout addresses the first row of the stripe that JexJPEGDecoderGetStripeInfo reports. After
// the last row it does nothing and answers 0; a decoder of a resampled size answers -108.
int32_t JexJPEGDecoderDecodeNextStripe(JexJPEGDecoder* decoder, const JexJPEGPlaneLayout* layout);

// --- Encoding ---------------------------------------------------------------------------------
// An encoder writes one image. Parameters, mode and segments of the caller's come first; then the
// image, in one call or in bands. Whatever can't be encoded is refused with
// eJexJPEGErrorInvalidArgument before the image's first byte. A failure after that is final: every
// later call that would go on with the stream reports it again. After the image's end the answer is
// eJexJPEGErrorWriteFailed to another image and eJexJPEGErrorImageEnded to more bytes.

// Quality 8, baseline, Huffman tables from a sample of the image.
int32_t JexJPEGEncoderParametersInit(JexJPEG::EncoderOptions* options);

// The records are copied; what the writer's context points to must outlive the handle. The variant
// is a JexJPEG::EncoderVariant. On failure *encoder is null.
int32_t JexJPEGEncoderCreate(const JexJPEGWriter* writer, const JexJPEG::EncoderOptions* options,
                             JexJPEGEncoder** encoder, uint32_t variant);
// Null is ignored.
void JexJPEGEncoderDestroy(JexJPEGEncoder* encoder);

// An image that has begun goes on with the parameters and the mode that it began with. A new
// encoder has no task scheduler and works on the calling thread; one with only some of its
// functions is answered with eJexJPEGErrorInvalidTaskScheduler.
int32_t JexJPEGEncoderGetParameters(JexJPEGEncoder* encoder,
                                    JexJPEG::EncoderParameters* parameters);
int32_t JexJPEGEncoderSetParameters(JexJPEGEncoder* encoder,
                                    const JexJPEG::EncoderParameters* parameters);
// The mode is a set of JexJPEG::EncoderMode; new encoders write bytes.
int32_t JexJPEGEncoderSetMode(JexJPEGEncoder* encoder, uint32_t mode);
// What was counted in place of being written; at most 2^32 - 1.
int32_t JexJPEGEncoderGetEncodedSize(JexJPEGEncoder* encoder, uint32_t* size);

// The next call that encodes rows shows them there as a decoder will see them. The planes begin
// with the first row that the call encodes, which JexJPEGEncoderGetBandInfo tells. CMYK of both
// kinds is shown as amounts of ink. Without kShowPreview the answer is eJexJPEGErrorNoPreview.
int32_t JexJPEGEncoderSetPreviewPlanes(JexJPEGEncoder* encoder, const JexJPEGPlaneLayout* planes);
int32_t JexJPEGEncoderSetPreviewTaskScheduler(JexJPEGEncoder* encoder,
                                              const JexJPEGTaskScheduler* scheduler);

// Before the image's frame header: whole segments, as they are or with their payload alone. By the
// second function an APP14 segment takes the place of the encoder's own.
int32_t JexJPEGEncoderWriteBytes(JexJPEGEncoder* encoder, const void* data, uint32_t size);
int32_t JexJPEGEncoderWriteMarkerSegment(JexJPEGEncoder* encoder,
                                         const JexJPEGMarkerSegment* segment);

// The whole image, from a reader or from planes in memory.
int32_t JexJPEGEncoderEncodeImage(JexJPEGEncoder* encoder, const JexJPEGImageInfo* info,
                                  const JexJPEGTiledContentReader* reader);
int32_t JexJPEGEncoderEncodeToMemory(JexJPEGEncoder* encoder, const JexJPEGImageInfo* info,
                                     const JexJPEGPlaneLayout* planes);

// Or bands of any height from top to bottom, the planes beginning with each band's first row. The
// image ends with its last row. A band whose firstColumn isn't 0 is refused when its firstRow isn't
// the next one. Sampled Huffman tables are replaced by preset ones.
int32_t JexJPEGEncoderBeginEncode(JexJPEGEncoder* encoder, const JexJPEGImageInfo* info);
int32_t JexJPEGEncoderEncodeFromContentReader(JexJPEGEncoder* encoder, JexJPEGStripe band,
                                              const JexJPEGPlaneLayout* planes);
// The rows that pushing this band will encode; the others wait for more.
int32_t JexJPEGEncoderGetBandInfo(JexJPEGEncoder* encoder, JexJPEGStripe band,
                                  JexJPEGStripe* encoded);

// Always eJexJPEGErrorNotImplemented.
int32_t JexJPEGEncodeFromTiles(const JexJPEGTiledContentReader* reader, const JexJPEGWriter* writer,
                               const JexJPEG::EncoderOptions* options);

// Conversions between pixel formats, and between the host's formats and those of codec engines.
// Results, addresses and row bytes as in Plexar/Copy.h: every conversion keeps the order of the
// rows in memory.
#pragma once

#include "Plexar/Format.h"
#include "quoncore/Export.h"

#include <cstdint>

// Between any two formats with a code; equal ones are copied. Planar pictures are one block laid
// out as Plexar_GetPlanarBuffers says, and their row bytes are those of the luma plane. Matrix,
// range, linear light and premultiplication follow the formats, as do primaries and curve of Rec.
// 2020 and PQ, where white is 100 cd/m2; a fourth sample that isn't alpha becomes white. Source and
// target must not overlap. `quality` is 4.
QUON_API int32_t Plexar_Convert(const void* from, int32_t fromRowBytes,
                                Plexar_PixelFormat fromFormat, void* to, int32_t toRowBytes,
                                Plexar_PixelFormat toFormat, int32_t width, int32_t height,
                                int32_t quality);

// A picture as it lies in memory: `pixels` is its first byte and the row bytes are positive.
struct Plexar_Picture {
    void* pixels;
    int32_t rowBytes;
    Plexar_PixelFormat format;
    int32_t width;
    int32_t height;
};

// A part of one picture into another. Coordinates count from the top left, whichever row comes
// first in memory. Nothing outside the part changes. Fails when the part isn't inside both
// pictures.
QUON_API int32_t Plexar_ConvertPart(const Plexar_Picture& from, int32_t fromX, int32_t fromY,
                                    const Plexar_Picture& to, int32_t toX, int32_t toY,
                                    int32_t width, int32_t height);

// Four 16-bit samples a pixel, between white at 65535 and white at 32768.
QUON_API int32_t Plexar_Scale16uBufferTo15uSIMD(const void* from, int32_t fromRowBytes, void* to,
                                                int32_t toRowBytes, int32_t width, int32_t height,
                                                bool); // may work in place; the flag has no effect
QUON_API int32_t Plexar_Convert_15u_To_16u_InPlace(void* pixels, int32_t rowBytes, int32_t width,
                                                   int32_t height);

// DNx. Its RGB is tight 16-bit B, G, R, A. Its Y'CbCr with alpha has three samples a pixel, of 8 or
// 16 bits: U Y A V Y A; an odd width ends with U Y A.
QUON_API int32_t Plexar_Convert_RGB_444_10u_To_DNxHD16u(const void* from, int32_t fromRowBytes,
                                                        void* to, int32_t width, int32_t height);
QUON_API int32_t Plexar_Convert_DNxHD16u_To_RGB_444_10u(const void* from, void* to,
                                                        int32_t toRowBytes, int32_t width,
                                                        int32_t height);
QUON_API int32_t Plexar_Convert_YUVA_4444_8u_To_DNx8u(const void* from, int32_t fromRowBytes,
                                                      void* to, int32_t toRowBytes, int32_t width,
                                                      int32_t height);
QUON_API int32_t Plexar_Convert_YUVA_4444_32f_To_DNx16u(const void* from, int32_t fromRowBytes,
                                                        void* to, int32_t toRowBytes, int32_t width,
                                                        int32_t height);
// To 8-bit VUYA from samples of one byte, to 32-bit float from samples of two.
QUON_API int32_t Plexar_DNX_Convert_DNxHR_To_VUYA_4444(const void* from, int32_t fromRowBytes,
                                                       void* to, int32_t toRowBytes, int32_t width,
                                                       int32_t height, int32_t bytesPerSample);

// JPEG 2000: ten bits in the low end of 16-bit words.
QUON_API int32_t Plexar_Convert_j2k_RGB_444_10u_To_10_Bits_Within_BGR16u(
    const void* from, int32_t fromRowBytes, void* to, int32_t toRowBytes, int32_t width,
    int32_t height);
QUON_API int32_t Plexar_Convert_j2k_V210_To_10_Bits_Within_UYVY16u(const void* from,
                                                                   int32_t fromRowBytes, void* to,
                                                                   int32_t toRowBytes,
                                                                   int32_t width, int32_t height);
// From 16 full bits.
QUON_API int32_t Plexar_Convert_j2k_BGR16u_To_RGB_444_10u(const void* from, int32_t fromRowBytes,
                                                          void* to, int32_t toRowBytes,
                                                          int32_t width, int32_t height);
// Planes Y, U, V of ten bits in 16-bit words. The last argument is 5.
QUON_API int32_t Plexar_ConvertW210toV210(const void* const planes[3], const int32_t rowBytes[3],
                                          int32_t width, int32_t height, void* to,
                                          int32_t toRowBytes, int32_t);
// Chroma less 0.5.
QUON_API int32_t Plexar_Convert_j2k_UYVY_422_32f_Offset_In_Place(void* pixels, int32_t rowBytes,
                                                                 int32_t width, int32_t height);
// Digital cinema's X'Y'Z' to Rec. 709.
QUON_API int32_t Plexar_Convert_j2k_ZYXx_32f_To_BGRX_32f_In_Place(void* pixels, int32_t rowBytes,
                                                                  int32_t width, int32_t height);

// ProRes. The decoder's 16-bit samples are video range; its ten bits lie in the low end of words.
QUON_API int32_t ReverseSamplesIn4444Pixel8u(const void* from, int32_t fromRowBytes, void* to,
                                             int32_t toRowBytes, int32_t width,
                                             int32_t height); // may work in place
// Both pixels of a pair get its chroma, and opaque alpha.
QUON_API int32_t Plexar_Convert_UYVY_422_8u_To_VUYA_4444_8u(const void* from, int32_t fromRowBytes,
                                                            void* to, int32_t toRowBytes,
                                                            int32_t width, int32_t height);
QUON_API int32_t Plexar_ConvertUYVY_422_10uToV210_422_10u(const void* from, int32_t fromRowBytes,
                                                          void* to, int32_t toRowBytes,
                                                          int32_t width, int32_t height);
QUON_API int32_t Plexar_Convert_UYVY_422_16u_To_UYVY_422_32f(const void* from, int32_t fromRowBytes,
                                                             void* to, int32_t toRowBytes,
                                                             int32_t width, int32_t height);
// Without alpha the fourth sample becomes 1.
QUON_API int32_t Plexar_Convert_AYUV_4444_16u_To_VUYA_4444_32f(const void* from,
                                                               int32_t fromRowBytes, void* to,
                                                               int32_t toRowBytes, int32_t width,
                                                               int32_t height, bool alpha);

// Canon RAW. Its SDK gives tight R, G, B bytes, or 16-bit words A, R, G, B. The floats keep the
// light above white; with `isCanonLog3` they turn from that curve to Rec. 709's, else none changes.
QUON_API int32_t Plexar_ConvertRGB_444_8uToBGRA_4444_8u(const void* from, int32_t fromRowBytes,
                                                        void* to, int32_t toRowBytes, int32_t width,
                                                        int32_t height);
QUON_API int32_t Plexar_Convert_16uARGB_To_32fBGRX_Remove_CanonLog3_Apply_709(
    const void* from, int32_t fromRowBytes, void* to, int32_t toRowBytes, int32_t width,
    int32_t height, bool isCanonLog3);

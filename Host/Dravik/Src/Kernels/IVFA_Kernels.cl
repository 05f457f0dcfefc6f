R"OpenCL(
// Pictures between surfaces and host memory. A surface's samples are read as whole numbers, and a
// chroma pair as one, U in the lower half. A wide sample has 16 bits, the others 8.
//
// A work item has two by two pixels, or two side by side in 4:2:2. Of odd sizes the last chroma
// pair and row are whole ones, and rows in the buffer are long enough for them.

constant sampler_t kPixels = CLK_NORMALIZED_COORDS_FALSE | CLK_ADDRESS_CLAMP_TO_EDGE |
                             CLK_FILTER_NEAREST;

uint Read(read_only image2d_t image, int x, int y) {
    return read_imageui(image, kPixels, (int2)(x, y)).x;
}

uint AverageOf(uint first, uint second) {
    return (first + second + 1) / 2;
}

uint AverageOfPairs(uint first, uint second, bool isWide) {
    const uint bits = isWide ? 16 : 8;
    const uint lower = (1u << bits) - 1;
    return AverageOf(first & lower, second & lower) |
           AverageOf(first >> bits, second >> bits) << bits;
}

void StoreSample(global uchar* row, int index, uint sample, bool isWide) {
    if (isWide)
        ((global ushort*)row)[index] = (ushort)sample;
    else
        row[index] = (uchar)sample;
}

void StorePair(global uchar* row, int index, uint pair, bool isWide) {
    StoreSample(row, 2 * index, pair, isWide);
    StoreSample(row, 2 * index + 1, pair >> (isWide ? 16 : 8), isWide);
}

void CopyToBuffer(read_only image2d_t luma, read_only image2d_t chroma, global uchar* frame,
                  int width, int height, int step, int chromaOffset, bool isWide) {
    const int column = get_global_id(0), row = get_global_id(1);
    for (int y = 2 * row; y < min(2 * row + 2, height); ++y)
        for (int x = 2 * column; x < min(2 * column + 2, width); ++x)
            StoreSample(frame + (size_t)y * step, x, Read(luma, x, y), isWide);
    StorePair(frame + chromaOffset + (size_t)row * step, column, Read(chroma, column, row), isWide);
}

// Every other row, and of that the average of two samples: what the processor's copy does as well.
void CopyHalfToBuffer(read_only image2d_t luma, read_only image2d_t chroma, global uchar* frame,
                      int width, int height, int step, int chromaOffset, bool isWide) {
    const int column = get_global_id(0), row = get_global_id(1);
    for (int y = 2 * row; y < min(2 * row + 2, height); ++y)
        for (int x = 2 * column; x < min(2 * column + 2, width); ++x)
            StoreSample(frame + (size_t)y * step, x,
                        AverageOf(Read(luma, 2 * x, 2 * y), Read(luma, 2 * x + 1, 2 * y)), isWide);
    // The surface has as many pairs as the frame has pixels.
    const uint first = Read(chroma, 2 * column, 2 * row);
    const uint second = Read(chroma, min(2 * column + 1, width - 1), 2 * row);
    StorePair(frame + chromaOffset + (size_t)row * step, column,
              AverageOfPairs(first, second, isWide), isWide);
}

kernel void CopyImageToBufferKernel(read_only image2d_t luma, read_only image2d_t chroma,
                                    global uchar* frame, int width, int height, int step,
                                    int chromaOffset) {
    CopyToBuffer(luma, chroma, frame, width, height, step, chromaOffset, false);
}

kernel void CopyImageToP010BufferKernel(read_only image2d_t luma, read_only image2d_t chroma,
                                        global uchar* frame, int width, int height, int step,
                                        int chromaOffset) {
    CopyToBuffer(luma, chroma, frame, width, height, step, chromaOffset, true);
}

kernel void CopyImageToBufferKernel_HalfRes_2x2(read_only image2d_t luma,
                                                read_only image2d_t chroma, global uchar* frame,
                                                int width, int height, int step,
                                                int chromaOffset) {
    CopyHalfToBuffer(luma, chroma, frame, width, height, step, chromaOffset, false);
}

kernel void CopyImageToP010Buffer_HalfRes_2x2(read_only image2d_t luma, read_only image2d_t chroma,
                                              global uchar* frame, int width, int height, int step,
                                              int chromaOffset) {
    CopyHalfToBuffer(luma, chroma, frame, width, height, step, chromaOffset, true);
}

// Y210: the words of two pixels are Y, U, Y, V.

kernel void CopyY210ImageToBufferKernel(read_only image2d_t image, global uchar* frame, int width,
                                        int height, int step) {
    const int column = get_global_id(0), row = get_global_id(1);
    const uint4 pixels = read_imageui(image, kPixels, (int2)(column, row));
    vstore4(convert_ushort4(pixels), column, (global ushort*)(frame + (size_t)row * step));
}

kernel void CopyY210ImageToBufferKernel_HalfRes(read_only image2d_t image, global uchar* frame,
                                                int width, int height, int step) {
    const int column = get_global_id(0), row = get_global_id(1);
    const uint4 first = read_imageui(image, kPixels, (int2)(2 * column, 2 * row));
    const uint4 second =
        read_imageui(image, kPixels, (int2)(min(2 * column + 1, width - 1), 2 * row));
    // The upper 10 bits of a word count, so that half a step is 32.
    const uint4 average = ((uint4)(first.x, first.y, second.x, first.w) +
                           (uint4)(first.z, second.y, second.z, second.w) + 64) / 2;
    vstore4(convert_ushort4_sat(average), column, (global ushort*)(frame + (size_t)row * step));
}

void CopyToImages(write_only image2d_t luma, write_only image2d_t chroma,
                  global const uchar* frame, int step, long chromaOffset, bool isWide) {
    const int column = get_global_id(0), row = get_global_id(1);
    const int right = min(2 * column + 2, get_image_width(luma));
    const int bottom = min(2 * row + 2, min((int)(chromaOffset / step), get_image_height(luma)));
    for (int y = 2 * row; y < bottom; ++y) {
        global const uchar* source = frame + (size_t)y * step;
        for (int x = 2 * column; x < right; ++x) {
            const uint sample = isWide ? ((global const ushort*)source)[x] : source[x];
            write_imageui(luma, (int2)(x, y), (uint4)(sample, 0, 0, 0));
        }
    }
    global const uchar* source = frame + chromaOffset + (size_t)row * step;
    const uint pair = isWide ? upsample(((global const ushort*)source)[2 * column + 1],
                                        ((global const ushort*)source)[2 * column])
                             : upsample(source[2 * column + 1], source[2 * column]);
    write_imageui(chroma, (int2)(column, row), (uint4)(pair, 0, 0, 0));
}

kernel void CopyBiPlanarBufferToBiPlanarImage_8u(write_only image2d_t luma,
                                                 write_only image2d_t chroma,
                                                 global const uchar* frame, int step,
                                                 long chromaOffset) {
    CopyToImages(luma, chroma, frame, step, chromaOffset, false);
}

kernel void CopyBiPlanarBufferToBiPlanarImage_16u(write_only image2d_t luma,
                                                  write_only image2d_t chroma,
                                                  global const uchar* frame, int step,
                                                  long chromaOffset) {
    CopyToImages(luma, chroma, frame, step, chromaOffset, true);
}

// For measurements: reads everything, and stores something only where a word has a value that
// nobody writes.
kernel void IVFA_BM_ReadBufferKernel(global const uint4* memory, global uint* result) {
    const uint4 words = memory[get_global_id(0)];
    if ((words.x ^ words.y ^ words.z ^ words.w) == 0x5EA4C4ED)
        result[get_global_id(0) % 1024] = words.x;
}
)OpenCL"

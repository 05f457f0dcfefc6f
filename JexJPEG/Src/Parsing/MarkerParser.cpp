#include "Parsing/MarkerParser.h"

#include "Core/Exceptions.h"
#include "Syntax/Markers.h"

#include <algorithm>

namespace JexJPEG::Impl {

namespace {

constexpr uint32_t kMaxScans = 100;

// A stuffed zero or restart marker, left over from entropy-coded data.
bool IsDataRemnant(uint8_t marker) {
    return marker == 0 || (marker >= kRST0 && marker <= kRST7);
}

// Lossless, hierarchical or arithmetic-coded.
bool IsUnsupportedFrame(uint8_t marker) {
    return marker > kSOF2 && marker <= kSOF15 && marker != kDHT && marker != kJPG && marker != kDAC;
}

} // namespace

bool MarkerParser::ReadMarkers() {
    if (!mStarted && !PassStartOfImage())
        return false;
    while (!mEnded) {
        const std::optional<uint8_t> marker = FindNextMarker();
        const Next next = marker ? ReadSegment(*marker) : Next::End;
        if (next == Next::ScanData)
            return true;
        mEnded = next == Next::End;
    }
    return false;
}

bool MarkerParser::PassStartOfImage() {
    std::optional<uint8_t> marker;
    do {
        marker = FindNextMarker();
        if (!marker)
            return false;
    } while (*marker != kSOI);
    mStarted = true;
    mContent->OnStartOfImage();
    return true;
}

void MarkerParser::PassEndOfImage() {
    while (!mEnded && mReader.Ensure(2)) {
        const uint8_t code = mReader.Window()[0] == 0xFF ? mReader.PeekSecondByte() : 0;
        if (IsDataRemnant(code) || code == 0xFF) {
            mReader.DropByte();
            continue;
        }
        if (code == kEOI)
            mReader.DropTwoBytes();
        mEnded = true;
    }
}

void MarkerParser::ReadTables() {
    mTablesOnly = true;
    std::optional<uint8_t> marker;
    do {
        marker = FindNextMarker();
    } while (marker && (*marker == kSOI || ReadSegment(*marker) != Next::End));
}

// Whatever stands between segments is passed over, as are fill bytes before the marker's code.
std::optional<uint8_t> MarkerParser::FindNextMarker() {
    uint8_t previous = 0;
    while (mReader.Ensure(1)) {
        const uint8_t byte = mReader.ReadByte();
        if (previous == 0xFF && byte != 0xFF)
            return byte;
        previous = byte;
    }
    return std::nullopt;
}

MarkerParser::Next MarkerParser::ReadSegment(uint8_t marker) {
    if (IsDataRemnant(marker))
        return Next::Marker;
    if (marker == kSOI)
        ThrowError(eJexJPEGErrorNoScanData);
    if (marker == kEOI) {
        mContent->OnEndOfImage();
        return Next::End;
    }
    if (const std::optional<uint32_t> length = OpenSegment())
        return DispatchSegment(marker, *length);
    if (mTablesOnly || !mRecovery.Accepts(eJexJPEGErrorDataEndsEarly))
        ThrowError(eJexJPEGErrorDataEndsEarly);
    return Next::End;
}

MarkerParser::Next MarkerParser::DispatchSegment(uint8_t marker, uint32_t length) {
    if (marker == kDHT) {
        ReadDHT(ReadPayload(length), mStream, *mContent);
    } else if (marker == kDQT) {
        ReadDQT(ReadPayload(length), mStream, *mContent);
    } else if (mTablesOnly) {
        mReader.Skip(length);
    } else if (marker >= kSOF0 && marker <= kSOF2) {
        ReadFrameHeader(marker, length);
    } else if (IsUnsupportedFrame(marker)) {
        return Next::End;
    } else if (marker == kSOS) {
        ReadScanHeader(length);
        return Next::ScanData;
    } else if (marker == kDRI) {
        ReadDRI(ReadPayload(length), mStream);
        mContent->OnRestartInterval(mStream.restartInterval);
    } else if (marker >= kAPP0 && marker <= kAPP15) {
        ReadApplicationSegment(marker - kAPP0, length);
    } else {
        mReader.Skip(length);
    }
    return Next::Marker;
}

void MarkerParser::ReadFrameHeader(uint8_t marker, uint32_t length) {
    constexpr FrameType kTypes[] = {FrameType::Baseline, FrameType::Extended,
                                    FrameType::Progressive};
    ReadSOF(ReadPayload(length), kTypes[marker - kSOF0], mStream);
    mContent->OnFrameHeader(mStream.frame);
    if (const int32_t code = mContent->GetAbortCode())
        ThrowError(code);
}

void MarkerParser::ReadScanHeader(uint32_t length) {
    if (mStream.scanCount == kMaxScans)
        ThrowError(eJexJPEGErrorTooManyScans);
    ++mStream.scanCount;
    ReadSOS(ReadPayload(length), mStream);
    mContent->OnScanHeader(mStream.scan);
}

void MarkerParser::ReadApplicationSegment(uint8_t number, uint32_t length) {
    JexJPEGSegmentRequest request = {nullptr, uint16_t(length), number};
    if (mMetaData && mMetaData->begin)
        mMetaData->begin(mMetaData->context, number, length, &request);
    constexpr uint8_t kColorTransform = 14;
    if (!request.buffer && number != kColorTransform) {
        mReader.Skip(length);
        return;
    }

    const uint32_t wanted = request.buffer ? std::min<uint32_t>(request.length, length) : 0;
    const auto deliver = [&](bool succeeded) {
        if (request.buffer && mMetaData->data)
            mMetaData->data(mMetaData->context, request.appNumber, wanted, request.buffer,
                            succeeded);
    };
    SegmentPayload payload;
    try {
        payload = ReadPayload(length);
    } catch (const Exception&) {
        deliver(false); // the handler's buffer is in its hands again
        throw;
    }
    std::copy_n(payload.begin(), wanted, static_cast<uint8_t*>(request.buffer));
    deliver(true);
    if (number == kColorTransform)
        ReadAPP14(payload, mStream);
}

std::optional<uint32_t> MarkerParser::OpenSegment() {
    if (!mReader.Ensure(2))
        return std::nullopt;
    // The length counts its own two bytes. One below 2 wraps, and so asks for more than most files
    // have left.
    const uint16_t length = uint16_t(mReader.ReadU16() - 2);
    return mReader.Ensure(length) ? std::optional<uint32_t>(length) : std::nullopt;
}

SegmentPayload MarkerParser::ReadPayload(uint32_t length) {
    if (mPayload.size() < length)
        mPayload = DataArray<uint8_t>(length);
    mReader.Read(mPayload.data(), length);
    return mPayload.span().first(length);
}

bool FindStartOfImage(std::span<const uint8_t>& bytes) {
    constexpr uint8_t kStart[] = {0xFF, kSOI};
    const auto found =
        std::search(bytes.begin(), bytes.end(), std::begin(kStart), std::end(kStart));
    if (found == bytes.end())
        return false;
    bytes = {found + std::size(kStart), bytes.end()};
    return true;
}

} // namespace JexJPEG::Impl

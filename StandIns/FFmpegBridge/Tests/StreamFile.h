// Streams in files, and what FFmpeg's own programs say about them.
#pragma once

#include "FFmpegBridge/VideoEncoder.h"

#include <map>
#include <string>
#include <vector>

// A name in a folder of its own that goes with the object.
class TemporaryFolder {
public:
    TemporaryFolder();
    ~TemporaryFolder();
    std::string operator/(const std::string& name) const { return mPath + "/" + name; }

private:
    std::string mPath;
};

class StreamFile {
public:
    StreamFile(FFmpegBridge::VideoCodec codec, const std::vector<uint8_t>& stream);

    const std::string& Path() const { return mPath; }

    // `entries` as ffprobe's -show_entries takes them, of the stream and of its first picture.
    std::map<std::string, std::string> Probe(const std::string& entries) const;
    // All fields of the headers up to the second picture, the last value of each.
    std::map<std::string, std::string> TraceHeaders() const;
    // Each picture in display order, one after the other, in this layout.
    std::vector<uint8_t> Decode(const std::string& pixelFormat) const;

private:
    TemporaryFolder mFolder;
    std::string mPath;
};

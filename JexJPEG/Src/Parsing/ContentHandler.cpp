#include "Parsing/ContentHandler.h"

namespace JexJPEG::Impl {

DefaultDecodeContentHandler& DefaultDecodeContentHandler::Instance() {
    static auto& instance = *::new DefaultDecodeContentHandler; // decodes may outlive statics
    return instance;
}

} // namespace JexJPEG::Impl

#include "Parsing/ContentHandler.h"

namespace JexJPEG::Impl {

DefaultDecodeContentHandler& DefaultDecodeContentHandler::Instance() {
    static constinit DefaultDecodeContentHandler instance;
    return instance;
}

} // namespace JexJPEG::Impl

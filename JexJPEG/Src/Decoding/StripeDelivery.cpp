#include "Decoding/StripeDelivery.h"

#include "Core/Exceptions.h"
#include "Core/PlaneLayout.h"

#include <algorithm>

namespace JexJPEG::Impl {

JexJPEGStripe StripeDelivery::StripeAt(uint32_t firstRow, uint32_t mcuRows) const {
    const uint32_t endRow = firstRow + mcuRows * 8 * output.frame->maxVertical;
    const uint32_t first = std::min(output.Scaled(firstRow), output.Height());
    const uint32_t end = std::min(output.Scaled(endRow), output.Height());
    return {uint16_t(first), 0, uint16_t(end - first), uint16_t(output.Width())};
}

void StripeDelivery::UsePlanes(const JexJPEGPlaneLayout& planes) {
    output.planes = planes;
    uint32_t planeCount = request.componentCount;
    if (output.delivery == Delivery::Samples) {
        output.convert = ChooseRowConverter(request);
        planeCount = PlaneCount(request.colorType, request.componentCount);
    }
    if (output.delivery != Delivery::Nothing && !HasPlanes(planes, planeCount))
        ThrowInvalidArgument();
}

void StripeDelivery::Begin(const JexJPEGStripe& stripe) {
    JexJPEGPlaneLayout planes = output.planes;
    writer.Tile(stripe, planes);
    UsePlanes(planes);
}

void StripeDelivery::End(const JexJPEGStripe& stripe, uint32_t mcuRows) {
    rowsDelivered += mcuRows * 8 * output.frame->maxVertical;
    writer.TileDone(stripe, output.planes);
}

} // namespace JexJPEG::Impl

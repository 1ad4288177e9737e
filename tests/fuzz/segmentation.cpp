// The input is a frame that the adapter shall divide into TCP segments. The headers that are found must be inside the
// frame.
#include "formats/frames/segmentation.h"
#include "target.h"

void fuzz(formats::bytes frame) {
    const formats::segment_headers headers = formats::find_segment_headers(frame);
    require(headers.fault || (headers.length <= frame.size() && headers.length % 2 == 0));
}

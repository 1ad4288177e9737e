// The input is the text of a frame. The result must not be longer than the length that the text states.
#include "formats/frames/packet_log.h"
#include "target.h"

void fuzz(formats::bytes data) {
    const formats::packet_log log = formats::read_packet_log(formats::text_in(data));
    require(log.start.size() <= log.length);
}

// A packet log never gives more bytes than it announces.
#include "formats/frames/packet_log.h"
#include "target.h"

void fuzz(formats::bytes data) {
    const formats::packet_log log = formats::read_packet_log(formats::text_in(data));
    require(log.start.size() <= log.length);
}

// The input is a received frame. The decoder must not read outside it, whatever lengths its headers state.
#include "formats/frames/decode.h"
#include "formats/frames/dump.h"
#include "target.h"

void fuzz(formats::bytes data) {
    const formats::l2_decoded_frame found = formats::l2_main_decode_frame(data);
    size_t size = std::min<size_t>(found.l2.kind->length, data.size());
    for (const formats::bytes part : {found.arp, found.control, found.ipv4, found.ip_options, found.ipv6, found.tcp,
                                      found.tcp_options, found.udp, found.payload})
        size += part.size();
    require(size == data.size());
    formats::l2_dump_frame(data);
}

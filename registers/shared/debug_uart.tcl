# The debug UART of a processor complex.

bits 0x00 DBU_CMD 3 {
    0:0 DBU_ENABLE      {Always reads 1: the block cannot be disabled}
    1:1 DBU_RX_ERROR    {A byte was received with a framing error. Write 1 to clear.}
    2:2 DBU_RX_OVERFLOW {Receive overflow. Write 1 to clear.}
}
bits 0x04 DBU_STATUS 2 {
    0:0 DBU_RXDATA_VALID    {Receive data is valid; clears when DBU_RXDATA is read}
    1:1 DBU_TXDATA_OCCUPIED {The byte written to DBU_TXDATA has not left yet}
}
bits 0x08 DBU_CONFIG 3 {
    0:0 DBU_TIMING_OVERRIDE {Takes the timing from DBU_TIMING}
    1:1 DBU_DEBUGSM_ENABLE  {A state machine answers received characters with GRC master transactions}
    2:2 DBU_CRLF_ENABLE     {Every line feed goes out preceded by a carriage return}
}
bits 0x0c DBU_TIMING 32 {
    15:0  DBU_FB_SMPL_OFFSET {Core clock cycles from the falling edge to the sampling of the start bit. The default 0x28B results in 19200 baud operation with CK25 at 25 MHz.}
    31:16 DBU_BIT_INTERVAL   {Core clock cycles between bits. The default 0x516 results in 19200 baud operation with CK25 at 25 MHz.}
}
bits 0x10 DBU_RXDATA 9 {
    7:0 DBU_RXDATA_VALUE {Received byte}
    8:8 DBU_RXDATA_ERROR {The byte was received in error}
}
bits 0x14 DBU_TXDATA 8 {7:0 DBU_TXDATA_VALUE {Byte to be sent; poll DBU_TXDATA_OCCUPIED first}}

@echo -off
# Gives a board its firmware, new addresses and a serial number. Then tests the board.
tdwxmt -fnvm board.pkg -fmac MACID.TXT -stride 2 -sn -vpd -none -log LOG.TXT
if %lasterror% == 0x0 then
  check
else
  echo BAD BOARD
endif

@echo -off
# Gives a board its firmware, and the addresses and the serial number of its label. Then tests the board.
tdwxmt -fnvm board.pkg -m -autom -stride 2 -sn -vpd -none -log LOG.TXT
if %lasterror% == 0x0 then
  check
else
  echo BAD BOARD
endif

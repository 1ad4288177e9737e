@echo -off
# Tests a board. The option -vpd writes nothing here, but with -vpd the tool also checks the contents of the NVRAM.
tdwxmt -I 1 -vpd -log LOG.TXT
if %lasterror% == 0x0 then
  tdwxmt -sysop -no_swap -log LOG.TXT
endif
if %lasterror% == 0x0 then
  tdwxsh < label.tcl
else
  echo BAD BOARD
endif

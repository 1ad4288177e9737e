@echo -off
for %i run (9 0)
  if exist fs%i:\label.tcl then
    fs%i:
  endif
endfor
echo Type new for a new board, check for a board with a label, or old for a repaired board with a label.

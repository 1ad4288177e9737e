@echo -off
fs0:
echo Type new for a new board, check for a board with a label, or old for a repaired board with a label.

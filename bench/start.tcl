# The tool looks for this file when it starts: without it, it works as the firmware re-programming front end.

# Makes the file HEADER a string literal in the file OUTPUT.
file(READ ${HEADER} text)
file(WRITE ${OUTPUT} "R\"header(${text})header\"\n")

# Writes to OUTPUT one SHA-256 of the files INPUTS, as 32 hexadecimal numbers.

foreach(input IN LISTS INPUTS)
    file(SHA256 "${input}" digest)
    string(APPEND digests "${digest}")
endforeach()
string(SHA256 digest "${digests}")
string(REGEX REPLACE "(..)" "\\1 " numbers "${digest}")
file(WRITE "${OUTPUT}" "${numbers}\n")

    .section .rodata
    .global sorvela_embedded_data
    .balign 16
sorvela_embedded_data:
    .incbin "embedded_data.bin"
    .byte 0
    .section .note.GNU-stack,"",%progbits

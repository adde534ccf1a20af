    .section .rodata
    .global sorvela_onboarding_deck, sorvela_onboarding_deck_end
    .global sorvela_onboarding_thumbnails, sorvela_onboarding_thumbnails_end
sorvela_onboarding_deck:
    .incbin "deck.sorvela"
sorvela_onboarding_deck_end:
    .byte 0
sorvela_onboarding_thumbnails:
    .incbin "thumbnails.json"
sorvela_onboarding_thumbnails_end:
    .byte 0
    .section .note.GNU-stack,"",%progbits

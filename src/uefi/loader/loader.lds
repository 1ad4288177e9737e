/* The layout of the loader's file. It isn't linked with anything else, and all its code works at any address. */
ENTRY(efi_main)
SECTIONS
{
    . = 0x1000;
    .text : { *(.text*) }
    . = ALIGN(4096);
    .rodata : { *(.rodata*) }
    . = ALIGN(4096);
    .data : { *(.data*) *(.bss*) }
    . = ALIGN(4096);
    .reloc : { *(.reloc) } /* Without this section, the firmware would load the file only at address 0. */

    /* What follows isn't copied to the EFI file. */
    .rela : { *(.rela*) }
    ASSERT(SIZEOF(.rela) == 0, "The loader must not have pointers in its data, because nobody would adjust them.")
}

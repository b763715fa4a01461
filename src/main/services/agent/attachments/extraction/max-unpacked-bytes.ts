/** A small file can unpack to more than there is memory. No model reads nearly as much text. */
export const MAX_UNPACKED_BYTES = 64 * 1024 * 1024;

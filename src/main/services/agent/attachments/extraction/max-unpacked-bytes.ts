/** A small file can unpack to more than there is memory. No model reads nearly as much text. */
export const MAX_UNPACKED_BYTES = 128 * 1024 * 1024;

export class UnpackedSizeError extends Error {
  override readonly name = "UnpackedSizeError";

  constructor() {
    super("The document unpacks to more than 128 MiB");
  }
}

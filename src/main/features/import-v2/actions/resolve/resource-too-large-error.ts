/**
 * Reports a file over the size limit with both sizes; the system strategy rethrows it instead of
 * calling the file gone.
 */
export class ResourceTooLargeError extends Error {
  override readonly name = "ResourceTooLargeError";
  readonly byteCount: number;
  readonly maxResolveBytes: number;

  constructor(byteCount: number, maxResolveBytes: number) {
    super(`The file has ${byteCount} bytes, and only ${maxResolveBytes} can be handed out at once.`);
    this.byteCount = byteCount;
    this.maxResolveBytes = maxResolveBytes;
  }
}

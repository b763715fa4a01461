/** What is analyzed is in memory as a whole, several times over, and a text can't be longer than twice this. */
export const MAX_EAGER_BYTES = 256 * 1024 * 1024;

/** Called before any content is read. */
export function refuseAboveLimit(source: string, sizeBytes: number, limitBytes = MAX_EAGER_BYTES): void {
  if (sizeBytes <= limitBytes) return;
  throw new Error(`${source} is ${sizeBytes} bytes, above the ${limitBytes} byte eager analysis limit`);
}

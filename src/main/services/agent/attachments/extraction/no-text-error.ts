/** Says why a document has nothing to read. */
export class NoTextError extends Error {
  override readonly name = "NoTextError";
}

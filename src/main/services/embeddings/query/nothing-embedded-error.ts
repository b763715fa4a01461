/** The vault has no vectors that a search could be compared with. */
export class NothingEmbeddedError extends Error {
  override readonly name = "NothingEmbeddedError";
  readonly code = "NOTHING_EMBEDDED";
}

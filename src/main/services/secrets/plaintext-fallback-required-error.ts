/** The system has no keyring, and the user has not agreed in this run to do without one. */
export class PlaintextFallbackRequiredError extends Error {
  override readonly name = "PlaintextFallbackRequiredError";
  readonly code = "PLAINTEXT_FALLBACK_REQUIRED";

  constructor() {
    super("This system has no keyring: secrets can only be kept without its protection, if the user agrees");
  }
}

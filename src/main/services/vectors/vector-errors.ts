/** What goes wrong in the vector layer. Callers branch on its code. */
export class VectorAPIError extends Error {
  /**
   * Typed as string on purpose: a bare readonly initializer would get the literal type
   * "VectorAPIError", and the subclasses couldn't override it with names of their own.
   */
  override readonly name: string = "VectorAPIError";
  readonly code: string;

  constructor(message: string, code: string, cause?: unknown) {
    // Without a cause no options are passed, so the error has no cause property of its own instead
    // of one that is undefined.
    super(message, cause === undefined ? undefined : { cause });
    this.code = code;
  }
}

export class ProviderUnavailableError extends VectorAPIError {
  override readonly name = "ProviderUnavailableError";

  constructor(message = "Vector provider unavailable") {
    super(message, "PROVIDER_UNAVAILABLE");
  }
}

export class VectorPermissionDeniedError extends VectorAPIError {
  override readonly name = "VectorPermissionDeniedError";
  /**
   * Kept beside the message so that callers can read what was denied, and to which kind of actor,
   * without parsing text.
   */
  readonly collection: string;
  readonly operation: string;
  readonly contextType: string;

  constructor(collection: string, operation: string, contextType: string) {
    super(
      `Permission denied: ${operation} access to collection '${collection}' for context type '${contextType}'`,
      "PERMISSION_DENIED",
    );
    this.collection = collection;
    this.operation = operation;
    this.contextType = contextType;
  }
}

export class VectorNotImplementedError extends VectorAPIError {
  override readonly name = "VectorNotImplementedError";

  constructor(operation: string) {
    super(`${operation} not implemented`, "NOT_IMPLEMENTED");
  }
}

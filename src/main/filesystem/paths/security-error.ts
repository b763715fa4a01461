/** A guard refused to touch a physical path. */
export class SecurityError extends Error {
  override readonly name = "SecurityError";
  readonly path: string;
  /** What was refused: "write", "delete", "symlink-validation" and the like. */
  readonly operation: string;

  constructor(message: string, path: string, operation: string) {
    super(message);
    this.path = path;
    this.operation = operation;
  }
}

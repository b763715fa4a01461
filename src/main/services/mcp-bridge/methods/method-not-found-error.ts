export class MethodNotFoundError extends Error {
  override readonly name = "MethodNotFoundError";
  /** As JSON-RPC numbers it. */
  readonly code = -32601;
  readonly method: string;

  constructor(method: string) {
    super(`Method not found: ${method}`);
    this.method = method;
  }
}

/** The server's process has outlived even being killed. */
export class ManagedRuntimeTimeoutError extends Error {
  override readonly name = "ManagedRuntimeTimeoutError";
  readonly code = "MANAGED_RUNTIME_TIMEOUT";
}

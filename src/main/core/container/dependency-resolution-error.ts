/**
 * Thrown by the container when a token is bound twice or not bound.
 */
export class DependencyResolutionError extends Error {
  override readonly name = "DependencyResolutionError";
}

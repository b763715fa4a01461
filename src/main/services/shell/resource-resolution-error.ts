/** A stored attachment was not found, so that there is nothing to open. */
export class ResourceResolutionError extends Error {
  override readonly name = "ResourceResolutionError";
}

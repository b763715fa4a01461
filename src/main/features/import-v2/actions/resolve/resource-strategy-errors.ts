/** A stored file is not the one that its name promises. */
export class ResourceStrategyHashMismatchError extends Error {
  override readonly name = "ResourceStrategyHashMismatchError";
  readonly filename: string;
  readonly expectedSha256: string;
  readonly actualSha256: string;

  constructor(filename: string, expectedSha256: string, actualSha256: string) {
    super(
      `resource hash mismatch for filename='${filename}': expected sha256='${expectedSha256}' actual sha256='${actualSha256}'`,
    );
    this.filename = filename;
    this.expectedSha256 = expectedSha256;
    this.actualSha256 = actualSha256;
  }
}

/**
 * Thrown instead of refused: the resolver's answer, not the request, broke the rule that stored
 * files lie below their datastore's folder.
 */
export class ResourcePathEscapeError extends Error {
  override readonly name = "ResourcePathEscapeError";

  constructor(path: string, folder: string) {
    super(`The stored file ${path} lies outside its datastore's folder ${folder}`);
  }
}

/**
 * Thrown when indexing went through but no resolver can be had, so that callers can't take it for
 * a file that was not found.
 */
export class ResourceResolverUnavailableError extends Error {
  override readonly name = "ResourceResolverUnavailableError";

  constructor(filename: string) {
    super(`Nobody can tell just now where the stored file ${filename} lies`);
  }
}

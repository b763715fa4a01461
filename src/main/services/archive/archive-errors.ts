/** A source or the output lies where no archive may reach. */
export class PathOutsideAllowedRootsError extends Error {
  override readonly name = "PathOutsideAllowedRootsError";
  /**
   * For a source, its real location after links; for the output, the absolute path that was asked
   * for.
   */
  readonly path: string;
  readonly roots: readonly string[];

  constructor(path: string, roots: readonly string[]) {
    super(`The path lies outside the folders that archives may use: ${path}`);
    this.path = path;
    this.roots = roots;
  }
}

/**
 * Meant for a source that is itself a link. Links found inside a source folder are skipped with a
 * warning instead.
 */
export class InputIsSymlinkError extends Error {
  override readonly name = "InputIsSymlinkError";

  constructor(path: string) {
    super(`A symbolic link can't be archived: ${path}`);
  }
}

/**
 * Thrown when the output path is taken and overwriting wasn't asked for.
 */
export class OutputExistsError extends Error {
  override readonly name = "OutputExistsError";
  readonly outputPath: string;

  constructor(outputPath: string) {
    super(`There is a file already: ${outputPath}`);
    this.outputPath = outputPath;
  }
}

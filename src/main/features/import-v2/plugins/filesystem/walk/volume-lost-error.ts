/** The drive that holds the walked folder is gone, so what can't be found on it is not deleted. */
export class VolumeLostError extends Error {
  override readonly name = "VolumeLostError";
  readonly rootPath: string;

  constructor(rootPath: string, options?: ErrorOptions) {
    super(`The drive with the folder ${rootPath} is no longer connected.`, options);
    this.rootPath = rootPath;
  }
}

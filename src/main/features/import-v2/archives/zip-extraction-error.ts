/** Why an archive can't be used. Its message is told to the user. */
export class ZipExtractionError extends Error {
  constructor(message: string, options?: ErrorOptions) {
    super(message, options);
    this.name = "ZipExtractionError";
  }
}

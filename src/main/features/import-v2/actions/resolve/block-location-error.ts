/** A block does not say where its file is, or says it in a way that can't be understood. */
export class BlockLocationError extends Error {
  override readonly name = "BlockLocationError";
  readonly blockId: string;
  readonly detail: string;

  constructor(blockId: string, detail: string, options?: ErrorOptions) {
    super(`The file of block ${blockId} can't be located: ${detail}`, options);
    this.blockId = blockId;
    this.detail = detail;
  }
}

/** A receipt exists, but could not be stored. */
export class ReceiptPersistError extends Error {
  override readonly name = "ReceiptPersistError";
}

/** A model would have to name a vault to use this action, and could name any. */
export class VaultIdNotStrippableError extends Error {
  override readonly name = "VaultIdNotStrippableError";

  constructor(actionId: string) {
    super(`The input of action '${actionId}' can't do without a vault id`);
  }
}

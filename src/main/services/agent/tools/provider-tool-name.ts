// What the providers' interfaces accept between them.
const VALID_NAME = /^[a-zA-Z][a-zA-Z0-9_]{0,63}$/;

/** The name under which every model and program knows an action. None for ids that make no valid name. */
export function toProviderToolName(actionId: string): string | undefined {
  const name = actionId.replaceAll(".", "_");
  return VALID_NAME.test(name) ? name : undefined;
}

/** Ids of actions have no underscores of their own. */
export function toActionId(providerName: string): string {
  return providerName.replaceAll("_", ".");
}

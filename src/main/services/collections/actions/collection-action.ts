import { toVaultId } from "../../../database/vault-names.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { sanitizeErrorText } from "../../../libs/sanitize-error-text.ts";
import type { ActionDefinition, ActionInvocationContext } from "../../action-registry/action-definition.ts";
import { checkActionVaultAccess } from "../../action-registry/check-action-vault-access.ts";

interface InVault {
  readonly vaultId: string;
}

/** What can't be done is an answer as well. */
export type Refusal = { readonly success: false; readonly error: string };

interface CollectionAction<Input extends InVault, Output>
  extends Omit<ActionDefinition<Input, Output>, "description" | "domain" | "execute" | "vaultScoped"> {
  readonly description: string;
  run(input: Input, invocation: ActionInvocationContext): Promise<NoInfer<Output>>;
  /** What the caller gets where nothing can be done. */
  refuse(error: string): NoInfer<Output>;
}

export const refuse = (error: string): Refusal => ({ success: false, error });

/** Keeps callers to their vaults, and programs outside from reading what errors tell of this computer. */
export function collectionAction<Input extends InVault, Output>({
  run,
  refuse: refuseWith,
  ...definition
}: CollectionAction<Input, Output>): ActionDefinition {
  const { id } = definition;
  const action: ActionDefinition<Input, Output> = {
    ...definition,
    domain: "collection",
    vaultScoped: true,
    execute: async (input, invocation) => {
      const { logger, surface } = invocation;
      const { actorId } = invocation.ctx;
      const { vaultId } = input;
      const isOutside = surface !== "in-app" && surface !== "internal";
      const refuseFor = (error: string) => refuseWith(isOutside ? sanitizeErrorText(error) : error);
      const access = checkActionVaultAccess(toVaultId(vaultId), invocation);
      if (!access.allowed) {
        logger.warn(`${id}: vault access denied`, { vaultId, reason: access.reason, actorId });
        return refuseFor("vault-access-denied");
      }
      logger.info(id, { ...pickLoggedFields(input), actorId });
      try {
        const output = await run(input, invocation);
        return isRefusal(output) ? refuseFor(output.error) : output;
      } catch (error) {
        logger.error(`${id}: unexpected error`, { error });
        return refuseFor(messageOf(error));
      }
    },
  };
  return action as ActionDefinition;
}

/** The ids and places, but neither texts that people wrote nor long lists. */
function pickLoggedFields(input: InVault): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(input).filter(([key, value]) => key === "vaultId" || typeof value === "number"),
  );
}

function isRefusal(output: unknown): output is Refusal {
  return (output as { readonly success?: boolean }).success === false;
}

import { z } from "zod";
import { toVaultId } from "../../database/vault-names.ts";
import type { ActionInvocationContext } from "../action-registry/action-definition.ts";
import { checkActionVaultAccess } from "../action-registry/check-action-vault-access.ts";
import { actsForAnAgent } from "../action-registry/gates/acts-for-an-agent.ts";
import { type DatastoreAccess, mayKnowDatastore } from "../reading-scope/may-know-datastore.ts";
import type { ScheduledTaskConfig } from "./scheduled-task-config.ts";

/** Where tasks say which vault and datastore they are about. Older exports name no vault. */
const TargetSchema = z.object({
  vaultId: z.string().optional(),
  datastoreId: z.string().optional(),
  exportConfig: z.object({ datastoreId: z.string().optional() }).optional(),
});

/** Agents and AI programs outside hear nothing of what other vaults do, or datastores that are closed to them. */
export async function mayKnowTask(
  { actionInput }: Pick<ScheduledTaskConfig, "actionInput">,
  invocation: ActionInvocationContext,
  datastores?: DatastoreAccess,
): Promise<boolean> {
  const { ctx, surface } = invocation;
  if (!actsForAnAgent(ctx.type, surface)) return true;
  const target = TargetSchema.safeParse(actionInput).data;
  if (!target) return false;
  const { vaultId, datastoreId = target.exportConfig?.datastoreId } = target;
  if (vaultId && !checkActionVaultAccess(toVaultId(vaultId), invocation).allowed) return false;
  if (!datastoreId) return true;
  const ownVaultId = vaultId ?? ctx.environment.activeVaultId;
  return ownVaultId !== undefined && mayKnowDatastore(ownVaultId, datastoreId, invocation, datastores);
}

import type { ExecutionContext } from "../../database/context/execution-context.ts";
import { createSystemDatabaseAPI } from "../../database/create-system-database-api.ts";
import { DATASTORES_OPEN_TO_AI } from "../../database/vault/schema/open-to-ai.ts";
import type { ActionDataScopePolicy } from "../action-registry/action-definition.ts";

/** The context in which an agent calls an action: where that needs one, with a scope of all that is open to the AI now. */
export function scopeToOpenSources(
  dataScope: ActionDataScopePolicy | undefined,
  context: ExecutionContext,
): ExecutionContext {
  const needsScope = dataScope?.kind === "custom" && dataScope.needsScope;
  const { activeVaultId: vaultId } = context.environment;
  const isWithoutScope = context.type === "agent" && !context.capabilities.data.datastoreScope;
  if (!isWithoutScope || !vaultId || !needsScope) return context;
  const open = createSystemDatabaseAPI()
    .vault(vaultId)
    .all<{ _id: number }>(`${DATASTORES_OPEN_TO_AI} AND datastore.status <> 'deleting'`);
  const datastoreIds = open.map(({ _id }) => String(_id));
  return context.withDatastoreScope({ source: "request", lockSource: "request", vaultId, datastoreIds });
}

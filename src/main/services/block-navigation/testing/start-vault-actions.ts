import { onTestFinished } from "vitest";
import type { ActionSurface } from "../../../../../shared/actions/action-capabilities.ts";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import { DatabaseAPI } from "../../../database/database-api.ts";
import { tempInfrastructure } from "../../../database/testing/temp-infrastructure.ts";
import { agentContext, appContext, userContext } from "../../../database/testing/test-contexts.ts";
import { initializeVaultDatabase } from "../../../database/vault/initialize-vault-database.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import type { ActionDefinition } from "../../action-registry/action-definition.ts";
import { ActionRegistry } from "../../action-registry/action-registry.ts";
import { VaultQueryThreads } from "../../vault-query/vault-query-threads.ts";
import type { VaultActionParts } from "../vault-action-parts.ts";

export const VAULT = "vault-1a";

/** Who asks, and where from. */
export interface Caller {
  readonly ctx: ExecutionContext;
  readonly surface: ActionSurface;
}

export const USER: Caller = { ctx: userContext(VAULT), surface: "in-app" };
export const AGENT: Caller = { ctx: agentContext("trusted", VAULT), surface: "in-app" };

/** An agent that is bound to certain datastores. */
export function agentOf(...datastoreIds: readonly number[]): Caller {
  const ctx = agentContext("trusted", VAULT);
  ctx.updatePath("capabilities", "data", "datastoreScope", {
    source: "project",
    vaultId: VAULT,
    lockSource: "project-live",
    datastoreIds: datastoreIds.map(String),
  });
  return { ctx, surface: "in-app" };
}

/** Offers actions on a vault with a datastore of notes. */
export async function startVaultActions(
  createActions: (parts: VaultActionParts) => readonly ActionDefinition[],
) {
  const dbInfra = tempInfrastructure({}, VAULT);
  const api = new DatabaseAPI(appContext(), dbInfra);
  await initializeVaultDatabase(api, VAULT);
  const vault = api.vault(VAULT);
  const threads = new VaultQueryThreads(dbInfra);
  onTestFinished(() => threads.shutdown());
  const contextService = { getActiveUserContext: async () => userContext(VAULT) };
  const parts: VaultActionParts = { dbInfra, contextService, threads };
  const registry = new ActionRegistry();
  for (const action of createActions(parts)) registry.register(action);

  const datasource = addRow(vault, "datasource", { name: "files" });
  const addDatastore = (values: object = {}) =>
    addRow(vault, "datastore", { status: "active", datasource, ...values });
  const notes = addDatastore({ name: "Notes" });
  const addBlock = (content: string, values: object = {}) =>
    addRow(vault, "block", {
      content,
      datastore: notes,
      container: null,
      root_id: null,
      id_path: "[]",
      annotations_marks: "[]",
      annotations_blocks: "[]",
      ...values,
    });
  /** Answers the action's output, or the message of its failure. */
  const ask = async (actionId: string, input: object, { ctx, surface }: Caller = USER) => {
    const result = await registry.invoke(actionId, input, ctx, { surface });
    return result.success ? result.data : result.error.message;
  };
  return { addBlock, addDatastore, ask, datasource, notes, parts, registry, vault };
}

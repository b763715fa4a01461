import {
  type FidelityResultsAnswer,
  FidelityResultsAnswerSchema,
  type FidelityResultsQuery,
  FidelityResultsQuerySchema,
} from "../../../../shared/fidelity/fidelity-results-query.ts";
import { toVaultId } from "../../database/vault-names.ts";
import type { ActionDefinition, ActionInvocationContext } from "../action-registry/action-definition.ts";
import { checkActionVaultAccess } from "../action-registry/check-action-vault-access.ts";
import { actsForAnAgent } from "../action-registry/gates/acts-for-an-agent.ts";
import type { DatastoreService } from "../datastore/datastore-service.ts";

export type DatastoreAccess = Pick<DatastoreService, "findDatastoreOpenToAi">;

interface FidelityHandlers {
  handleGetFidelityReport(query: FidelityResultsQuery): FidelityResultsAnswer;
}

export function createFidelityActions(
  { handleGetFidelityReport }: FidelityHandlers,
  datastores: DatastoreAccess,
): ActionDefinition[] {
  const getReport: ActionDefinition<FidelityResultsQuery, FidelityResultsAnswer> = {
    id: "import.getFidelityReport",
    name: "Get Fidelity Report",
    description: "Return the most recent post-import fidelity analysis result for a datastore",
    domain: "import",
    inputSchema: FidelityResultsQuerySchema,
    outputSchema: FidelityResultsAnswerSchema,
    async execute(query, invocation) {
      const vaultId = toVaultId(query.vaultId);
      if (!checkActionVaultAccess(vaultId, invocation).allowed) return { result: null };
      const answer = handleGetFidelityReport(query);
      const guid = answer.result?.datastoreGuid;
      return guid && (await mayRead(vaultId, guid, invocation, datastores)) ? answer : { result: null };
    },
    vaultScoped: true,
    longRunning: false,
    tags: ["import", "reporting", "fidelity"],
    surfaces: ["in-app", "mcp", "cli", "internal"],
    tier: ["free"],
    sideEffectClass: "read",
  };
  return [getReport as ActionDefinition];
}

/** Reports quote titles, so agents and AI programs outside get none of a datastore that is closed to them. */
async function mayRead(
  vaultId: string,
  guid: string,
  { ctx, surface }: ActionInvocationContext,
  datastores: DatastoreAccess,
): Promise<boolean> {
  if (!actsForAnAgent(ctx.type, surface)) return true;
  const id = await datastores.findDatastoreOpenToAi(vaultId, { column: "guid", value: guid });
  if (id === null) return false;
  const { datastoreScope: scope } = ctx.capabilities.data;
  return !scope || (toVaultId(scope.vaultId) === vaultId && scope.datastoreIds.includes(String(id)));
}

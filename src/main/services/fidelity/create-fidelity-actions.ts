/*
 * Offers the stored fidelity report of a datastore as an action for the application, for AI
 * clients and for the command line. The access to the vault is checked before the report is
 * fetched, the access to the datastore afterwards, since the report itself tells which datastore
 * it is about. Whoever fails either check gets the same empty result as someone asking for a
 * report that doesn't exist.
 */
import {
  type FidelityResultsAnswer,
  FidelityResultsAnswerSchema,
  type FidelityResultsQuery,
  FidelityResultsQuerySchema,
} from "../../../../shared/fidelity/fidelity-results-query.ts";
import { toVaultId } from "../../database/vault-names.ts";
import type { ActionDefinition } from "../action-registry/action-definition.ts";
import { checkActionVaultAccess } from "../action-registry/check-action-vault-access.ts";
import { type DatastoreAccess, mayKnowDatastore } from "../reading-scope/may-know-datastore.ts";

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
      // Must stay ahead of the handler, so that nothing is looked up, or set going by the lookup,
      // for a caller without access to the vault.
      if (!checkActionVaultAccess(vaultId, invocation).allowed) return { result: null };
      const answer = handleGetFidelityReport(query);
      // Taken from the answer and not from the query, which may name just the import.
      const guid = answer.result?.datastoreGuid;
      // Reports quote titles.
      const mayRead = guid && (await mayKnowDatastore(vaultId, guid, invocation, datastores));
      // Without a report there is no guid, so mayRead is falsy and the datastore check is never
      // called.
      return mayRead ? answer : { result: null };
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

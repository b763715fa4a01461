import { z } from "zod";
import { MCP_READ_PRESET } from "../../../../../../shared/actions/capability-presets.ts";
import type { ImportedRoamGraph } from "../../../../../../shared/imports/found-sources.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import type {
  ActionDefinition,
  ActionInvocationContext,
} from "../../../../services/action-registry/action-definition.ts";
import { checkActionVaultAccess } from "../../../../services/action-registry/check-action-vault-access.ts";
import { keepWhatCallerMayKnow } from "../../../../services/reading-scope/may-know-datastore.ts";
import {
  buildRoamGraphDiscoveryResult,
  type RoamDiscoveryError,
  type RoamGraphDiscoveryResult,
  RoamGraphDiscoveryResultSchema,
} from "./build-roam-graph-discovery-result.ts";
import type { DiscoveredRoamGraph, RoamDiscovery } from "./roam-discovery.ts";

const DiscoveryRequestSchema = z.object({ vaultId: z.string().optional() });
type DiscoveryRequest = z.infer<typeof DiscoveryRequestSchema>;

interface Looked<Graph> {
  readonly graphs: readonly Graph[];
  readonly error?: RoamDiscoveryError;
}

export function buildDiscoverRoamGraphsAction(
  discovery: RoamDiscovery,
): ActionDefinition<DiscoveryRequest, RoamGraphDiscoveryResult> {
  return {
    id: "import.discoverRoamGraphs",
    name: "Discover Roam Graphs",
    description:
      "List local Roam backup graph names and whether each already has an imported datastore in the active vault. Call before import.createRoamSchedule to choose graphNames or an existing datastoreId.",
    forPeople: {
      name: "Find Roam graphs on this computer",
      purpose: "Find the backups of Roam graphs, and which of them have been imported",
    },
    domain: "import",
    vaultScoped: true,
    longRunning: false,
    idempotent: true,
    tags: ["data-ingestion", "discovery", "roam", "scheduling", "read"],
    ...MCP_READ_PRESET,
    isQuery: true,
    inputSchema: DiscoveryRequestSchema,
    outputSchema: RoamGraphDiscoveryResultSchema,
    async execute({ vaultId }, invocation) {
      const discovered = await discoverGraphs(discovery);
      const imported = await listImportedGraphs(discovery, vaultId, invocation);
      const errors = [discovered.error, imported.error].filter((error) => error !== undefined);
      return buildRoamGraphDiscoveryResult(discovered.graphs, imported.graphs, !imported.error, errors);
    },
  };
}

async function discoverGraphs(discovery: RoamDiscovery): Promise<Looked<DiscoveredRoamGraph>> {
  const source = "discovery";
  try {
    const { graphs, backupDirectory } = await discovery.handleRoamDiscoverGraphs();
    const hasFailed = graphs.length === 0 && backupDirectory === "";
    return hasFailed
      ? { graphs, error: { source, message: "The local backups of Roam could not be read." } }
      : { graphs };
  } catch (error) {
    return { graphs: [], error: { source, message: messageOf(error) } };
  }
}

async function listImportedGraphs(
  discovery: RoamDiscovery,
  requestedVaultId: string | undefined,
  invocation: ActionInvocationContext,
): Promise<Looked<ImportedRoamGraph>> {
  const source = "imported-state";
  const vaultId = requestedVaultId ?? invocation.ctx.environment.activeVaultId;
  if (!checkActionVaultAccess(vaultId, invocation).allowed) {
    return { graphs: [], error: { source, message: `No access to vault "${vaultId}"` } };
  }
  try {
    const { graphs: imported, errors } = await discovery.handleRoamListImportedGraphs({ vaultId });
    const graphs = vaultId ? await keepWhatCallerMayKnow(imported, vaultId, invocation) : [];
    const message = errors.map((error) => error.message).join("; ");
    return errors.length > 0 ? { graphs, error: { source, message } } : { graphs };
  } catch (error) {
    return { graphs: [], error: { source, message: messageOf(error) } };
  }
}

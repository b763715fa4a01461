import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { parseProjectAgentId } from "../../database/context/project-agent-id.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { AgentRow } from "../agent/agents/agent-row.ts";
import type { AgentStorage } from "../agent/agents/agent-storage.ts";
import type { ProjectService } from "./project-service.ts";

interface ReconciliationParts {
  readonly agentStorage: AgentStorage;
  readonly service: Pick<ProjectService, "projectExistsForReconciliation" | "listProjects">;
  readonly logger: NamedLogger;
}

type Fate = "kept" | "removed" | "skipped";

/**
 * Deletes the agents of projects that are gone, which a rebuilt vault can leave behind. Where there is no project at all, the
 * database may be a new one in place of another that comes back. Never fails.
 */
export async function reconcileProjectAgents(vaultId: string, parts: ReconciliationParts): Promise<void> {
  const { agentStorage, service, logger } = parts;
  let candidates: AgentRow[];
  try {
    const { projects } = await service.listProjects(vaultId, { status: "all" });
    if (projects.length === 0) return;
    candidates = await agentStorage.listProjectAgentsForVault(vaultId);
  } catch (error) {
    const message = "[ProjectSubsystem] Could not list project agents for reconciliation";
    logger.error(message, { vaultId, error: messageOf(error) });
    return;
  }
  const fates: Fate[] = [];
  for (const agent of candidates) fates.push(await reconcile(agent, vaultId, parts));
  const count = (fate: Fate) => fates.filter((other) => other === fate).length;
  const removed = count("removed");
  const skipped = count("skipped");
  if (removed + skipped === 0) return;
  const totals = { vaultId, removed, skipped, candidates: candidates.length };
  logger.warn("[ProjectSubsystem] Per-vault orphan reconciliation complete", totals);
}

async function reconcile(
  { id: agentId, project_id: projectIdColumn }: AgentRow,
  vaultId: string,
  { agentStorage, service, logger }: ReconciliationParts,
): Promise<Fate> {
  const project = parseProjectAgentId(agentId);
  if (!project) {
    const message = "[ProjectSubsystem] Skipping unparseable project-agent id during reconcile";
    logger.warn(message, { agentId, vaultId });
    return "skipped";
  }
  if (project.vaultId !== vaultId) {
    const message = "[ProjectSubsystem] Skipping project-agent row from a different vault during reconcile";
    logger.warn(message, { agentId, scanVaultId: vaultId, parsedVaultId: project.vaultId });
    return "skipped";
  }
  const { projectId } = project;
  try {
    if (await service.projectExistsForReconciliation(vaultId, projectId)) return "kept";
    await agentStorage.deleteAgent(agentId);
    const details = { agentId, vaultId, projectId, projectIdColumn, lookupResult: "missing" };
    logger.warn("[ProjectSubsystem] Reconciled orphan project agent (referenced project missing)", details);
    return "removed";
  } catch (error) {
    const details = { agentId, vaultId, projectId, error: messageOf(error) };
    logger.warn("[ProjectSubsystem] Reconciliation lookup failed for one agent — skipping", details);
    return "skipped";
  }
}

/*
 * Removes what agents have left behind: events, database files, rows in the registry, and
 * workspaces. Writers are stopped before anything is deleted, and connections are closed before
 * their files go. Steps that fail leave a message in a shared list while the later ones still run,
 * and `details` gathers the outcome of each part. Whatever the result, agents are restarted at the
 * end.
 */
import { join } from "node:path";
import type { ClearCategoryResult } from "../../../../shared/channels/system.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { getCommonUserPath } from "../../core/platform/common-user-path.ts";
import { overwriteDeletedTexts } from "../../database/overwriting/overwrite-deleted-texts.ts";
import { messageOf } from "../../libs/message-of.ts";
import { eraseEventsOfAgents } from "../../services/agent/forgetting/erase-events.ts";
import { EVENT_STORE_DATABASE } from "../../services/event-store/start-event-store.ts";
import { changeActorRows, closeDatabases, locateDatabase, settle } from "./application-databases.ts";
import { attemptStep, type ClearingDetails, clearWithDetails } from "./clearing-details.ts";
import { deleteDatabaseFileSet } from "./delete-database-file-set.ts";
import { discardFolder, refuseLinkedFolder } from "./discarded-data.ts";

/** Each with the beginning of its names in the details. */
const AGENT_DATABASE_FILES = {
  "memory.db": "memoryDb",
  "agent-receipts.db": "receiptsDb",
  "agent-workspace.db": "workspaceDb",
  "jobs.db": "jobsDb",
};

/** The agents that the application brings itself stay, and can be asked again at once. */
export async function clearAgentsData(): Promise<ClearCategoryResult> {
  try {
    // The await matters: without it the finally block would restart the agents while the deletion
    // is still running.
    return await deleteAgentsData();
  } finally {
    await findService(ServiceTokens.AgentRestart)?.restartAgents();
  }
}

function deleteAgentsData(): Promise<ClearCategoryResult> {
  return clearWithDetails("agents data", async (details) => {
    const errors: string[] = [];
    // What they still said would be kept among the events.
    await attemptStep(errors, "Failed to end answers", endAnswers);
    await shutDownAgents(details);
    // First: as long as the conversations are there, nobody believes them gone.
    await attemptStep(errors, "Failed to delete the events of agents", deleteAgentEvents);
    await closeAgentDatabases(details);
    await settle();
    let areAllGone = true;
    // Deletes first and combines afterwards, so a locked file does not keep the next ones from
    // being tried. If only `memory.db` stays, the other three are still deleted and `areAllGone`
    // ends up false.
    for (const [name, key] of Object.entries(AGENT_DATABASE_FILES)) {
      const isGone = await deleteDatabaseFileSet(locateDatabase(name), details, key);
      areAllGone &&= isGone;
    }
    // Works on the event store, whose connection is not among those closed above and so can still
    // be used.
    await attemptStep(errors, "Failed to overwrite the events of agents", overwriteAgentEvents);
    await attemptStep(errors, "Failed to delete execution contexts", () => {
      details.executionContextsDeleted = changeActorRows(
        "DELETE FROM execution_contexts WHERE owner_type = 'agent'",
      );
    });
    await attemptStep(errors, "Failed to delete agent prompts", () => {
      details.agentPromptsDeleted = changeActorRows(
        "DELETE FROM prompts WHERE prompt_type = 'agent' OR owner_type = 'agent'",
      );
    });
    await attemptStep(errors, "Failed to delete agents", () => {
      // The check for NULL is needed because in SQL `NULL = 0` is not true, and such rows would
      // stay.
      details.agentsDeleted = changeActorRows("DELETE FROM agents WHERE is_system = 0 OR is_system IS NULL");
    });
    await attemptStep(errors, "Failed to delete the files of agents", async () => {
      const workspaces = join(getCommonUserPath("config"), "agent-workspaces");
      // Must come before the discarding: if it throws, the folder is not touched and the step
      // counts as failed.
      await refuseLinkedFolder(workspaces);
      await discardFolder(workspaces);
    });
    // Messages of failed steps take precedence. If one failed and a database file was locked too,
    // the error names the step alone, and the file has to be looked up in the details.
    if (errors.length > 0) return { success: false, error: errors.join("; ") };
    if (areAllGone) return { success: true };
    return { success: false, error: "One or more agent database files were locked and could not be deleted" };
  });
}

async function endAnswers(): Promise<void> {
  await findService(ServiceTokens.ExternalAgentRuntimeSubsystem)?.forgetAnswers();
  await findService(ServiceTokens.AgentService)?.stopAllAnswers?.();
}

async function shutDownAgents(details: ClearingDetails): Promise<void> {
  try {
    // Agents that still start would write again what is deleted.
    await findService(ServiceTokens.ActionRegistry)?.whenAllAreOffered();
    await DIContainer.getInstance().resolve(ServiceTokens.AgentService).cleanup();
    details.agentSubSystemShutdown = true;
  } catch {
    // Whatever was thrown above ends up as a note and not among the errors, so a missing agent
    // service does not make the clearing fail.
    details.agentSubSystemShutdown = false;
    details.agentSubSystemNote = "AgentSubSystem not available or already shutdown";
  }
}

/** They tell what was asked and answered. */
async function deleteAgentEvents(): Promise<void> {
  const connections = findService(ServiceTokens.DatabaseInfra)?.connectionManager;
  // Only a connection that is already open is used. Without one the step ends quietly and counts
  // as done.
  if (!connections?.hasConnection(EVENT_STORE_DATABASE)) return;
  await eraseEventsOfAgents(() => connections.getConnection(EVENT_STORE_DATABASE));
}

async function overwriteAgentEvents(): Promise<void> {
  const connections = findService(ServiceTokens.DatabaseInfra)?.connectionManager;
  if (connections?.hasConnection(EVENT_STORE_DATABASE)) await overwriteDeletedTexts(connections);
}

async function closeAgentDatabases(details: ClearingDetails): Promise<void> {
  try {
    // With no connection manager the entries below stay unset, which tells "nothing to close" from
    // a close that failed.
    if (!(await closeDatabases("agent-receipts.db", "memory.db", "agent-workspace.db", "jobs.db"))) return;
    details.receiptsConnectionClosed = true;
    details.memoryConnectionClosed = true;
  } catch (error) {
    details.receiptsConnectionClosed = false;
    details.memoryConnectionClosed = false;
    details.receiptsConnectionCloseError = messageOf(error);
  }
}

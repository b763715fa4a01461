/*
 * Opens the agents' workspace database and builds the service over it. The database is opened
 * before the service forgets deleted files, and callers get the service only after that has ended,
 * so a failure in either step rejects the whole call.
 */
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { getCommonUserPath } from "../../../core/platform/common-user-path.ts";
import type { DatabaseInfrastructure } from "../../../database/database-infrastructure.ts";
import { ReplaceableDatabase } from "../../../database/replaceable-database.ts";
import { AgentWorkspaceService } from "./agent-workspace-service.ts";
import { AgentWorkspaceStore } from "./agent-workspace-store.ts";
import { locateAgentWorkspaces } from "./locate-agent-workspaces.ts";

/** The folders of agents, with the record of them in its newest form. */
export async function openAgentWorkspaces(
  dbInfra: Pick<DatabaseInfrastructure, "connectionManager" | "migrationManager">,
  eventBus: Pick<CentralEventBus, "publish">,
): Promise<AgentWorkspaceService> {
  const content = "The record of files that agents read and write";
  const database = new ReplaceableDatabase(dbInfra, eventBus, {
    database: "agent-workspace.db",
    schemaType: "agent-workspace",
    content,
  });
  await database.open();
  // The store gets a function, not a connection, so connecting is left to the store. The database
  // folder is passed as a denied root.
  const workspaces = new AgentWorkspaceService({
    store: new AgentWorkspaceStore(() => database.connect()),
    storageRoot: locateAgentWorkspaces(),
    deniedRoots: [getCommonUserPath("database")],
  });
  await workspaces.forgetDeletedFiles();
  return workspaces;
}

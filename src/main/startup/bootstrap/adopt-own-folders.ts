import { existsSync } from "node:fs";
import { join } from "node:path";
import type { DatabaseAPI } from "../../database/database-api.ts";
import { readDatabase } from "../../database/vault/probe-vault-database.ts";
import { findPresentFolder } from "../../filesystem/vaults/find-present-folder.ts";
import { messageOf } from "../../libs/message-of.ts";
import { bootstrapLogger } from "./bootstrap-logger.ts";

interface AgentFolder {
  readonly workspace_id: string;
  readonly root_path: string;
}

/** The application's own context is saved at each start. */
const LAST_START = `
  SELECT state_json ->> '$.environment.appDataPath' AS path FROM execution_contexts
  WHERE owner_type = 'app' AND json_valid(state_json)`;

const AGENT_RECORD = "agent-workspace.db";
const AGENT_FOLDERS = "agent-workspaces";

/**
 * Vaults and agents have folders inside the application's own, and the records name them by their whole paths. After a
 * move, and in a copy, they are those in the present one. To be called before this start is noted in the place of the last.
 */
export function adoptOwnFolders(api: DatabaseAPI, appDataPath: string): void {
  adoptVaultFolders(api, appDataPath);
  try {
    adoptAgentFolders(api, appDataPath);
  } catch (error) {
    // A record that can't be used is replaced when somebody needs it.
    bootstrapLogger.warn("[Bootstrap] The folders of agents could not be looked up", {
      error: messageOf(error),
    });
  }
}

function adoptVaultFolders(api: DatabaseAPI, appDataPath: string): void {
  const actors = api.get("actors.db");
  const lastAppDataPath = actors.get<{ path: string | null }>(LAST_START)?.path ?? undefined;
  for (const { id, path } of actors.all<{ id: string; path: string }>("SELECT id, path FROM vaults")) {
    const ownPath = findPresentFolder(appDataPath, id, path, lastAppDataPath);
    if (path === ownPath) continue;
    actors.run("UPDATE vaults SET path = ? WHERE id = ?", ownPath, id);
    bootstrapLogger.info("[Bootstrap] Vault data directory was moved along", { vaultId: id, path, ownPath });
  }
}

function adoptAgentFolders({ infra: { connectionManager } }: DatabaseAPI, appDataPath: string): void {
  const path = connectionManager.getDatabasePath(AGENT_RECORD);
  if (!existsSync(path)) return;
  const storageRoot = join(appDataPath, "config", AGENT_FOLDERS);
  const moved = readDatabase(path, (record) =>
    record.prepare<[], AgentFolder>("SELECT workspace_id, root_path FROM agent_workspaces").all(),
  )
    .map((folder) => ({ ...folder, present_path: findPresentPath(folder.root_path, storageRoot) }))
    .filter(({ root_path, present_path }) => root_path !== present_path);
  if (moved.length === 0) return;
  const record = connectionManager.getConnection(AGENT_RECORD);
  record.transaction(() => {
    for (const { workspace_id, present_path } of moved) {
      record.run(
        "UPDATE agent_workspaces SET root_path = ? WHERE workspace_id = ?",
        present_path,
        workspace_id,
      );
    }
  });
  bootstrapLogger.info("[Bootstrap] Folders of agents were moved along", {
    count: moved.length,
    storageRoot,
  });
}

function findPresentPath(path: string, storageRoot: string): string {
  const names = path.split(/[\\/]/);
  const start = names.lastIndexOf(AGENT_FOLDERS);
  return start < 0 ? path : join(storageRoot, ...names.slice(start + 1));
}

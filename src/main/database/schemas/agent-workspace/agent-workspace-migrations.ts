/*
 * Builds the tables that keep agent workspaces and the files listed in each, as numbered steps for
 * the migration runner. The steps depend on their order, since versions 2 and 3 change the table
 * that version 1 creates. A manifest entry belongs to one workspace and is deleted with it while
 * the connection enforces foreign keys.
 */
import type { SchemaMigration } from "../../migration/schema-migration.ts";
import { PROJECT_WORKSPACE_THREAD_ID } from "./project-workspace-thread-id.ts";

const createAgentWorkspaces: SchemaMigration = {
  version: 1,
  name: "create_agent_workspaces",
  isTransactional: true,
  up(connection) {
    connection.run(`
      CREATE TABLE IF NOT EXISTS agent_workspaces (
        workspace_id TEXT PRIMARY KEY,
        vault_id TEXT NOT NULL,
        thread_id TEXT NOT NULL,
        project_id TEXT,
        root_path TEXT NOT NULL,
        scope_lock_hash TEXT NOT NULL,
        status TEXT NOT NULL,
        mode TEXT NOT NULL,
        created_at INTEGER NOT NULL,
        last_used_at INTEGER NOT NULL,
        expires_at INTEGER,
        manifest_hash TEXT NOT NULL,
        schema_version INTEGER NOT NULL
      )`);
    connection.run(`
      CREATE TABLE IF NOT EXISTS agent_workspace_manifest_entries (
        entry_id TEXT PRIMARY KEY,
        workspace_id TEXT NOT NULL,
        logical_path TEXT NOT NULL,
        attachment_id TEXT NOT NULL,
        grant_id TEXT NOT NULL,
        source_kind TEXT NOT NULL,
        custody_tier TEXT NOT NULL,
        resource_uri TEXT,
        mime_type TEXT,
        byte_count INTEGER,
        original_name TEXT,
        materialized_at INTEGER NOT NULL,
        revoked_at INTEGER,
        FOREIGN KEY (workspace_id) REFERENCES agent_workspaces(workspace_id) ON DELETE CASCADE
      )`);
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_agent_workspaces_scope
      ON agent_workspaces(vault_id, thread_id, project_id, scope_lock_hash, status)`);
    connection.run(
      "CREATE INDEX IF NOT EXISTS idx_agent_workspaces_expiry ON agent_workspaces(status, expires_at)",
    );
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_agent_workspace_manifest_workspace
      ON agent_workspace_manifest_entries(workspace_id, revoked_at)`);
    // Revoking an entry only fills `revoked_at`, so its row still holds the path: once "a.txt" is
    // revoked in a workspace, a second "a.txt" there is refused, while another workspace may have
    // its own.
    connection.run(`
      CREATE UNIQUE INDEX IF NOT EXISTS idx_agent_workspace_manifest_logical_path
      ON agent_workspace_manifest_entries(workspace_id, logical_path)`);
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_agent_workspace_manifest_grant
      ON agent_workspace_manifest_entries(grant_id, workspace_id)`);
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_agent_workspace_manifest_attachment
      ON agent_workspace_manifest_entries(attachment_id)`);
  },
};

const keepOneActiveProjectWorkspace: SchemaMigration = {
  version: 2,
  name: "keep_one_active_project_workspace",
  isTransactional: true,
  up(connection) {
    connection.run(`
      CREATE UNIQUE INDEX IF NOT EXISTS ux_agent_workspaces_active_project
      ON agent_workspaces(vault_id, project_id, scope_lock_hash)
      WHERE status = 'active' AND thread_id = '${PROJECT_WORKSPACE_THREAD_ID}'`);
  },
};

const rememberWhatIsInTheVault: SchemaMigration = {
  version: 3,
  name: "remember_what_is_in_the_vault",
  isTransactional: true,
  up(connection) {
    // SQLite has no IF NOT EXISTS for a new column, so this fails where the column is already
    // there. Existing workspaces get NULL.
    connection.run("ALTER TABLE agent_workspaces ADD COLUMN folded_manifest_hash TEXT");
  },
};

export const agentWorkspaceMigrations: readonly SchemaMigration[] = [
  createAgentWorkspaces,
  keepOneActiveProjectWorkspace,
  rememberWhatIsInTheVault,
];

/*
 * Keeps workspaces and their file entries in two SQLite tables. Reads run a SELECT on a connection
 * asked for at that moment and turn rows into records through a format and a schema. Writes go
 * through one private method and end in an upsert, an update by key or a DELETE; saving or
 * updating an entry first clears other entries from its path. Project workspaces share the table
 * with those of conversations and are told apart by a fixed thread id, so several queries compare
 * against it. A workspace that is cleaned up keeps its row with another status, which is why most
 * lookups filter on `active`.
 */
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { PROJECT_WORKSPACE_THREAD_ID } from "../../../database/schemas/agent-workspace/project-workspace-thread-id.ts";
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";
import { RecordFormat, type StoredRow } from "../jobs/stored-record.ts";
import {
  type AgentWorkspace,
  AgentWorkspaceSchema,
  type WorkspaceManifestEntry,
  WorkspaceManifestEntrySchema,
} from "./agent-workspace.ts";

/**
 * What a workspace is looked up by before a new one is made. Another `scopeLockHash` is another
 * scope, so one conversation can have several workspaces.
 */
export type WorkspaceScope = Pick<AgentWorkspace, "vaultId" | "threadId" | "projectId" | "scopeLockHash">;
/**
 * Without the hash, this covers the workspaces of all scopes that a conversation has had under one
 * vault and project.
 */
export type WorkspacePlace = Omit<WorkspaceScope, "scopeLockHash">;

/**
 * `key` is both the conflict column of `put` and the column by which `change` finds its row.
 */
const WORKSPACES = { table: "agent_workspaces", key: "workspace_id" };
const ENTRIES = { table: "agent_workspace_manifest_entries", key: "entry_id" };
// A project that was lost still has its files.
const FORGET_DELETED_FILES = `
  DELETE FROM agent_workspace_manifest_entries WHERE workspace_id IN (
    SELECT workspace_id FROM agent_workspaces WHERE status = 'cleaned_up' AND thread_id <> ?)`;

/**
 * Entries with the same time fall back to their id, so the list from which the manifest hash is
 * computed comes in a repeatable order.
 */
const ENTRY_ORDER = "ORDER BY materialized_at, entry_id";

const workspaceFormat = new RecordFormat<AgentWorkspace>([]);
const entryFormat = new RecordFormat<WorkspaceManifestEntry>([]);

/** Keeps which folders agents have, and which files are in them. */
export class AgentWorkspaceStore {
  /** Asked each time: a database that can't be used any more is replaced while the application runs. */
  readonly #connect: () => QueryConnection;

  constructor(connect: () => QueryConnection) {
    this.#connect = connect;
  }

  async findActiveByScope({
    vaultId,
    threadId,
    projectId,
    scopeLockHash,
  }: WorkspaceScope): Promise<AgentWorkspace | null> {
    // `project_id IS ?` also matches when both sides are null; with `=`, a conversation without a
    // project would never find its workspace again.
    const row = this.#connect().get<StoredRow>(
      `SELECT * FROM agent_workspaces
       WHERE vault_id = ? AND thread_id = ? AND project_id IS ? AND scope_lock_hash = ? AND status = 'active' LIMIT 1`,
      vaultId,
      threadId,
      projectId,
      scopeLockHash,
    );
    return row ? toWorkspace(row) : null;
  }

  /**
   * Returns a workspace of whatever status, so callers that need an active one check that
   * themselves.
   */
  async getWorkspace(workspaceId: string): Promise<AgentWorkspace | null> {
    const row = this.#connect().get<StoredRow>(
      "SELECT * FROM agent_workspaces WHERE workspace_id = ?",
      workspaceId,
    );
    return row ? toWorkspace(row) : null;
  }

  /** Whatever the conversation may read, the oldest first. */
  async listActiveByPlace({ vaultId, threadId, projectId }: WorkspacePlace): Promise<AgentWorkspace[]> {
    return this.#connect()
      .all<StoredRow>(
        `SELECT * FROM agent_workspaces
         WHERE vault_id = ? AND thread_id = ? AND project_id IS ? AND status = 'active'
         ORDER BY created_at, workspace_id`,
        vaultId,
        threadId,
        projectId,
      )
      .map(toWorkspace);
  }

  /**
   * The second condition gives an empty list if somebody passes the thread id of projects;
   * otherwise deleting a conversation's files could take away what project agents wrote.
   */
  async listActiveThreadWorkspaces(threadId: string): Promise<AgentWorkspace[]> {
    return this.#connect()
      .all<StoredRow>(
        `SELECT * FROM agent_workspaces
         WHERE status = 'active' AND thread_id = ? AND thread_id <> ?`,
        threadId,
        PROJECT_WORKSPACE_THREAD_ID,
      )
      .map(toWorkspace);
  }

  /**
   * Here `project_id = ?` is meant for a real id: null equals nothing in SQL, so it gives an empty
   * list.
   */
  async listActiveProjectWorkspaces({
    vaultId,
    projectId,
  }: Pick<WorkspaceScope, "vaultId" | "projectId">): Promise<AgentWorkspace[]> {
    return this.#connect()
      .all<StoredRow>(
        `SELECT * FROM agent_workspaces
         WHERE vault_id = ? AND thread_id = ? AND project_id = ? AND status = 'active'`,
        vaultId,
        PROJECT_WORKSPACE_THREAD_ID,
        projectId,
      )
      .map(toWorkspace);
  }

  /** Those of all its projects, also of lost ones. */
  async listProjectWorkspacesOfVault(vaultId: string): Promise<AgentWorkspace[]> {
    // There is no filter on status, so this also finds workspaces that were abandoned, marked
    // `cleaned_up` while their files stayed on the disk.
    return this.#connect()
      .all<StoredRow>(
        "SELECT * FROM agent_workspaces WHERE vault_id = ? AND thread_id = ?",
        vaultId,
        PROJECT_WORKSPACE_THREAD_ID,
      )
      .map(toWorkspace);
  }

  /**
   * A new workspace starts with two equal hashes and isn't listed. A write moves `manifest_hash`
   * from h0 to h1, and it is listed until h1 is noted as folded. If another write makes it h2
   * before h1 is noted, the two still differ and it stays listed. `IS NOT` also counts null
   * against a hash as a difference.
   */
  async listUnfoldedWorkspaces(): Promise<AgentWorkspace[]> {
    return this.#connect()
      .all<StoredRow>(
        `SELECT * FROM agent_workspaces
         WHERE thread_id = ? AND status = 'active' AND folded_manifest_hash IS NOT manifest_hash`,
        PROJECT_WORKSPACE_THREAD_ID,
      )
      .map(toWorkspace);
  }

  /** Replaces what is stored under the same id. */
  async saveWorkspace(workspace: AgentWorkspace): Promise<void> {
    await this.#write((connection) => put(connection, WORKSPACES, workspaceFormat.toRow(workspace)));
  }

  /** Changes only what is given, so that two who change different things don't undo each other's work. */
  async updateWorkspace(
    changes: Pick<AgentWorkspace, "workspaceId"> & Partial<AgentWorkspace>,
  ): Promise<void> {
    // An id without a row changes nothing and raises no error.
    await this.#write((connection) => change(connection, WORKSPACES, workspaceFormat.toRow(changes)));
  }

  async saveManifestEntry(entry: WorkspaceManifestEntry): Promise<void> {
    // The earlier entry has to go first, since the new one takes over its path.
    await this.#write((connection) => {
      forgetEarlierFile(connection, entry);
      put(connection, ENTRIES, entryFormat.toRow(entry));
    });
  }

  /**
   * Unlike saving, this never creates a row. A moved entry comes with its new path, so what gets
   * cleared is an entry left at the target.
   */
  async updateManifestEntry(entry: WorkspaceManifestEntry): Promise<void> {
    await this.#write((connection) => {
      forgetEarlierFile(connection, entry);
      change(connection, ENTRIES, entryFormat.toRow(entry));
    });
  }

  /** The entry of a file that is there. */
  async findManifestEntry(workspaceId: string, logicalPath: string): Promise<WorkspaceManifestEntry | null> {
    const row = this.#connect().get<StoredRow>(
      `SELECT * FROM agent_workspace_manifest_entries
       WHERE workspace_id = ? AND logical_path = ? AND revoked_at IS NULL`,
      workspaceId,
      logicalPath,
    );
    return row ? toEntry(row) : null;
  }

  /**
   * Includes revoked entries; whoever wants only the present files filters on `revokedAt`.
   */
  async listManifestEntries(workspaceId: string): Promise<WorkspaceManifestEntry[]> {
    return this.#connect()
      .all<StoredRow>(
        `SELECT * FROM agent_workspace_manifest_entries WHERE workspace_id = ? ${ENTRY_ORDER}`,
        workspaceId,
      )
      .map(toEntry);
  }

  /**
   * Leaves out what is already revoked, so revoking a grant again after a failure halfway goes on
   * with the rest.
   */
  async listManifestEntriesByGrant(workspaceId: string, grantId: string): Promise<WorkspaceManifestEntry[]> {
    return this.#connect()
      .all<StoredRow>(
        `SELECT * FROM agent_workspace_manifest_entries
         WHERE workspace_id = ? AND grant_id = ? AND revoked_at IS NULL ${ENTRY_ORDER}`,
        workspaceId,
        grantId,
      )
      .map(toEntry);
  }

  async findManifestEntryOfGrant(grantId: string): Promise<WorkspaceManifestEntry | null> {
    // `entry.*` keeps the columns of the joined workspace out of the row that is parsed as an
    // entry. The join drops entries whose workspace is no longer active.
    const row = this.#connect().get<StoredRow>(
      `SELECT entry.* FROM agent_workspace_manifest_entries AS entry JOIN agent_workspaces USING (workspace_id)
       WHERE grant_id = ? AND revoked_at IS NULL AND status = 'active' LIMIT 1`,
      grantId,
    );
    return row ? toEntry(row) : null;
  }

  /** For folders that were deleted: the names of files tell something, too. */
  async forgetDeletedFiles(): Promise<void> {
    await this.#write((connection) => connection.run(FORGET_DELETED_FILES, PROJECT_WORKSPACE_THREAD_ID));
  }

  /**
   * Removes the entries for good, revoked or not, but leaves the workspace's own row.
   */
  async deleteManifestEntries(workspaceId: string): Promise<void> {
    const sql = "DELETE FROM agent_workspace_manifest_entries WHERE workspace_id = ?";
    await this.#write((connection) => connection.run(sql, workspaceId));
  }

  #write(write: (connection: QueryConnection) => void): Promise<void> {
    // Hands on the function rather than a connection, so that the connection isn't fixed before
    // the write runs.
    return writeWithoutStalling(this.#connect, write);
  }
}

const toWorkspace = (row: StoredRow) => AgentWorkspaceSchema.parse(workspaceFormat.toRecord(row));
const toEntry = (row: StoredRow) => WorkspaceManifestEntrySchema.parse(entryFormat.toRecord(row));

/** Only one entry can have a path, and whoever takes it has found no file there. */
function forgetEarlierFile(
  connection: QueryConnection,
  { workspaceId, logicalPath, entryId }: WorkspaceManifestEntry,
): void {
  // Doesn't look at `revoked_at`, so a caller must make sure beforehand that no present file has
  // the path. If e1 was revoked at `a.txt` and e2 is saved there, e1's row goes. When e1 itself is
  // updated, `entry_id <> ?` spares it.
  connection.run(
    `DELETE FROM agent_workspace_manifest_entries
     WHERE workspace_id = ? AND logical_path = ? AND entry_id <> ?`,
    workspaceId,
    logicalPath,
    entryId,
  );
}

function put(connection: QueryConnection, { table, key }: typeof ENTRIES, row: StoredRow): void {
  // Only a clash on the key column turns into an update. A clash on another unique column still
  // fails, and the service relies on that error to find who won a race for the same scope.
  connection.run(
    connection.compose
      .insertInto(table)
      .values(row)
      .onConflict((conflict) => conflict.column(key).doUpdateSet(row)),
  );
}

function change(connection: QueryConnection, { table, key }: typeof ENTRIES, row: StoredRow): void {
  // `row` must contain the key, which picks the row and is set to the value it already has.
  connection.run(connection.compose.updateTable(table).set(row).where(key, "=", row[key]));
}

/*
 * Records commands given in conversations as rows that go from queued through running to an
 * outcome. Before a compaction is queued, the thread is searched for an unfinished one: if that is
 * live the new command is rejected, otherwise the old one is failed and the new one queued. What
 * is live is known only in memory, so after a restart whatever was left unfinished counts as
 * stale. The mark methods share one path that reads the row, lays the patch and the new status
 * over it and writes it back whole.
 */
import { randomUUID } from "node:crypto";
import type { PlainRecord } from "../../../../../../../shared/values.ts";
import type { QueryConnection } from "../../../../../database/connection/query-connection.ts";
import { writeWithoutStalling } from "../../../../../database/write-without-stalling.ts";
import {
  type CommandArtifact,
  type CommandArtifactRow,
  toCommandArtifact,
  toCommandArtifactRow,
} from "./command-artifact.ts";
import { parseArtifactMetadata } from "./parse-artifact-metadata.ts";

export interface NewCommandArtifact {
  readonly threadId: string;
  readonly command: string;
  readonly invocationId?: string | null | undefined;
  readonly runId?: string | null | undefined;
  readonly warnings?: readonly string[] | undefined;
  readonly metadata?: Readonly<PlainRecord> | undefined;
  readonly id?: string;
  readonly now?: string | undefined;
}

/** What is absent stays as it is. Metadata is laid over what there is. */
interface ArtifactPatch {
  readonly invocationId?: string | null | undefined;
  readonly warnings?: readonly string[] | undefined;
  readonly metadata?: Readonly<PlainRecord> | undefined;
  readonly now?: string | undefined;
}

/**
 * The names are those of CommandArtifact because #mark copies what is given by key.
 */
type CoveredMembers = Partial<
  Pick<
    CommandArtifact,
    "checkpointId" | "coveredStartMessageId" | "coveredEndMessageId" | "coveredMessageCount" | "rangeHash"
  >
>;

export type RunningPatch = ArtifactPatch & { readonly runId?: string | null | undefined };
export type SuccessPatch = ArtifactPatch & CoveredMembers & { readonly summary: string };
export type NoopPatch = ArtifactPatch & CoveredMembers & { readonly reason?: string };
export type FailedPatch = ArtifactPatch & CoveredMembers & { readonly failureReason: string };
export type RejectedPatch = ArtifactPatch & { readonly failureReason: string };

/**
 * The status is required, so that no mark leaves the old one in place by oversight.
 */
type ArtifactChanges = Partial<CommandArtifact> & Pick<CommandArtifact, "status">;

export const COMPACT_COMMAND = "compact";

const STALE_REASON = "The application ended before the conversation was compacted.";
const DUPLICATE_REASON = "The conversation is being compacted already.";

// Of this process. Only the application itself compacts, and it runs once: whatever else is unfinished never will be.
const liveCommands = new Set<string>();

/** Keeps the commands that users gave in conversations. A conversation is compacted once at a time. */
export class CommandArtifactStore {
  readonly #connection: QueryConnection;

  constructor(connection: QueryConnection) {
    this.#connection = connection;
  }

  /** The table comes with the database. */
  async initialize(): Promise<void> {}

  /** Already rejected when the conversation is being compacted. */
  async createQueued(command: NewCommandArtifact): Promise<CommandArtifact> {
    const id = command.id ?? randomUUID();
    const now = command.now ?? timestamp();
    const queued: CommandArtifact = {
      id,
      threadId: command.threadId,
      command: command.command,
      status: "queued",
      invocationId: command.invocationId ?? null,
      runId: command.runId ?? null,
      checkpointId: null,
      coveredStartMessageId: null,
      coveredEndMessageId: null,
      coveredMessageCount: null,
      rangeHash: null,
      summary: null,
      failureReason: null,
      warnings: normalizeWarnings(command.warnings),
      metadata: parseArtifactMetadata(command.metadata),
      createdAt: now,
      updatedAt: now,
      completedAt: null,
    };
    // Comes before the write, so that the row is not in the table while its id is unknown here;
    // another command could then take it for stale.
    liveCommands.add(id);
    return this.#write(() => {
      const active =
        queued.command === COMPACT_COMMAND ? this.#findActiveCompact(queued.threadId) : undefined;
      // The old command is ended before the new one is inserted, so that the thread does not hold
      // two unfinished compactions. The object read above still has the old status, queued or
      // running, and that is what the new row notes.
      if (active && isStale(active)) {
        this.#failStale(active, now, id);
        this.#insert(recovering(queued, active));
      } else {
        // A rejected command gets a row as well, and its caller learns of it from the status, not
        // from an error.
        this.#insert(active ? rejecting(queued, active) : queued);
      }
      return this.#read(id, `Failed to read inserted command artifact ${id}`);
    });
  }

  /** Ends what an earlier run of the application left unfinished. */
  async failInterrupted(now = timestamp()): Promise<void> {
    await this.#write(() => {
      const active = this.#connection
        .all<CommandArtifactRow>(
          "SELECT * FROM agent_command_artifacts WHERE command = ? AND status IN ('queued', 'running')",
          COMPACT_COMMAND,
        )
        .map(toCommandArtifact);
      // Commands that this process queued are passed over, even if they are still unfinished.
      for (const artifact of active) if (isStale(artifact)) this.#failStale(artifact, now);
    });
  }

  /**
   * Takes back the completion time that #mark sets by default, and clears an earlier failure
   * reason.
   */
  markRunning(id: string, patch: RunningPatch = {}): Promise<CommandArtifact> {
    return this.#mark(id, patch, { status: "running", failureReason: null, completedAt: null });
  }

  markSuccess(id: string, patch: SuccessPatch): Promise<CommandArtifact> {
    return this.#mark(id, patch, { status: "success", failureReason: null });
  }

  /**
   * The reason is stored as failureReason. Without one, what the row has there is left alone.
   */
  markNoop(id: string, { reason, ...patch }: NoopPatch = {}): Promise<CommandArtifact> {
    return this.#mark(id, patch, {
      status: "noop",
      summary: null,
      ...(reason !== undefined && { failureReason: reason }),
    });
  }

  /**
   * The failure reason comes in with the patch, while a summary stored before is removed.
   */
  markFailed(id: string, patch: FailedPatch): Promise<CommandArtifact> {
    return this.#mark(id, patch, { status: "failed", summary: null });
  }

  markRejected(id: string, patch: RejectedPatch): Promise<CommandArtifact> {
    return this.#mark(id, patch, { status: "rejected", summary: null });
  }

  /** The oldest first. */
  async listByThread({ threadId }: { readonly threadId: string }): Promise<CommandArtifact[]> {
    const sql = "SELECT * FROM agent_command_artifacts WHERE thread_id = ? ORDER BY created_at, id";
    return this.#connection.all<CommandArtifactRow>(sql, threadId).map(toCommandArtifact);
  }

  async findActiveCompact(threadId: string): Promise<CommandArtifact | null> {
    return this.#findActiveCompact(threadId) ?? null;
  }

  async getById(id: string): Promise<CommandArtifact | null> {
    return this.#find(id) ?? null;
  }

  async requireById(id: string): Promise<CommandArtifact> {
    return this.#read(id);
  }

  async deleteByThread(threadId: string): Promise<void> {
    const sql = "DELETE FROM agent_command_artifacts WHERE thread_id = ?";
    await this.#write(() => this.#connection.run(sql, threadId));
  }

  #write<Result>(write: () => Result): Promise<Result> {
    return writeWithoutStalling(() => this.#connection, write);
  }

  #mark(id: string, patch: ArtifactPatch, changes: ArtifactChanges): Promise<CommandArtifact> {
    return this.#write(() => {
      // These are taken out because they are not simply copied: metadata is merged with the stored
      // record, while given warnings replace the stored ones, so an empty list removes them.
      const { now: changedAt, metadata, warnings, ...members } = patch;
      const now = changedAt ?? timestamp();
      const stored = this.#read(id);
      // Undefined means not given and must not overwrite the stored value; null is kept and clears
      // it.
      const given = Object.entries(members).filter(([, value]) => value !== undefined);
      // Later entries win, so their order matters: the stored row, a completion time of now, what
      // the patch gives, and last what the status demands. For markRunning this sets the
      // completion time back to null. The row was read in the same write, so fields that nobody
      // mentions keep their current values.
      this.#update({
        ...stored,
        completedAt: now,
        updatedAt: now,
        ...Object.fromEntries(given),
        ...changes,
        warnings: warnings ? normalizeWarnings(warnings) : stored.warnings,
        metadata: { ...stored.metadata, ...parseArtifactMetadata(metadata) },
      });
      return this.#read(id);
    });
  }

  #find(id: string): CommandArtifact | undefined {
    const sql = "SELECT * FROM agent_command_artifacts WHERE id = ?";
    const row = this.#connection.get<CommandArtifactRow>(sql, id);
    return row && toCommandArtifact(row);
  }

  #read(id: string, complaint = `Command artifact ${id} not found`): CommandArtifact {
    const artifact = this.#find(id);
    if (!artifact) throw new Error(complaint);
    return artifact;
  }

  /**
   * Synchronous, so that createQueued can look and insert within one write. A command that is only
   * queued blocks others just as a running one does.
   */
  #findActiveCompact(threadId: string): CommandArtifact | undefined {
    const row = this.#connection.get<CommandArtifactRow>(
      `SELECT * FROM agent_command_artifacts
       WHERE thread_id = ? AND command = ? AND status IN ('queued', 'running')`,
      threadId,
      COMPACT_COMMAND,
    );
    return row && toCommandArtifact(row);
  }

  /**
   * Without a successor, as in failInterrupted, the metadata only says that the command was
   * recovered as stale.
   */
  #failStale(artifact: CommandArtifact, now: string, recoveredByArtifactId?: string): void {
    this.#update({
      ...artifact,
      status: "failed",
      failureReason: STALE_REASON,
      updatedAt: now,
      completedAt: now,
      metadata: {
        ...artifact.metadata,
        recoveredAsStaleActive: true,
        ...(recoveredByArtifactId && { recoveredByArtifactId }),
      },
    });
  }

  #insert(artifact: CommandArtifact): void {
    const { compose } = this.#connection;
    this.#connection.run(
      compose.insertInto("agent_command_artifacts").values(toCommandArtifactRow(artifact)),
    );
  }

  /**
   * Writes every column but the id, so it needs a whole artifact that was just read; outdated
   * fields would overwrite what is stored.
   */
  #update(artifact: CommandArtifact): void {
    const { id, ...columns } = toCommandArtifactRow(artifact);
    const { compose } = this.#connection;
    this.#connection.run(compose.updateTable("agent_command_artifacts").set(columns).where("id", "=", id));
  }
}

function isStale({ id }: CommandArtifact): boolean {
  return !liveCommands.has(id);
}

/**
 * Names the command it takes over from, as that one's metadata names this one in turn.
 */
function recovering(queued: CommandArtifact, stale: CommandArtifact): CommandArtifact {
  const recovered = { recoveredStaleArtifactId: stale.id, recoveredStaleArtifactStatus: stale.status };
  return { ...queued, metadata: { ...queued.metadata, ...recovered } };
}

/**
 * It ends the moment it begins, so both times are the same. The metadata points to the command
 * that stood in its way.
 */
function rejecting(queued: CommandArtifact, active: CommandArtifact): CommandArtifact {
  return {
    ...queued,
    status: "rejected",
    failureReason: DUPLICATE_REASON,
    completedAt: queued.createdAt,
    metadata: { ...queued.metadata, duplicateOfArtifactId: active.id, duplicateOfStatus: active.status },
  };
}

/**
 * Trims before comparing, so [" a ", "a", ""] gives ["a"]. The first place of each warning is
 * kept.
 */
function normalizeWarnings(warnings: readonly string[] = []): string[] {
  return [...new Set(warnings.map((warning) => warning.trim()).filter(Boolean))];
}

function timestamp(): string {
  return new Date().toISOString();
}

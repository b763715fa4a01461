/*
 * Declares the bundle in which the engine's stores travel together with a connection, as one
 * parameter for parts that need several of them.
 */
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { SummaryCheckpointStore } from "../memory/history/checkpoints/summary-checkpoint-store.ts";
import type { CommandArtifactStore } from "../memory/history/compaction/command-artifact-store.ts";
import type { StepJournalStore } from "../memory/journal/step-journal-store.ts";
import type { MessageStore } from "../memory/messages/message-store.ts";
import type { MessagePartsStore } from "../memory/parts/message-parts-store.ts";
import type { ThreadManager } from "../memory/threads/thread-manager.ts";

/** What was said and done in conversations, all in one database. */
export interface EngineStores {
  /**
   * The fields are readonly, so a part that is given the bundle can use a store but not put
   * another in its place for everyone else.
   */
  readonly connection: QueryConnection;
  readonly threadManager: ThreadManager;
  readonly messageStore: MessageStore;
  readonly messagePartsStore: MessagePartsStore;
  readonly summaryCheckpointStore: SummaryCheckpointStore;
  readonly commandArtifactStore: CommandArtifactStore;
  readonly stepJournalStore: StepJournalStore;
}

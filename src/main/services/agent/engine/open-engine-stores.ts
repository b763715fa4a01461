/*
 * Gathers the engine's stores over one query connection; the connection comes from the caller and
 * is not closed here.
 */
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { SummaryCheckpointStore } from "../memory/history/checkpoints/summary-checkpoint-store.ts";
import { CommandArtifactStore } from "../memory/history/compaction/command-artifact-store.ts";
import { StepJournalStore } from "../memory/journal/step-journal-store.ts";
import { openMemoryStores } from "../memory/open-memory-stores.ts";
import type { EngineStores } from "./engine-stores.ts";

export function openEngineStores(connection: QueryConnection): EngineStores {
  // Later entries win over earlier ones, so the three stores below replace anything of the same
  // name that the memory stores bring.
  return {
    connection,
    ...openMemoryStores(connection),
    summaryCheckpointStore: new SummaryCheckpointStore(connection),
    commandArtifactStore: new CommandArtifactStore(connection),
    stepJournalStore: new StepJournalStore(connection),
  };
}

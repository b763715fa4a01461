import { existsSync } from "node:fs";
import Database from "better-sqlite3";
import type { ThreadArtifact } from "../../../../../../shared/agent/thread-artifact.ts";
import { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { EventBlobReader } from "../../../event-store/event-blob-reader.ts";
import { EventStoreQuery } from "../../../event-store/event-store-query.ts";
import { restorePayloads } from "../../../event-store/restore-payloads.ts";
import { RunArtifactStore } from "../../jobs/run-artifact-store.ts";
import { CommandArtifactStore } from "../history/compaction/command-artifact-store.ts";
import { StepJournalStore } from "../journal/step-journal-store.ts";
import { ThreadArtifactProjector } from "./thread-artifact-projector.ts";

/** The databases are named by their paths. One that doesn't exist yet holds nothing. */
export interface ThreadArtifactTask {
  readonly threadId: string;
  readonly memoryPath: string;
  readonly jobsPath: string;
  readonly eventStorePath: string;
}

/** Belongs in a thread: runs leave behind whatever their tools answered. */
export async function listThreadArtifacts(task: ThreadArtifactTask): Promise<ThreadArtifact[]> {
  const { threadId, memoryPath, jobsPath, eventStorePath } = task;
  const [memory, jobs, eventStore] = [memoryPath, jobsPath, eventStorePath].map(openForReading);
  try {
    const projector = new ThreadArtifactProjector({
      commandArtifactStore: memory && new CommandArtifactStore(new QueryConnection(memory)),
      stepJournalStore: memory && new StepJournalStore(new QueryConnection(memory)),
      executionStore: jobs && new RunArtifactStore(new QueryConnection(jobs)),
      eventStoreQuery: eventStore && findWholeEvents(eventStore),
    });
    return await projector.listByThread({ threadId });
  } finally {
    for (const database of [memory, jobs, eventStore]) database?.close();
  }
}

/** What was kept from a model stands deep in the record of its context, which can be large. */
function findWholeEvents(eventStore: Database.Database): Pick<EventStoreQuery, "query"> {
  const events = new EventStoreQuery(eventStore);
  const blobReader = new EventBlobReader(eventStore);
  return {
    query: (request) => {
      const page = events.query(request);
      // One by one, since only so much is restored at a time.
      return { ...page, events: page.events.flatMap((event) => restorePayloads([event], blobReader)) };
    },
  };
}

function openForReading(path: string): Database.Database | undefined {
  return existsSync(path) ? new Database(path, { readonly: true }) : undefined;
}

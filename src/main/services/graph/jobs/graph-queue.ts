import { randomUUID } from "node:crypto";
import Database from "better-sqlite3";
import { z } from "zod";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import type { AugmentationJobDb, NewTask } from "../../augmentation/jobs/augmentation-job-db.ts";
import { connectJobDb } from "../../augmentation/jobs/connect-job-db.ts";
import { GraphProjectionKind, type GraphProjectionPayload } from "../projection/graph-projection-payload.ts";
import { type GraphJobSource, GraphJobSourceSchema } from "./graph-job-source.ts";

/** So many blocks make a task. While it runs, nobody else can write to the vault. */
export const CHUNK_SIZE = 1000;
/** So many tasks are written at once. */
const TASK_FLUSH_COUNT = 50;

const ParamsSchema = z.object({ source: GraphJobSourceSchema, jobId: z.string(), jobDbPath: z.string() });

export interface GraphQueueCounts {
  readonly added: number;
  readonly modified: number;
  readonly deleted: number;
  readonly tasks: number;
}

/** Lists the work of a graph job, in a thread: an import may have changed millions of blocks. */
export function fillGraphQueue({ db: vault }: Pick<WorkerDbClient, "db">, params: unknown): GraphQueueCounts {
  const { source, jobId, jobDbPath } = ParamsSchema.parse(params);
  const jobDb = connectJobDb(jobDbPath, jobId);
  try {
    const queue = new GraphQueue(jobDb, describeDatastore(vault, source));
    return source.isWhole ? queue.addDatastore(vault) : queue.addDiff(source.tempDbPath!);
  } finally {
    jobDb.close();
  }
}

type DatastoreFields = Omit<GraphProjectionPayload, "kind" | "sourceUids" | "formerNames">;

/** A block with the name that it had before, where no other bears that now. */
type ListedBlock = readonly [sourceUid: string, formerName?: string | null];

const SELECT_CHANGED = `
  SELECT source_uid, iif(former IN (SELECT source_uid FROM new_state), NULL, former) FROM (
    SELECT source_uid, iif(changes ->> '$[0].property' = 'source_uid', changes ->> '$[0].oldValue', NULL) AS former
    FROM diff_result WHERE diff_type = ? ORDER BY rowid)`;

/** Who goes back to an earlier state doesn't tell the data source, by whose name people are known. */
function describeDatastore(vault: QueryConnection, source: GraphJobSource): DatastoreFields {
  const { importId = "", vaultId, datastoreGuid, datasourceName = "" } = source;
  const row = vault.get<{ name: string }>(
    `SELECT datasource.name FROM datastore JOIN datasource ON datasource._id = datastore.datasource
      WHERE datastore.guid = ?`,
    datastoreGuid,
  );
  return { importId, vaultId, datastoreGuid, datasourceName: row?.name ?? datasourceName };
}

class GraphQueue {
  readonly #jobDb: AugmentationJobDb;
  readonly #datastore: DatastoreFields;
  #tasks: NewTask[] = [];
  #taskCount = 0;

  constructor(jobDb: AugmentationJobDb, datastore: DatastoreFields) {
    this.#jobDb = jobDb;
    this.#datastore = datastore;
  }

  addDiff(tempDbPath: string): GraphQueueCounts {
    const tempDb = new Database(tempDbPath, { readonly: true, fileMustExist: true });
    try {
      const blocksOf = tempDb.prepare<[string], ListedBlock>(SELECT_CHANGED).raw();
      const added = this.#add(GraphProjectionKind.ADDED, blocksOf.iterate("added"));
      const modified = this.#add(GraphProjectionKind.MODIFIED, blocksOf.iterate("modified"));
      const deleted = this.#add(GraphProjectionKind.DELETED, blocksOf.iterate("deleted"));
      return this.#finish({ added, modified, deleted });
    } finally {
      tempDb.close();
    }
  }

  /** As if all of its blocks had changed, since the graph may know some of them from earlier. */
  addDatastore(vault: QueryConnection): GraphQueueCounts {
    const blocks = vault.raw
      .prepare<[string], ListedBlock>(
        "SELECT source_uid FROM block WHERE datastore = (SELECT _id FROM datastore WHERE guid = ?)",
      )
      .raw();
    const modified = this.#add(GraphProjectionKind.MODIFIED, blocks.iterate(this.#datastore.datastoreGuid));
    this.#add(GraphProjectionKind.DELETED, []);
    return this.#finish({ added: 0, modified, deleted: 0 });
  }

  /** Adds a task even when there is nothing for it: deletions are looked for after every import. */
  #add(kind: GraphProjectionKind, blocks: Iterable<ListedBlock>): number {
    let count = 0;
    let chunk: ListedBlock[] = [];
    for (const block of blocks) {
      if (chunk.length === CHUNK_SIZE) {
        this.#addTask(kind, chunk);
        chunk = [];
      }
      chunk.push(block);
      count += 1;
    }
    this.#addTask(kind, chunk);
    return count;
  }

  #addTask(kind: GraphProjectionKind, blocks: readonly ListedBlock[]): void {
    const sourceUids = blocks.map(([sourceUid]) => sourceUid);
    const renamed = blocks.flatMap(([uid, formerName]) => (formerName ? [[uid, formerName] as const] : []));
    const formerNames = Object.fromEntries(renamed);
    this.#tasks.push({
      taskId: randomUUID(),
      sequence: this.#taskCount,
      payloadJson: JSON.stringify({ kind, sourceUids, formerNames, ...this.#datastore }),
    });
    this.#taskCount += 1;
    if (this.#tasks.length === TASK_FLUSH_COUNT) this.#flush();
  }

  #flush(): void {
    this.#jobDb.insertTasks(this.#tasks);
    this.#tasks = [];
  }

  #finish(counts: Omit<GraphQueueCounts, "tasks">): GraphQueueCounts {
    this.#flush();
    return { ...counts, tasks: this.#taskCount };
  }
}

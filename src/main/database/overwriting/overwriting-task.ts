import { existsSync } from "node:fs";
import { setTimeout as sleep } from "node:timers/promises";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { walCheckpoint } from "../worker/vault-maintenance.ts";
import { WorkerDbClient } from "../worker/worker-db-client.ts";
import { findDerivedTexts, forgetDerivedText } from "./forget-derived-texts.ts";
import { forgetTextsOfCalls } from "./forget-texts-of-calls.ts";
import { askForRenewal, RENEWED, RENEWED_WITH_TEXTS } from "./is-renewed.ts";

export interface OverwritingTask {
  readonly databasePath: string;
  /**
   * "texts" does it for what was deleted from the text indexes, and lets others write meanwhile. "file" writes the whole
   * file anew: connections overwrite what they delete, but no copy that was left where rows had to make room for others, and
   * nothing that earlier versions deleted. "later" has that done at the next start. "former" takes out what earlier versions
   * should not have written down, and spares a file that was written anew before and holds none of it.
   */
  readonly work: "texts" | "file" | "later" | "former";
  /** The actions that do more than read. Only "former" work asks for them. */
  readonly changingActions?: readonly string[];
}

const ROWS_AT_ONCE = 100;
/** An index of so many is built anew in a fraction of a second, for which nobody else can write. */
const QUICKLY_BUILT_PAGES = 500;
const MERGE_STEP_PAGES = 250;
/** Long enough for those who try again and again to write. */
const STEP_PAUSE_MS = 25;

const TEXT_INDEXES =
  "SELECT name FROM sqlite_schema WHERE type = 'table' AND sql LIKE 'CREATE VIRTUAL TABLE%fts5(%'";

const logger = OTelLoggerFactory.getLogger("kestrune.database.overwriting");

/** Leaves nothing of deleted texts in a database's file and its log. Belongs in a thread. */
export async function runOverwritingTask(task: OverwritingTask): Promise<void> {
  const { databasePath, work, changingActions = [] } = task;
  // Deleted meanwhile, it would come back as an empty one.
  if (!existsSync(databasePath)) return;
  const client = new WorkerDbClient({ dbPath: databasePath });
  await client.connect();
  try {
    if (work === "texts") await overwriteDeletedTexts(client);
    if (work === "former") await forgetFormerTexts(client, new Set(changingActions));
    if (work === "file") {
      await client.execute("VACUUM");
      markAsRenewed(client);
    }
    if (work === "later") askForRenewal(client.raw);
    await walCheckpoint(client, { mode: "TRUNCATE" }, logger);
  } finally {
    await client.close();
  }
}

async function forgetFormerTexts(
  client: WorkerDbClient,
  changingActions: ReadonlySet<string>,
): Promise<void> {
  const mark = Number(client.raw.pragma("application_id", { simple: true }));
  const derived = findDerivedTexts(client.db);
  for (let start = 0; start < derived.length; start += ROWS_AT_ONCE) {
    client.transactionSync(() => {
      // Whatever ends the process: what was taken out is still to be overwritten.
      askForRenewal(client.raw);
      for (const row of derived.slice(start, start + ROWS_AT_ONCE)) forgetDerivedText(client.db, row);
    });
    await sleep(STEP_PAUSE_MS);
  }
  const hadTexts = (await forgetTextsOfCalls(client.db, changingActions)) || derived.length > 0;
  if (!hadTexts && RENEWED_WITH_TEXTS.includes(mark)) markAsRenewed(client);
}

const markAsRenewed = ({ raw }: WorkerDbClient): unknown => raw.pragma(`application_id = ${RENEWED}`);

/**
 * A text index only notes what was deleted, and drops it when its parts are joined. Its own option to overwrite at once
 * takes a tenth of a second for each long text; joining all parts takes seconds, but as long for a thousand texts as for one.
 * Parts that were all smaller than the deleted text may keep its words even so: small indexes are built anew instead.
 */
async function overwriteDeletedTexts({ raw }: WorkerDbClient): Promise<void> {
  const countChanges = raw.prepare<[], number>("SELECT total_changes()").pluck();
  for (const index of raw.prepare<[], string>(TEXT_INDEXES).pluck().all()) {
    // The size of the file tells nothing: most of it may be payloads, or free.
    const isSmall = !raw.prepare(`SELECT 1 FROM "${index}_data" LIMIT 1 OFFSET ${QUICKLY_BUILT_PAGES}`).get();
    if (isSmall) {
      raw.exec(`INSERT INTO "${index}"("${index}") VALUES ('rebuild')`);
      continue;
    }
    const merge = raw.prepare(`INSERT INTO "${index}"("${index}", rank) VALUES ('merge', ?)`);
    // The first step has all parts joined, the others go on with it.
    for (let pages = -MERGE_STEP_PAGES; ; pages = MERGE_STEP_PAGES) {
      const changes = countChanges.get()!;
      merge.run(pages);
      // The statement itself counts as one.
      if (countChanges.get()! - changes < 2) break;
      await sleep(STEP_PAUSE_MS);
    }
  }
}

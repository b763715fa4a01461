/*
 * Takes a vault through imports, reparses and rewinds of made-up blocks and keeps what the block
 * table held after each event, so that tests can hold a rebuilt state against it. An import first
 * swaps the blocks that the plugin hands out and then runs; the state is read back under the
 * sequence number of the new event. Rebuilding goes the other way, from the packages to a
 * temporary database that is closed once its rows are read. The generators at the end draw from a
 * seeded source, so a failing history can be repeated by its seed.
 */
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { OTelLoggerFactory } from "../../../../../core/logging/otel-logger-factory.ts";
import { type Random, randomFrom } from "../../../../../libs/testing/random-from.ts";
import { tempFolder } from "../../../../../libs/testing/temp-folder.ts";
import { rewindNotes } from "../../../../../services/datastore/rewind/testing/rewind-notes.ts";
import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import type { TempDatabase } from "../../../framework/temp-database.ts";
import { TempDbManager } from "../../../framework/temp-db-manager.ts";
import { TestPlugin } from "../../../pipeline/test-plugin.ts";
import { NotesVault } from "../../../pipeline/testing/notes-import.ts";
import {
  backfillVerifyChain,
  type ChainVerifyDeps,
  type ChainVerifyOptions,
} from "../backfill-verify-chain.ts";
import { queryDatastoreHistory } from "../query-datastore-history.ts";
import { type ReconstructionOptions, reconstructBlockState } from "../reconstruct-block-state.ts";

/**
 * Includes surrounding spaces, a letter outside ASCII and a leading "#". The order matters, since
 * `randomBlocks` keeps it and lets a block be held only by one that stands earlier.
 */
const UIDS = [" a ", "b", "c", "d", "e", "f", "é", "#g", "h"];
const CONTENTS = [
  "Alpha",
  "  Beta\n\tgamma  ",
  "",
  '"quoted", with commas',
  "Ünïcode 漢字 🦉",
  "two\r\nlines",
  "# kestrune",
];
const TIMES = [0, 1, 1_700_000_000_000].map((time) => new Date(time));
const METADATA = [
  undefined,
  { shape: ["a", "b"] },
  { entity: { type: "Note", properties: { name: " x " } } },
];

/** Everything of a block that an import stores. */
const SELECT_STATE = `
  SELECT block.source_uid, block.content, block.ctime, block.mtime, block.structure_type, block.is_boundary,
    block.is_entry, parent.source_uid AS container, block.sequence, block.metadata,
    (SELECT json_group_object(name.type, date.date_value ORDER BY name.type)
     FROM block_dates AS date JOIN block_date_types AS name ON name._id = date.type
     WHERE date.block = block._id) AS additional_dates
  FROM block LEFT JOIN block AS parent ON parent._id = block.container ORDER BY block.source_uid`;
/**
 * Has the same column names and row order as `SELECT_STATE`, so the two results can be compared as
 * they are. The container is already a `source_uid` here and needs no join.
 */
const SELECT_REBUILT = `
  SELECT source_uid, content, ctime, mtime, structure_type, is_boundary, is_entry, container, sequence, metadata,
    additional_dates
  FROM new_state ORDER BY source_uid`;

export type State = readonly Readonly<Record<string, unknown>>[];

/** A datastore whose source is made of whatever blocks a test wants, with all states that it went through. */
export class BlockHistory {
  /**
   * By event sequence, in the order in which the events happened; `createRandomHistory` relies on
   * the newest being last.
   */
  readonly states = new Map<number, State>();
  readonly vault: NotesVault;
  readonly tempDbManager: TempDbManager;
  /**
   * Empty until the first import has run, which is how `import` knows whether to name an existing
   * datastore.
   */
  datastoreGuid = "";
  #blocks: readonly PluginBlockOutput[] = [];

  private constructor() {
    // Inside the plugin's class `this` is the plugin, so this function carries the history in. It
    // looks up the blocks at each run, not when the plugin is made, so every import gets its own.
    const takeBlocks = () => this.#blocks;
    class BlocksPlugin extends TestPlugin {
      override async transform() {
        return [...takeBlocks()];
      }
    }
    const folder = tempFolder();
    this.vault = new NotesVault(folder, () => new BlocksPlugin());
    this.tempDbManager = new TempDbManager({ tempDir: join(folder, "temporary") });
  }

  /**
   * Has to be called within a running test, because the vault's client is closed by a hook of that
   * test. The source is written without notes, as the blocks come from the plugin.
   */
  static async create(): Promise<BlockHistory> {
    const history = new BlockHistory();
    await history.vault.open();
    onTestFinished(() => history.vault.client.close());
    history.vault.writeSource([]);
    return history;
  }

  get datastoreDir(): string {
    return join(this.vault.folder, "datastores", this.datastoreGuid);
  }

  /**
   * Takes the first datastore row of the vault, so it can be read only after an import has made
   * one; before that it throws.
   */
  get options() {
    const { datastoreDir, datastoreGuid, tempDbManager } = this;
    const { db: vaultDb } = this.vault.client;
    const datastoreId = vaultDb.get<{ _id: number }>("SELECT _id FROM datastore")!._id;
    return { datastoreDir, datastoreGuid, datastoreId, tempDbManager, vaultDb };
  }

  async import(blocks: readonly PluginBlockOutput[]): Promise<void> {
    // Has to be set before the run, during which the plugin asks for the blocks.
    this.#blocks = blocks;
    await this.#run(this.datastoreGuid ? { datastoreId: this.datastoreGuid } : {});
  }

  /**
   * Hands out the blocks of the last import once more. After a rewind these are still the imported
   * ones, not those that the rewind brought back.
   */
  async reparse(): Promise<void> {
    await this.#run({ datastoreId: this.datastoreGuid, forceReparse: true });
  }

  async rewind(targetSequence: number): Promise<void> {
    const outcome = await rewindNotes(this.vault, this.datastoreGuid, targetSequence);
    if (outcome.status !== "completed") throw new Error(`The rewind ended with "${outcome.status}"`);
    this.#noteState(outcome.newEventSequence);
  }

  reconstruct(targetSequence: number, options: Partial<ReconstructionOptions> = {}): Promise<TempDatabase> {
    return reconstructBlockState({ ...this.options, targetSequence, ...options });
  }

  /** What an earlier event left, as the later ones tell it. */
  async rebuild(targetSequence: number): Promise<State> {
    const tempDb = await this.reconstruct(targetSequence);
    try {
      // The rows are all read before `finally` closes the database, so the result outlives it.
      return tempDb.all(SELECT_REBUILT);
    } finally {
      await this.tempDbManager.close(tempDb.importId);
    }
  }

  verifyChain(options: Partial<ChainVerifyOptions> = {}, deps: Partial<ChainVerifyDeps> = {}) {
    const { vaultDb, datastoreGuid } = this.options;
    return backfillVerifyChain(
      { ...this.options, ...options },
      {
        listChain: (cursor) => queryDatastoreHistory(vaultDb, datastoreGuid, 2, cursor),
        logger: OTelLoggerFactory.getLogger("test"),
        ...deps,
      },
    );
  }

  async #run(input: object): Promise<void> {
    const { datastoreGuid = "", eventSequence } = await this.vault.import(input);
    this.datastoreGuid = datastoreGuid;
    // A run that made no event adds no state, so the number of states can lag behind the number of
    // imports.
    if (eventSequence) this.#noteState(eventSequence);
  }

  /**
   * Reads the blocks of the whole vault without asking for a datastore, so the states are right
   * only while the vault holds just one.
   */
  #noteState(eventSequence: number): void {
    this.states.set(eventSequence, this.vault.client.db.all(SELECT_STATE));
  }
}

/** So many blocks, of which the last has not had its final text yet. */
export function noteBlocks(count: number): PluginBlockOutput[] {
  // For a count of 3 the contents are "Text 0", "Text 1" and "Draft".
  return Array.from({ length: count }, (_, index) => ({
    source_uid: `note-${index}`,
    content: index === count - 1 ? "Draft" : `Text ${index}`,
    container: null,
    sequence: index,
    structure_type: "sequence",
    is_boundary: true,
    is_entry: true,
    ctime: new Date(index),
    mtime: new Date(index),
  }));
}

/** Blocks with all that can make one hard to keep. */
export function randomBlocks(pick: Random): PluginBlockOutput[] {
  // Each name stands a chance of being left out, so blocks appear and vanish between imports. The
  // draws depend on their order: one more call to `pick` changes all that follow for the same
  // seed.
  const chosen = UIDS.filter(() => pick([true, true, false]));
  return chosen.map((source_uid, index) => {
    // Whatever stands before a block can hold it.
    const container = pick([null, ...chosen.slice(0, index)]);
    // The time 0 is a `Date` object and therefore truthy, so it is kept as a due date below; only
    // undefined leaves the dates out.
    const date = pick([undefined, ...TIMES]);
    const metadata = pick(METADATA);
    // Drawn ahead of the object because `is_boundary` depends on it: a block without a container,
    // or one that is an entry, is always a boundary.
    const isEntry = pick([true, false]);
    return {
      source_uid,
      container,
      content: pick(CONTENTS),
      sequence: pick([0, 1, 2]),
      ctime: pick(TIMES),
      mtime: pick(TIMES),
      structure_type: pick(["sequence", "tree"] as const),
      is_boundary: container === null || isEntry || pick([true, false]),
      is_entry: isEntry,
      ...(date && { additional_dates: { due: date } }),
      ...(metadata && { metadata }),
    } as PluginBlockOutput;
  });
}

/** A datastore that has gone through a number of states. */
export async function createRandomHistory(seed: number, events: number): Promise<BlockHistory> {
  const pick = randomFrom(seed);
  const history = await BlockHistory.create();
  await history.import(randomBlocks(pick));
  // Counts states rather than rounds, as an import may make no event.
  while (history.states.size < events) {
    // The newest state is no goal for a rewind. With events 1, 2 and 3 the choice is between 1 and
    // 2; with a single one it is empty, and an import takes the rewind's place.
    const earlier = [...history.states.keys()].slice(0, -1);
    const next = pick(["import", "import", "reparse", "rewind"]);
    if (next === "reparse") await history.reparse();
    else if (next === "rewind" && earlier.length > 0) await history.rewind(pick(earlier));
    else await history.import(randomBlocks(pick));
  }
  return history;
}

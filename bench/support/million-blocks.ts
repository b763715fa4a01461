/*
 * Creates vault databases with made-up but repeatable content. For each planned datastore, a
 * writer inserts the datastore and then receives whole items, such as a mail with its parts, until
 * the datastore has its share of the blocks. Each added block is returned with its place in the
 * tree, and an item passes that on as the parent of the next blocks. All writers draw from one
 * random generator, so a changed order of draws alters everything that follows.
 */
import Database from "better-sqlite3";
import { QueryConnection } from "../../src/main/database/connection/query-connection.ts";
import { REBUILD_BLOCK_FULL_TEXT } from "../../src/main/database/vault/schema/block-full-text.ts";
import {
  createBlockFts,
  createVaultIndexes,
  createVaultTables,
  createVaultViews,
} from "../../src/main/database/vault/schema/create-vault-schema.ts";
import { CURRENT_VAULT_SCHEMA_VERSION } from "../../src/main/database/vault/schema/vault-schema-version.ts";
import { seededRandom, ZipfText } from "./zipf-text.ts";

const NEWEST_MS = Date.UTC(2025, 0, 1);
const TEN_YEARS_MS = 10 * 365 * 86_400_000;

/**
 * Without both a type and a shape, the block's metadata is null, and its properties then survive
 * only in the property text.
 */
interface BlockContent {
  readonly type?: string;
  readonly words: number;
  readonly shape?: readonly string[];
  readonly properties?: Readonly<Record<string, string>>;
  readonly isBoundary?: boolean;
  readonly isEntry?: boolean;
  readonly startDate?: number;
}

/**
 * What a child needs to know of its parent. For a root, rootId is its own id, and idPath ends with
 * the block's own source uid.
 */
interface PlacedBlock {
  readonly id: number;
  readonly rootId: number;
  readonly idPath: readonly string[];
}

/** Adds one thing, with all blocks that it consists of. */
type AddItem = (store: DatastoreWriter, top: PlacedBlock | undefined) => void;

interface DatastorePlan {
  readonly name: string;
  readonly share: number;
  /** All of the datastore's things lie in one folder, which makes a very wide node. */
  readonly hasRoot?: boolean;
  readonly addItem: AddItem;
}

const BLOCKS_PER_CONVERSATION = 20;

const addMail: AddItem = (store, top) => {
  const { blockCount } = store;
  const answered = `<${blockCount - (blockCount % BLOCKS_PER_CONVERSATION)}@example.org>`;
  const ids = { message_id: `${blockCount}@example.org`, thread_id: `thread_${blockCount}@example.org` };
  const properties = {
    from: store.text.words(2),
    subject: store.text.words(5),
    ...ids,
    in_reply_to: answered,
  };
  const mail = store.add({ type: "Email", words: 8, properties, isBoundary: true, isEntry: true }, top);
  store.add({ words: 20 }, mail);
  // With the mail itself and the part above, this makes five blocks, on which the grouping of
  // answers relies.
  for (const longest of [30, 80, 200]) store.add({ words: store.upTo(longest) }, mail);
};

const addChat: AddItem = (store) => {
  const chat = store.add({ type: "Conversation", words: 6, isBoundary: true, isEntry: true });
  for (let turn = 0; turn < 30; turn += 1) store.add({ type: "Message", words: store.upTo(60) }, chat);
};

const addPost: AddItem = (store, top) => {
  store.add({ type: "Post", words: store.upTo(60), isBoundary: true, isEntry: true }, top);
};

const addFolder: AddItem = (store) => {
  const folder = { words: 2, shape: ["structural", "container", "folder"], isBoundary: true };
  let parent = store.add(folder);
  for (let depth = 0; depth < 4; depth += 1) {
    // The new folder becomes the parent of the next, so they nest five deep. The outermost holds
    // no files and the others ten each: 1 + 4 * 11 = 45 blocks.
    parent = store.add(folder, parent);
    for (let file = 0; file < 10; file += 1) {
      store.add({ type: "File", words: 4, isBoundary: true, isEntry: true }, parent);
    }
  }
};

const addEvent: AddItem = (store) => {
  // Drawn apart from the block's own time, so an event's date says nothing about when its block
  // was created.
  const startDate = store.moment();
  store.add({ type: "Event", words: store.upTo(15), isBoundary: true, isEntry: true, startDate });
};

const addBookmark: AddItem = (store) => {
  const properties = { url: `https://${store.text.words(1)}.example/${store.text.words(1)}` };
  store.add({ type: "Bookmark", words: store.upTo(12), properties, isBoundary: true, isEntry: true });
};

/**
 * The shares add up to 1. Keep it so when adding a datastore, or the vault gets more or fewer
 * blocks than asked for.
 */
const DATASTORES: readonly DatastorePlan[] = [
  { name: "Mail", share: 0.45, addItem: addMail },
  { name: "Mail archive", share: 0.15, hasRoot: true, addItem: addMail },
  { name: "Chats", share: 0.14, addItem: addChat },
  { name: "Posts", share: 0.1, hasRoot: true, addItem: addPost },
  { name: "Files", share: 0.1, addItem: addFolder },
  { name: "Calendar", share: 0.04, addItem: addEvent },
  { name: "Bookmarks", share: 0.02, addItem: addBookmark },
];

/** Creates a vault database in a new file and fills it, with every index, view and the full-text index. */
export function createFilledVault(path: string, blockCount: number): void {
  const raw = new Database(path);
  try {
    // SQLite takes auto_vacuum into account only before the first table exists. With the journal
    // off, nothing can be rolled back, so a file whose filling failed is of no use.
    for (const setting of ["auto_vacuum = INCREMENTAL", "journal_mode = OFF", "synchronous = OFF"]) {
      raw.pragma(setting);
    }
    // A negative size counts KiB, here 256,000 of them.
    raw.pragma("cache_size = -256000");
    const vault = new QueryConnection(raw);
    createVaultTables(vault);
    addBlocks(vault, blockCount);
    // Indexes come after the rows, so each is built once instead of being updated at every insert.
    createVaultIndexes(vault);
    createVaultViews(vault);
    createBlockFts(vault);
    // The full-text index is created after the blocks and knows them only through this rebuild.
    vault.run(REBUILD_BLOCK_FULL_TEXT);
    raw.pragma(`user_version = ${CURRENT_VAULT_SCHEMA_VERSION}`);
    // Stays in the file for later connections, unlike the settings used for filling.
    raw.pragma("journal_mode = WAL");
  } finally {
    raw.close();
  }
}

/** Adds about this many blocks to a vault: mails, chats, posts, files, events and bookmarks. */
export function addBlocks(vault: QueryConnection, blockCount: number): void {
  const random = seededRandom(1);
  const text = new ZipfText(random);
  vault.transaction(() => {
    for (const plan of DATASTORES) {
      const store = new DatastoreWriter(vault, plan.name, random, text);
      // Added even for a blockCount of 0, so an "empty" vault has seven datastores and two blocks.
      // insertBare relies on there being a highest block id.
      const top = plan.hasRoot ? store.add({ words: 2, isBoundary: true }) : undefined;
      // Items are never cut off, so a datastore may exceed its share: of 1,000 blocks, the chats
      // should get 140 but get five conversations of 31, which is 155.
      while (store.blockCount < blockCount * plan.share) plan.addItem(store, top);
    }
  });
}

class DatastoreWriter {
  readonly text: ZipfText;
  blockCount = 0;
  readonly #random: () => number;
  readonly #datastore: number | bigint;
  readonly #insertBlock: Database.Statement<unknown[]>;
  readonly #insertDate: Database.Statement<unknown[]>;

  constructor(vault: QueryConnection, name: string, random: () => number, text: ZipfText) {
    this.#random = random;
    this.text = text;
    const datasource = vault.run("INSERT INTO datasource (name, ctime, mtime) VALUES (?, 1, 1)", name);
    this.#datastore = vault.run(
      `INSERT INTO datastore (guid, name, description, status, ctime, mtime, datasource, source_domain, source_uri)
       VALUES (?, ?, '', 'active', 1, 1, ?, ?, '')`,
      `guid-${name}`,
      name,
      datasource.lastInsertRowid,
      name,
    ).lastInsertRowid;
    // Every writer runs this on the same vault, hence OR IGNORE. The insert of dates below has
    // this id 1 written into it.
    vault.run("INSERT OR IGNORE INTO block_date_types (_id, type) VALUES (1, 'startDate')");
    this.#insertDate = vault.raw.prepare(
      "INSERT INTO block_dates (block, type, date_value) VALUES (?, 1, ?)",
    );
    this.#insertBlock = vault.raw.prepare(
      `INSERT INTO block (source_uid, content, property_text, sequence, ctime, mtime, is_boundary, is_entry,
         datastore, container, root_id, annotations_text, annotations_blocks, annotations_marks, metadata, id_path)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, '', '[]', '[]', ?, ?)`,
    );
  }

  /**
   * The parent must have been inserted before. Below a root "3-1" with id 7, the second block is
   * stored with root_id 7 and id_path ["3-1"], and is returned with the path ["3-1","3-2"] for its
   * own children.
   */
  add(block: BlockContent, parent?: PlacedBlock): PlacedBlock {
    const { type, words, shape, properties = {}, isBoundary = false, isEntry = false, startDate } = block;
    // Counted first, so uids and sequences begin at 1, whereas addMail reads the count from before
    // its mail.
    this.blockCount += 1;
    const sourceUid = `${this.#datastore}-${this.blockCount}`;
    const time = this.moment();
    const id = Number(
      this.#insertBlock.run(
        sourceUid,
        this.text.words(words),
        Object.values(properties).join("\n"),
        this.blockCount,
        time,
        time,
        Number(isBoundary),
        Number(isEntry),
        this.#datastore,
        parent?.id ?? null,
        parent?.rootId ?? null,
        type || shape ? JSON.stringify({ entity: { type, properties }, shape }) : null,
        JSON.stringify(parent?.idPath ?? []),
      ).lastInsertRowid,
    );
    // Compares with undefined, so that a date of 0 would be stored too.
    if (startDate !== undefined) this.#insertDate.run(id, startDate);
    return { id, rootId: parent?.rootId ?? id, idPath: [...(parent?.idPath ?? []), sourceUid] };
  }

  moment(): number {
    return Math.floor(NEWEST_MS - this.#random() * TEN_YEARS_MS);
  }

  /** Short texts are more common than long ones. */
  upTo(longest: number): number {
    // Squaring favours small numbers: a draw of 0.5 with a longest of 200 gives 1 + 50 = 51 words.
    // The result lies between 1 and `longest`.
    return 1 + Math.floor(this.#random() ** 2 * longest);
  }
}

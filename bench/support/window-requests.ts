/*
 * Prepares named kinds of read requests for a filled vault, without running them. The database is
 * first opened read-only for the counts and ids that requests need, and closed again. What is
 * returned are pairs of a query name and a function, and the function draws its words, offsets and
 * ids when it is called. All draws come from one seeded generator, so the values depend on the
 * order in which requests are made, and the same order on the same vault gives the same requests.
 */
import Database from "better-sqlite3";
import type { UiFilter, UiSort } from "../../shared/data-grid/ui-records.ts";
import type {
  VaultQueryName,
  VaultQueryRequest,
} from "../../src/main/services/data-grid/reader/vault-queries.ts";
import { seededRandom, wordOf } from "./zipf-text.ts";

/** Makes a request of its kind, each time a different one. */
export type RequestKind = {
  /**
   * Indexing the mapped type by all names gives a union of pairs, in which a name stays tied to
   * its own request type. A plain pair of two unions would let "search" go with a request for
   * "blocks".
   */
  [Name in VaultQueryName]: readonly [name: Name, request: () => VaultQueryRequest<Name>];
}[VaultQueryName];

export interface WindowRequests {
  readonly common: Readonly<Record<string, RequestKind>>;
  /** These have to go through much of the vault. */
  readonly slow: Readonly<Record<string, RequestKind>>;
}

const PAGE = 50;
const DOCUMENT_PAGE = 200;
const MONTH_MS = 30 * 86_400_000;

const NAVIGATION = { field: "navTreeOnly", operator: "eq", value: true };
const ENTRIES = { field: "isEntry", operator: "eq", value: true };
const WITHOUT_FOLDERS = { field: "withoutFolders", operator: "eq", value: true };
const NEWEST_FIRST = [{ field: "editedTime", direction: "desc" }] as const;
const BY_CONTENT: UiSort[] = [{ field: "content", direction: "asc" }];
const NEWLY_CREATED_FIRST = [{ field: "createdTime", direction: "desc" }] as const;

/** What the window asks of a vault that `createFilledVault` has filled. */
export function describeWindowRequests(path: string): WindowRequests {
  // One generator serves the samples, words and offsets below. An additional draw anywhere shifts
  // all values that are drawn after it.
  const random = seededRandom(2);
  // A whole number from 0 up to, but not including, `end`. An `end` of 0 gives 0, and fractions
  // such as `blockCount / 11` are fine, because rounding comes last.
  const upTo = (end: number) => Math.floor(random() * end);
  // A higher rank is a rarer word: these are the ranks 10,000 to 49,999, and those of `commonWord`
  // are 200 to 2199.
  const rareWord = () => wordOf(10_000 + upTo(40_000));
  const commonWord = () => wordOf(200 + upTo(2000));
  const commonLetters = () => ["ing", "ang", "str", "ear"][upTo(4)]!;

  // Needed only for the lookups below. `readNumber` and `sample` use this connection, so they must
  // not be called from within a request, which is made after it is closed.
  const vault = new Database(path, { readonly: true });
  // The highest id stands for the number of blocks. Requests also draw ids from 1 up to it, which
  // relies on ids without gaps.
  const blockCount = readNumber("SELECT max(_id) FROM block");
  const mail = inDatastore("Mail");
  const archive = topOf("Mail archive");
  const posts = topOf("Posts");
  // Blocks without a container are the tops of their trees, so these are whole mails rather than
  // their parts.
  const mails = sample(`datastore = ${mail.value} AND container IS NULL`);
  const chats = sample(`datastore = ${inDatastore("Chats").value} AND container IS NULL`);
  const folders = sample(`datastore = ${inDatastore("Files").value} AND is_entry = 0`);
  const archived = sample(`root_id = ${archive}`);
  const bookmarks = inDatastore("Bookmarks");
  vault.close();

  return {
    common: {
      "smallest request": ["names", () => undefined],
      blocks: list([], []),
      "blocks, deep": list([], [], blockCount / 2),
      "blocks, oldest first, deep": list([], [{ field: "editedTime", direction: "asc" }], blockCount / 2),
      entries: list([ENTRIES], []),
      "entries, deep": list([ENTRIES], [], blockCount / 10),
      table: list([WITHOUT_FOLDERS, ENTRIES], NEWEST_FIRST),
      "table, deep": list([WITHOUT_FOLDERS, ENTRIES], NEWEST_FIRST, blockCount / 10),
      "table with a common word": [
        "blocks",
        () => {
          // Built inside the function, so that each request looks for another word. `list` would
          // keep the filters it was given once.
          const filters = [WITHOUT_FOLDERS, ENTRIES, foundBy(commonWord())];
          return { filters, sorts: NEWEST_FIRST, pagination: pageFrom(0) };
        },
      ],
      navigation: list([NAVIGATION], []),
      "navigation, deep": list([NAVIGATION], [], blockCount / 10),
      "navigation of a datastore": list([NAVIGATION, mail], []),
      "navigation of a datastore, deep": list([NAVIGATION, mail], [], mails.count),
      "a datastore": list([mail], []),
      "a datastore, deep": list([mail], [], blockCount / 4),
      "a datastore by creation": list([mail], NEWLY_CREATED_FIRST),
      "a datastore by creation, deep": list([mail], NEWLY_CREATED_FIRST, blockCount / 4),
      "a small datastore by creation": list([bookmarks], NEWLY_CREATED_FIRST, blockCount / 100),
      "created within a month": [
        "blocks",
        () => {
          // Picks one of 48 spans of 30 days, counted from the start of 2020. A draw of 2 starts
          // 60 days in, on 1 March 2020, and ends on 31 March.
          const start = Date.UTC(2020, 0, 1) + upTo(48) * MONTH_MS;
          const filter = { field: "createdTime", operator: "between", value: [start, start + MONTH_MS] };
          return { filters: [filter], sorts: [], pagination: pageFrom(0) };
        },
      ],
      "blocks by start date": list([], [{ field: "startDate", direction: "desc" }], blockCount / 50),
      "blocks with a rare word": listWith(rareWord),
      "blocks with a common word": listWith(commonWord),
      "navigation with a rare word": listWith(rareWord, NAVIGATION),
      "navigation with a common word": listWith(commonWord, NAVIGATION),
      "bookmarks by address": list([{ field: "bookmarkUrl", operator: "contains", value: wordOf(100) }], []),
      "dead bookmarks": list([{ field: "deadBookmarkPreview", operator: "eq", value: true }], []),
      "conversation of a mail": [
        "blocks",
        () => {
          const filter = { field: "conversationOf", operator: "eq", value: mails.any() };
          return { filters: [filter], sorts: NEWLY_CREATED_FIRST, pagination: pageFrom(0) };
        },
      ],
      "place in the list": [
        "blockPosition",
        () => ({ ...ofBlocks([]), blockId: `${1 + upTo(blockCount)}`, sorts: [] }),
      ],
      "tree: top": tree([], () => null),
      "tree: navigation": tree([NAVIGATION], () => null),
      "tree: a datastore": tree([NAVIGATION, mail], () => null),
      "tree: a datastore by creation": tree([NAVIGATION, mail], () => null, mails.count, NEWLY_CREATED_FIRST),
      "tree: a datastore, deep": tree([NAVIGATION, mail], () => null, mails.count),
      "tree: wide node": tree([NAVIGATION], () => posts),
      "tree: wide node, deep": tree([NAVIGATION], () => posts, blockCount / 11),
      "tree: wide node, newest first": tree([NAVIGATION], () => posts, blockCount / 11, NEWEST_FIRST),
      "tree: folder": tree([NAVIGATION], folders.any),
      "tree: rare word": treeWith(rareWord),
      "tree: common word": treeWith(commonWord),
      "tree: place at the top": [
        "treePosition",
        () => ({ ...treeScope([NAVIGATION, mail], null), targetId: mails.any(), pageSize: PAGE }),
      ],
      "document: mail": document(mails.any),
      "document: chat": document(chats.any),
      "document: large": document(() => archive),
      "document: large, deep": document(() => archive, archived.count),
      "document: slice": [
        "boundedSlice",
        () => ({ database: path, targetBlockId: `${mails.any()}`, limit: DOCUMENT_PAGE }),
      ],
      "document: place in a large one": [
        "documentPosition",
        () => ({ database: path, rootId: `${archive}`, blockId: `${archived.any()}` }),
      ],
      documents: ["rootDocuments", () => ({ database: path })],
      "search: rare word": search(rareWord),
      "search: common word": search(commonWord),
      "search: two words": search(() => `${commonWord()} ${commonWord()}`),
      "search: common word, newest first": search(commonWord, NEWEST_FIRST),
      "search: common word in a datastore": search(commonWord, [], { datastoreIds: [mail.value] }),
      "groups: datastores": groups("datastoreId"),
      "groups: entries": groups("isEntry"),
      datastores: ["datastores", () => ({ filters: [], sorts: [], pagination: pageFrom(0) })],
    },
    slow: {
      "blocks by content": list([], BY_CONTENT),
      "blocks by content, at the end": list([], BY_CONTENT, 0, blockCount - 1000),
      "blocks by content, deep": list([], BY_CONTENT, blockCount),
      "place by content": [
        "blockPosition",
        () => ({ ...ofBlocks([]), blockId: `${1 + upTo(blockCount)}`, sorts: BY_CONTENT }),
      ],
      "blocks with very common letters": listWith(commonLetters),
      "tree: very common letters": treeWith(commonLetters),
      "search: very common letters": search(commonLetters),
      "search: sentence of very common words": search(() =>
        Array.from({ length: 8 }, () => wordOf(upTo(60))).join(" "),
      ),
      "search: word of two letters": search(() => ["ai", "ea", "ou"][upTo(3)]!),
      "groups: structure types": groups("structureType"),
    },
  };

  // `pluck` returns the first column instead of a row. The lookup must find something: without a
  // row the result is undefined, in spite of its type.
  function readNumber(sql: string, ...parameters: readonly unknown[]): number {
    return vault
      .prepare<unknown[], number>(sql)
      .pluck()
      .get(...parameters)!;
  }

  // The result serves twice: whole as a filter of a request, and by its `value` in the SQL
  // conditions of the samples.
  function inDatastore(name: string) {
    const value = readNumber("SELECT _id FROM datastore WHERE name = ?", name);
    return { field: "datastoreId", operator: "eq", value };
  }

  // Takes the first block that has no container, and so suits datastores whose content hangs below
  // a single top block.
  function topOf(datastore: string): number {
    return readNumber(
      "SELECT _id FROM block WHERE datastore = ? AND container IS NULL",
      inDatastore(datastore).value,
    );
  }

  // Reads all matching ids at once, so that `any` still works when the database is closed. `any`
  // does not use `this` and can be passed on as a bare function, as for `folders.any`. It needs at
  // least one match. The condition becomes part of the SQL text, and is built here from fixed
  // words and ids read before.
  function sample(condition: string) {
    const ids = vault.prepare<[], number>(`SELECT _id FROM block WHERE ${condition}`).pluck().all();
    return { count: ids.length, any: () => ids[upTo(ids.length)]! };
  }

  // The offset lies from `start` to just below `start + end`. With 100,000 blocks, "blocks by
  // content, deep" starts anywhere from 0 to 99,999, whereas "at the end" passes an `end` of 0 and
  // always starts at 99,000.
  function pageFrom(end: number, start = 0) {
    return { limit: PAGE, offset: start + upTo(end) };
  }

  function ofBlocks(filters: readonly UiFilter[]) {
    return { database: path, entity: "blocks", filters: [...filters] };
  }

  /** A page that starts somewhere before the end. */
  function list(filters: readonly UiFilter[], sorts: readonly UiSort[], end = 0, start = 0): RequestKind {
    return ["blocks", () => ({ filters, sorts, pagination: pageFrom(end, start) })];
  }

  // Calls `text` for each request, not once for the kind, so repeated requests look for different
  // words.
  function listWith(text: () => string, ...filters: readonly UiFilter[]): RequestKind {
    return ["blocks", () => ({ filters: [...filters, holding(text())], sorts: [], pagination: pageFrom(0) })];
  }

  // Looks in the field `content`, while `foundBy` asks the field `words`. The two are different
  // filters and not interchangeable in a measurement.
  function holding(value: string): UiFilter {
    return { field: "content", operator: "contains", value };
  }

  function foundBy(value: string): UiFilter {
    return { field: "words", operator: "contains", value };
  }

  // A parent of null asks for the top level and still goes into `parentIds`, as `[null]`. A number
  // asks for the children of that block.
  function treeScope(filters: readonly UiFilter[], parent: number | null, sorts: readonly UiSort[] = []) {
    const scopeKind = parent === null ? ("top-level" as const) : ("children" as const);
    return { ...ofBlocks(filters), sorts, scopeKind, parentIds: [parent] };
  }

  // `parent` is a function so that a kind can open another node each time, as "tree: folder" does.
  // The wide node returns the same id always, and there only the offset varies.
  function tree(
    filters: readonly UiFilter[],
    parent: () => number | null,
    end = 0,
    sorts: readonly UiSort[] = [],
  ): RequestKind {
    return ["treeChildren", () => ({ ...treeScope(filters, parent(), sorts), pagination: pageFrom(end) })];
  }

  // The word is drawn when `scope` is called, which happens once per request.
  function treeWith(text: () => string): RequestKind {
    const scope = () => treeScope([NAVIGATION, foundBy(text())], null);
    return ["treeChildren", () => ({ ...scope(), pagination: pageFrom(0) })];
  }

  // With the default `end` the document is read from its beginning. "document: large, deep" passes
  // the number of sampled blocks, so that the offset falls anywhere among them.
  function document(root: () => number, end = 0): RequestKind {
    return [
      "document",
      () => ({ database: path, rootId: `${root()}`, limit: DOCUMENT_PAGE, offset: upTo(end) }),
    ];
  }

  function search(text: () => string, sorts: readonly UiSort[] = [], filters = {}): RequestKind {
    return [
      "search",
      () => ({ database: path, query: text(), sorts: [...sorts], filters, pagination: pageFrom(0) }),
    ];
  }

  // Draws nothing, so requests of one such kind are all equal.
  function groups(groupField: string): RequestKind {
    return ["groups", () => ({ ...ofBlocks([]), groupField, groupSort: "count-desc" })];
  }
}

import type { Paragraph } from "./text/paragraphs.ts";

/** What was written and is not in the vault yet. */
export interface KeptDraft {
  /** What the vault held when it was written. */
  readonly base: readonly Paragraph[];
  /** What it was about to take then. */
  readonly sent?: readonly Paragraph[] | undefined;
  readonly written: readonly Paragraph[];
}

const DATABASE = "kestrune-documents";
const STORE = "drafts";

// The browser writes this to the disk at once, unlike its simpler storage, so that it outlives a crash.

export const readDraft = async (key: string): Promise<KeptDraft | undefined> =>
  (await isThere()) ? work("readonly", (store) => store.get(key)) : undefined;

export const listDraftKeys = async (): Promise<readonly string[]> =>
  (await isThere()) ? (await work("readonly", (store) => store.getAllKeys())).map(String) : [];

export const keepDraft = (key: string, draft: KeptDraft): Promise<unknown> =>
  work("readwrite", (store) => store.put(draft, key));

export const dropDraft = (key: string): Promise<unknown> => work("readwrite", (store) => store.delete(key));

/** Whoever opens a database makes it, with files that have to be deleted again. */
const isThere = async (): Promise<boolean> =>
  (await indexedDB.databases()).some(({ name }) => name === DATABASE);

let database: IDBDatabase | undefined;

/** For whoever writes: a page that is being closed keeps only what it can without waiting. */
export async function openDrafts(): Promise<void> {
  if (database) return;
  const opening = indexedDB.open(DATABASE, 1);
  opening.onupgradeneeded = () => opening.result.createObjectStore(STORE);
  database = await settled(opening);
  database.onclose = () => {
    database = undefined;
  };
}

async function work<Result>(
  mode: IDBTransactionMode,
  request: (store: IDBObjectStore) => IDBRequest<Result>,
): Promise<Result> {
  if (!database) await openDrafts();
  const transaction = database!.transaction(STORE, mode);
  const result = settled(request(transaction.objectStore(STORE)));
  transaction.commit();
  return await result;
}

function settled<Result>(request: IDBRequest<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}

import { Store } from "../../bridge/store.ts";
import { writeLog } from "../../bridge/write-log.ts";
import type { Attachment } from "./attachment.ts";
import { dropFile } from "./kept-files.ts";
import type { Scope } from "./scope.ts";

/** What somebody is about to say in a conversation. */
export interface Draft {
  readonly text: string;
  readonly attachments: readonly Attachment[];
  /** What the conversation may read from this message on, where that is to change. */
  readonly scope?: Scope;
  /** By its key, where another one is to answer than before. */
  readonly modelKey?: string;
  /** Only while the conversation hasn't begun. */
  readonly agentId?: string;
}

const EMPTY: Draft = { text: "", attachments: [] };
const PREFIX = "kestrune.ask-draft.";

/** Each vault has one conversation that hasn't begun. */
export const draftKey = (vaultId: string, threadId: string | undefined): string =>
  threadId ?? `new ${vaultId}`;

const stores = new Map<string, Store<Draft>>();

/** Kept by the browser, so that it is there again after a restart. */
export function draftOf(key: string): Store<Draft> {
  let store = stores.get(key);
  if (!store) {
    store = new Store(read(key));
    stores.set(key, store);
    const { subscribe } = store;
    subscribe(() => write(key, stores.get(key)!.value));
  }
  return store;
}

export const changeDraft = (key: string, changes: Partial<Draft>): void =>
  draftOf(key).set((draft) => ({ ...draft, ...changes }));

export function hasContent(key: string): boolean {
  const { text, attachments } = draftOf(key).value;
  return text !== "" || attachments.length > 0;
}

export function attach(key: string, added: readonly Attachment[]): void {
  draftOf(key).set((draft) => {
    const known = new Set(draft.attachments.map(({ id }) => id));
    return { ...draft, attachments: [...draft.attachments, ...added.filter(({ id }) => !known.has(id))] };
  });
}

export function detach(key: string, attachment: Attachment): void {
  draftOf(key).set((draft) => ({
    ...draft,
    attachments: draft.attachments.filter(({ id }) => id !== attachment.id),
  }));
  if (attachment.kind === "file") void dropFile(attachment.id);
}

/** What was sent leaves, and so does its model, which the conversation has now. What was added meanwhile stays. */
export function takeSent(key: string, sent: Draft): void {
  const sentIds = new Set(sent.attachments.map(({ id }) => id));
  draftOf(key).set(({ text, attachments, modelKey }) => ({
    ...(modelKey && modelKey !== sent.modelKey && { modelKey }),
    text: text.startsWith(sent.text) ? text.slice(sent.text.length).trimStart() : text,
    attachments: attachments.filter(({ id }) => !sentIds.has(id)),
  }));
}

/** The conversation goes on elsewhere. */
export function moveDraft(from: string, to: string, changes: Partial<Draft> = {}): void {
  draftOf(to).set({ ...draftOf(from).value, ...changes });
  draftOf(from).set(EMPTY);
}

/** Of all drafts that the browser keeps. */
export const listDraftKeys = (): readonly string[] =>
  Object.keys(localStorage).flatMap((name) => (name.startsWith(PREFIX) ? [name.slice(PREFIX.length)] : []));

export function forgetDraft(key: string): void {
  for (const { kind, id } of draftOf(key).value.attachments) if (kind === "file") void dropFile(id);
  draftOf(key).set(EMPTY);
}

function read(key: string): Draft {
  try {
    return { ...EMPTY, ...JSON.parse(localStorage.getItem(PREFIX + key) ?? "null") };
  } catch {
    return EMPTY;
  }
}

function write(key: string, draft: Draft): void {
  const isEmpty = Object.values(draft).every((value) => value === undefined || value.length === 0);
  try {
    if (isEmpty) localStorage.removeItem(PREFIX + key);
    else localStorage.setItem(PREFIX + key, JSON.stringify(draft));
  } catch (error) {
    // The browser has no room left. As long as the window is open, the text is there all the same.
    writeLog("warn", "A draft could not be kept for the next start", { error });
  }
}

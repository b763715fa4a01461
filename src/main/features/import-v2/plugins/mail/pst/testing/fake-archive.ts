/*
 * Builds archives, folders and items in memory from plain descriptions, in the shape that the real
 * reader gives. Folders and items are made when asked for, and an error given in place of a fact
 * or attachment is thrown at the moment it is read, not when the archive is built.
 */
import type { PstArchive, PstAttachment, PstFolder, PstItem } from "../reading/pst-archive.ts";

export interface FakeFolder {
  readonly name?: string;
  /**
   * Counts the items unless given; another number makes a folder claim more or fewer than it
   * holds.
   */
  readonly itemCount?: number;
  readonly items?: readonly PstItem[];
  readonly folders?: readonly FakeFolder[];
}

const NO_FILE: PstAttachment = {
  name: "",
  mimeType: "",
  creationTime: null,
  modificationTime: null,
  read: () => undefined,
};

/** Stands in for the reader of archives, as no archive is small. */
export function fakeArchive(root: FakeFolder): () => PstArchive {
  return () => ({ root: toFolder(root), close() {} });
}

/** An item by its texts, times and bodies. A fact that is an error is damaged. */
export function fakeItem(
  facts: Readonly<Record<string, string | Date | Error>>,
  attachments: readonly (Partial<PstAttachment> | Error)[] = [],
): PstItem {
  // A missing fact gives the fallback, an error is thrown.
  const give = <Fact>(name: string, otherwise: Fact): Fact =>
    orThrow(facts[name] as Fact | Error) ?? otherwise;
  return {
    text: (name) => give(name, ""),
    time: (name) => give(name, null),
    isUnsent: "unsent" in facts,
    // The name alone sets a flag; its value isn't looked at.
    flag: (name) => name in facts || undefined,
    readBody: (format) => give(format, ""),
    attachmentCount: attachments.length,
    attachment: (index) => ({ ...NO_FILE, ...orThrow(attachments[index]!) }),
  };
}

function toFolder({ name = "", items = [], folders = [], itemCount = items.length }: FakeFolder): PstFolder {
  return {
    name,
    itemCount,
    items: () => items.map((item, index) => ({ nodeId: String(index), open: () => item })),
    folders: () => folders.map(toFolder),
  };
}

function orThrow<Fact>(fact: Fact | Error): Fact {
  if (fact instanceof Error) throw fact;
  return fact;
}

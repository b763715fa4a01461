/*
 * Checks which kept copies of a source count and which are reported as lost. For each import, a
 * helper writes an event folder with metadata, manifest and files, and adds the matching rows to
 * the vault. The search then reads both, from the newest import back. Vault and folder are new for
 * each test, so the numbers of the imports can start at 1 again.
 */
import { join } from "node:path";
import { beforeEach, expect, it } from "vitest";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { writeFiles } from "../../../features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { findCountingCopies } from "./find-counting-copies.ts";

const GUID = "source";

let vaultDb: QueryConnection;
let datastoreDir: string;

beforeEach(() => {
  vaultDb = tempVault();
  datastoreDir = tempFolder();
});

interface Import {
  /** Names of files, or the path of a folder. */
  readonly chosen: readonly string[] | string;
  /** What its package tells of what the files lacked. */
  readonly statistics?: object;
  /**
   * Leaves out only the files themselves. Metadata and manifest are written all the same, so the
   * names of what is gone are still known.
   */
  readonly isGone?: boolean;
}

/** Leaves what an import or update would have left, with a clock that runs backwards. */
function keep(kind: string, sequence: number, { chosen, statistics = LACKS, isGone }: Import): void {
  // A path stands for a folder and is cut down to its last part: "/home/Work" becomes "Work" and
  // holds a single file. A list of names gives no folder.
  const folder = typeof chosen === "string" ? chosen.replace(/.*\//, "") : undefined;
  const names = folder === undefined ? (chosen as readonly string[]) : [join(folder, "file")];
  const archive =
    folder === undefined
      ? { type: "files", files: names.map((name) => ({ name, sizeBytes: 1 })) }
      : { type: "directory", directory: { name: folder, fileCount: 1 } };
  const manifest = { schemaVersion: "1", archivedAt: "", importId: "", datasourceName: kind };
  writeFiles(join(datastoreDir, "events", String(sequence)), {
    "metadata.json": JSON.stringify({ statistics: { isPartlyUnread: false, ...statistics } }),
    "data/source-manifest.json": JSON.stringify({
      ...manifest,
      archive: { totalSizeBytes: 1, containsEmbeddedMedia: false, ...archive },
    }),
    ...(!isGone && Object.fromEntries(names.map((name) => [join("data", name), "text"]))),
  });
  // The first import has another table than the later ones. As ctime falls while the sequence
  // rises, sorting by time would put the oldest import first and fail the tests.
  addRow(vaultDb, sequence === 1 ? "event_import" : "event_update", {
    event_id: addRow(vaultDb, "event", { ctime: -sequence, type: addRow(vaultDb, "event_type", {}) }),
    datastore_guid: GUID,
    event_sequence: sequence,
    metadata: JSON.stringify({ sourceUri: folder === undefined ? "" : chosen }),
  });
}

const missingParts = { count: 1, names: ["Others"] };
/**
 * An import that had all of the source. The search ends there if its copies are present: in the
 * first case below it stops at import 2, so "1 a" isn't listed.
 */
const WHOLE = {};
/**
 * Only a part of the source, but complete for the files it has. The search goes on past it, yet it
 * replaces older copies of the same file: in the second case import 3 replaces the b of import 1.
 * It can stand below keep because the default is read only when that is called.
 */
const LACKS = { missingParts };
/**
 * With a checksum, the import replaces an older one only if that has the same. In the third case 3
 * replaces 2, as both have "x", but not the whole import 1. A program's own database is the
 * exception: there the newest replaces the others whatever the checksums.
 */
const lacking = (keptChecksum: string) => ({ missingParts, keptChecksum });

// Each row gives the kind of source, its imports from the oldest to the newest, and the expected
// copies as number and name, the newest first.
it.each<[what: string, kind: string, imports: readonly Import[], counting: readonly string[]]>([
  [
    "none from before a whole one",
    "evernote",
    [{ chosen: ["a"], statistics: WHOLE }, { chosen: ["b"], statistics: WHOLE }, { chosen: ["a"] }],
    ["3 a", "2 b"],
  ],
  [
    "both of a file whose newer copy lacks something",
    "evernote",
    [
      { chosen: ["a", "b"], statistics: WHOLE },
      { chosen: ["a"], statistics: lacking("x") },
      { chosen: ["b"] },
    ],
    ["3 b", "2 a", "1 a"],
  ],
  [
    "one of two that lack the same",
    "chatgpt",
    [
      { chosen: ["a"], statistics: WHOLE },
      { chosen: ["b"], statistics: lacking("x") },
      { chosen: ["c"], statistics: lacking("x") },
    ],
    ["3 c", "1 a"],
  ],
  [
    "both where an earlier version has noted only that something was lacking",
    "chatgpt",
    [
      { chosen: ["a"], statistics: WHOLE },
      { chosen: ["b"], statistics: { keepsAll: true } },
    ],
    ["2 b", "1 a"],
  ],
  [
    "of each folder the newest, unless that lacks something, and what was chosen beside it",
    "markdown",
    [
      { chosen: "/home/Work", statistics: WHOLE },
      { chosen: "/home/Letters" },
      { chosen: ["c.md"] },
      { chosen: "/home/Work" },
      { chosen: "/home/Letters", statistics: lacking("x") },
    ],
    ["5 Letters", "4 Work", "3 c.md", "2 Letters"],
  ],
  [
    "of a program's database the newest, whatever that has forgotten",
    "imessage",
    [
      { chosen: "/home/Messages", statistics: WHOLE },
      { chosen: "/home/Messages", statistics: lacking("x") },
      { chosen: "/home/Messages", statistics: lacking("y") },
    ],
    ["3 Messages"],
  ],
  [
    "both of two folders that were exported to one place",
    "telegram",
    [
      { chosen: "/home/Export", statistics: WHOLE },
      { chosen: "/home/Export", statistics: lacking("x") },
    ],
    ["2 Export", "1 Export"],
  ],
])("counts of the copies of a source %s", async (_, kind, imports, counting) => {
  addRow(vaultDb, "datastore", { guid: GUID, datasource: addRow(vaultDb, "datasource", { name: kind }) });
  // The place in the list gives the number of the import, starting at 1, so the last one is the
  // newest.
  for (const [index, each] of imports.entries()) keep(kind, index + 1, each);
  const found = await findCountingCopies({ vaultDb, datastoreGuid: GUID, datastoreDir });
  expect(found?.copies.map(({ name, sequence }) => `${sequence} ${name}`)).toEqual(counting);
  expect(found).toMatchObject({ lost: [] });
});

it("tells of a copy that is gone when the newer one lacks something", async () => {
  const datasource = addRow(vaultDb, "datasource", { name: "evernote" });
  addRow(vaultDb, "datastore", { guid: GUID, datasource });
  keep("evernote", 1, { chosen: ["a"], statistics: WHOLE, isGone: true });
  // Its checksum differs from that of the whole import 1, so it doesn't replace the missing copy.
  // That is therefore reported as lost, with a note that a newer one exists.
  keep("evernote", 2, { chosen: ["a"], statistics: lacking("x") });
  const found = await findCountingCopies({ vaultDb, datastoreGuid: GUID, datastoreDir });
  expect(found).toMatchObject({ copies: [{ sequence: 2 }], lost: [{ name: "a", hasNewerCopy: true }] });
});

it("tells of which files a copy is gone that counts", async () => {
  const datasource = addRow(vaultDb, "datasource", { name: "evernote" });
  addRow(vaultDb, "datastore", { guid: GUID, datasource });
  keep("evernote", 1, { chosen: ["a", "b", "c"], statistics: WHOLE, isGone: true });
  keep("evernote", 2, { chosen: ["b", "c"] });
  keep("evernote", 3, { chosen: ["c"], isGone: true });
  const found = await findCountingCopies({ vaultDb, datastoreGuid: GUID, datastoreDir });
  // Import 3 has lost its c, so the c of import 2 counts in its place. Import 2 also replaces the
  // b and c that import 1 has lost, which is why b isn't reported. Only import 1 ever had a, so
  // nothing older is left of it.
  expect(found).toMatchObject({
    lastGone: 3,
    copies: [
      { name: "b", sequence: 2 },
      { name: "c", sequence: 2 },
    ],
    lost: [
      { name: "c", hasOlderCopy: true },
      { name: "a", hasOlderCopy: false },
    ],
  });
});

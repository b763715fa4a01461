import { utimesSync } from "node:fs";
import { basename, join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import { packFolder } from "../archives/testing/pack-folder.ts";
import { unpackArchive } from "../archives/unpack-archive.ts";
import { toImportSource, UNPACKED_FOLDER } from "../archives/unpacked-source.ts";
import { writeFiles } from "../framework/testing/write-files.ts";
import { paragraph, writeDocx } from "../plugins/word/testing/write-docx.ts";
import { createTestVault, runInThread, type TestVault } from "./testing/import-worker-run.ts";

const writeText = (ending: string) => async (folder: string, name: string, text: string) =>
  writeFiles(folder, { [`${name}${ending}`]: text });
const writeWord = (ending: string) => async (folder: string, name: string, text: string) => {
  await writeDocx(join(folder, `${name}${ending}`), paragraph(text));
};

/** How a file of each kind is written, and its ending. */
const KINDS = {
  markdown: [writeText(".md"), ".md"],
  word: [writeWord(".docx"), ".docx"],
  otter: [writeText(".txt"), ".txt"],
  "otter-docx": [writeWord("_otter_ai.docx"), "_otter_ai.docx"],
  filesystem: [writeText(".md"), ".md"],
} as const;

const NOTES = [
  "Tea",
  "Rye",
  "Rent",
  "Oslo",
  "Home/Cat",
  "Home/Key",
  "Work/Plan",
  "Work/Tax",
  "Work/Talk",
  "Song",
];
const WORDS = ["blue", "barrel", "below", "the", "old", "mill", "where", "geese", "sleep", "until", "noon"];
/** Longer than a text that could be any. */
const write = (name: string, more = "") =>
  `${WORDS.map((word, index) => `${name} has ${word} in line ${index}`).join(", ")}${more}`;

const DAY_MS = 24 * 60 * 60 * 1000;
const FIRST_DAY_MS = Date.UTC(2025, 0, 1);
const UNCHANGED = { blocksAdded: 0, blocksModified: 0, blocksDeleted: 0 };

interface Step {
  readonly edited?: readonly string[];
  readonly added?: readonly string[];
  readonly removed?: readonly string[];
  readonly renamed?: readonly [before: string, now: string];
}

/** What has happened since the export before, by the name of the next one. */
const YEAR: Readonly<Record<string, Step>> = {
  "Export-aaaa": { added: NOTES },
  "Export-bbbb": { edited: ["Tea", "Rye", "Home/Cat", "Work/Tax"] },
  "Export-cccc": { edited: ["Tea", "Rent", "Home/Key", "Work/Plan"], added: ["Work/Trip"] },
  "Export-dddd": { edited: ["Oslo", "Work/Trip", "Work/Talk", "Tea"], removed: ["Rent"] },
  "Export-eeee": { edited: ["Home/Cat"], renamed: ["Song", "Psalm"] },
};

let vault: TestVault;
beforeEach(async () => {
  vault = await createTestVault();
});

describe.each(["zip", "folder"] as const)("exports that come as a %s of another name each time", (form) => {
  it.each(Object.keys(KINDS) as (keyof typeof KINDS)[])("%s", async (kind) => {
    const [writeFile, ending] = KINDS[kind];
    let datastoreId: string | undefined;

    async function update(path: string) {
      const request = { datasourceName: kind, ...(datastoreId && { datastoreId }) };
      const { result } = await runInThread(
        vault,
        { ...request, ...(await describeExport(path, kind)) },
        proceed,
      );
      if (!result.data.success) throw new Error(result.data.error.message);
      datastoreId = result.data.datastoreGuid;
      return result.data.statistics.activity;
    }

    /** By the numbers of their rows. */
    const list = () =>
      Object.fromEntries(
        vault.client.db
          .all<{ id: number; title: string; text: string }>(`
            SELECT entry._id AS id, entry.content AS title, part.content AS text
            FROM block AS part JOIN block AS entry ON entry._id = part.container
            WHERE entry.is_entry AND NOT part.is_entry`)
          .map(({ id, title, text }) => [id, [basename(title, ending), text]]),
      );

    /** What the vault should have, and since when a text is as it is. */
    const known = new Map<string, { readonly id: number; readonly text: string; readonly day: number }>();
    const inExport = new Set<string>();
    const paths: string[] = [];
    for (const [day, [name, step]] of Object.entries(YEAR).entries()) {
      const { edited = [], added = [], removed = [], renamed } = step;
      for (const title of added) known.set(title, { id: 0, text: write(title), day });
      for (const title of edited) {
        const { id, text } = known.get(title)!;
        known.set(title, { id, text: `${text}, ${name}`, day });
      }
      if (renamed) {
        known.set(renamed[1], known.get(renamed[0])!);
        known.delete(renamed[0]);
      }
      for (const title of [...added, ...(renamed ? [renamed[1]] : [])]) inExport.add(title);
      for (const title of [...removed, ...(renamed ? [renamed[0]] : [])]) inExport.delete(title);

      const folder = join(vault.folder, "exports", name);
      for (const title of inExport) {
        const { text, day: since } = known.get(title)!;
        await writeFile(folder, title, text);
        const time = new Date(FIRST_DAY_MS + since * DAY_MS);
        utimesSync(join(folder, title + ending), time, time);
      }
      const path = form === "zip" ? await packFolder(folder) : folder;
      paths.push(path);
      await update(path);
      for (const [id, [title]] of Object.entries(list())) {
        const found = [...known].find(([each, entry]) => entry.id === 0 && basename(each) === title);
        if (found) known.set(found[0], { ...found[1], id: Number(id) });
      }
      const expected = Array.from(known, ([title, { id, text }]) => [id, [basename(title), text]]);
      expect(list()).toEqual(Object.fromEntries(expected));
      expect(await update(path)).toMatchObject(UNCHANGED);
    }
    const last = list();
    for (const path of paths) {
      expect(await update(path)).toMatchObject(UNCHANGED);
      expect(list()).toEqual(last);
    }
  });
});

const proceed: Parameters<typeof runInThread>[2] = ({ type }, port) => {
  if (type === "commit-gate-request") port.postMessage({ type: "commit-gate-proceed" });
};

/** As the application hands it to an import. */
async function describeExport(
  path: string,
  plugin: string,
): Promise<Pick<ImportInput, "source" | "metadata">> {
  if (!path.endsWith(".zip")) return { source: { type: "directory", path } };
  const unpacked = await unpackArchive({
    zipPath: path,
    folder: join(vault.folder, UNPACKED_FOLDER),
    plugin,
  });
  if (!("source" in unpacked)) throw new Error("The archive can't be unpacked");
  return { source: toImportSource(unpacked.source), metadata: { originalSourceUri: path } };
}

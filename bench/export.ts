// A million blocks, 50,000 notes of 20 blocks each, written as Markdown; beside it a bare loop that reads the same rows
// in order and writes the same bytes into files of the same names.
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import Database from "better-sqlite3";
import { QueryConnection } from "../src/main/database/connection/query-connection.ts";
import {
  createVaultIndexes,
  createVaultTables,
} from "../src/main/database/vault/schema/create-vault-schema.ts";
import { ExportService } from "../src/main/services/export/export-service.ts";
import { type Measurement, measure } from "./support/measure.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";
import { seededRandom, ZipfText } from "./support/zipf-text.ts";

const BLOCKS = Number(process.argv[2] ?? 1_000_000);
const BLOCKS_PER_NOTE = 20;
const MAX_RATIO = 3;
const MAX_PAUSE_MS = 50;
const GUID = "notes";

// As in the application, threads find their scripts compiled from the second run on.
process.env.NODE_COMPILE_CACHE ||= join(tmpdir(), "node-compile-cache");

const folder = makeTemporaryFolder();
const dbPath = join(folder, "vault.db");
try {
  fillVault();
  const silent = { debug() {}, info() {}, warn() {}, error: console.error };
  const tempDir = join(folder, "temp");
  // The export is pointed at this folder, so it is made before the service runs.
  mkdirSync(join(folder, "output"));
  const service = new ExportService({
    dbPath,
    vaultPath: folder,
    vaultId: "vault-1",
    tempDir,
    createLogger: () => silent,
  });
  const exported = await measure(() =>
    service.export({
      caller: { type: "internal" },
      datastoreId: GUID,
      datastoreName: "Notes",
      targetFormat: "markdown",
      outputPath: join(folder, "output"),
      options: { includeMetadata: true },
    }),
  );
  const { success, errors, outputPath, statistics, timing } = exported.result;
  // A failed export has no files worth comparing, so it ends the run with its messages; the folder
  // is still removed.
  if (!success) throw new Error(errors.map(({ message }) => message).join("\n"));
  for (const { stage, durationMs } of timing) console.log(`${stage.padEnd(28)}${seconds(durationMs)}`);

  const names = readdirSync(outputPath);
  // The files are read before the bare loop is measured, so that loop pays for reading rows and
  // writing bytes, but not for this. Holding them in memory also keeps their size out of its
  // growth.
  const contents = names.map((name) => readFileSync(join(outputPath, name)));
  const bare = await measure(async () => readAndWrite(names, contents));
  console.log(`${statistics.totalBlocks} blocks, ${statistics.filesCreated} files`);
  print("export", exported);
  print("bare loop", bare);
  console.log(`ratio ${(exported.ms / bare.ms).toFixed(2)} (at most ${MAX_RATIO})`);
  console.log(`longest pause ${exported.longestPauseMs.toFixed(0)} ms (at most ${MAX_PAUSE_MS})`);
} finally {
  rmSync(folder, { recursive: true });
}

function fillVault(): void {
  const vault = new QueryConnection(new Database(dbPath));
  vault.raw.pragma("journal_mode = WAL");
  createVaultTables(vault);
  vault.run("INSERT INTO datasource (_id, name, ctime, mtime) VALUES (1, 'notes', 1, 1)");
  vault.run(
    `INSERT INTO datastore (_id, guid, name, description, status, ctime, mtime, datasource, source_domain, source_uri)
     VALUES (1, ?, 'Notes', '', 'active', 1, 1, 1, 'notes', '')`,
    GUID,
  );
  const text = new ZipfText(seededRandom(1));
  // Prepared once for all the blocks, since parsing the statement a million times would take up
  // much of the filling.
  const insert = vault.raw.prepare(
    `INSERT INTO block (_id, source_uid, content, sequence, ctime, mtime, datastore, container, root_id,
       annotations_text, annotations_blocks, annotations_marks, id_path)
     VALUES (?, ?, ?, ?, 1, 1, 1, ?, ?, '', '[]', '[]', '[]')`,
  );
  vault.transaction(() => {
    for (let id = 1; id <= BLOCKS; id++) {
      // Blocks come in runs of 20, the first being the note itself: id 41 has place 0 and no root,
      // id 45 has place 4 and root 41. A note's blocks thus have consecutive ids, on which
      // readAndWrite relies.
      const place = (id - 1) % BLOCKS_PER_NOTE;
      const root = place === 0 ? null : id - place;
      // The note itself gets 4 words and its blocks 15 each. Root is passed as container and as
      // root_id, so all blocks lie directly under their note, one level deep.
      insert.run(id, `note-${id}`, text.words(place === 0 ? 4 : 15), place, root, root);
    }
  });
  // Building the indexes when the rows are in is cheaper than keeping them up to date at each
  // insert.
  createVaultIndexes(vault);
  // As the last connection closes, SQLite moves the write-ahead log into the database, so the
  // export starts from a complete file and not from a long log.
  vault.raw.close();
}

/** What is left of filling the vault would else be collected during the export, and count as its pause. */
function readAndWrite(names: readonly string[], contents: readonly Buffer[]): void {
  const output = join(folder, "bare");
  mkdirSync(output);
  const vault = new Database(dbPath, { readonly: true });
  const blocks = vault.prepare(
    `SELECT _id, source_uid, content, container, sequence, annotations_text, annotations_blocks, annotations_marks,
       metadata, ctime, mtime
     FROM block WHERE datastore = 1 ORDER BY _id`,
  );
  let read = 0;
  // Steps through the rows one by one without gathering them, so memory stays level however large
  // the table is.
  for (const _ of blocks.iterate()) {
    // Writes one file per 20 rows: at row 0 the first, at row 20 the second, at row 40 the third.
    // Which note a file came from doesn't matter here, because in the end the same names and bytes
    // are written.
    if (read % BLOCKS_PER_NOTE === 0) {
      const index = read / BLOCKS_PER_NOTE;
      const name = names[index];
      if (name) writeFileSync(join(output, name), contents[index]!);
    }
    read++;
  }
  vault.close();
}

function print(title: string, { ms, grownMb }: Measurement): void {
  console.log(`${title.padEnd(12)}${seconds(ms)}, memory grew by ${grownMb.toFixed(0)} MB at most`);
}

function seconds(ms: number): string {
  return `${(ms / 1000).toFixed(1)} s`;
}

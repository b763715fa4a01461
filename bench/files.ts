// Folders of 100,000 files listed, 1 GB copied and 10,000 files hashed: through the virtual file system with its
// checks and events, and by node:fs with the same number of operations under way at once.
import { createHash } from "node:crypto";
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { copyFile, open, readdir, readFile, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { CentralEventBus } from "../src/main/core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../src/main/core/logging/otel-logger-factory.ts";
import { InMemoryContextPersistence } from "../src/main/database/context/in-memory-context-persistence.ts";
import { createAppExecutionContext } from "../src/main/database/context/permission-templates.ts";
import { FileAccessInterface } from "../src/main/filesystem/access/file-access-interface.ts";
import { AppStorageAdapter } from "../src/main/filesystem/adapters/app-storage-adapter.ts";
import { FileSystemAPI } from "../src/main/filesystem/api/file-system-api.ts";
import { FileSystemCache } from "../src/main/filesystem/cache/file-system-cache.ts";
import { ContentHasher } from "../src/main/filesystem/hashing/content-hasher.ts";
import { QuotaTracker } from "../src/main/filesystem/quota/quota-tracker.ts";
import { VFS } from "../src/main/filesystem/registry/vfs.ts";
import { mapConcurrently } from "../src/main/libs/map-concurrently.ts";
import { type Measurement, measure } from "./support/measure.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";

const LISTED_FILES = 100_000;
const HASHED_FILES = 10_000;
const LARGE_FILE_MB = 1024;
const MB = 1024 ** 2;
const ROUNDS = 7;
const LIMIT = 1.5;
const STATS_AT_ONCE = 64;
const HASHES_AT_ONCE = 16;

OTelLoggerFactory.setLogLevel("error");

const folder = makeTemporaryFolder();
const eventBus = new CentralEventBus();
const vfs = new VFS();
vfs.registerProvider("app", new AppStorageAdapter(folder));
const context = createAppExecutionContext(new InMemoryContextPersistence(), eventBus, {
  version: "1.0.0",
  environment: "production",
  appDataPath: folder,
});
/**
 * Stands in for the parts that listing and copying shouldn't need. Should one be called after all,
 * the run fails with this message instead of measuring something else.
 */
const unused = () => Promise.reject(new Error("Not part of this benchmark"));
const files = new FileSystemAPI(context, {
  vfs,
  eventBus,
  cache: new FileSystemCache(),
  fai: new FileAccessInterface(vfs, eventBus),
  quotaTracker: new QuotaTracker(),
  transactionManager: { begin: unused, commit: unused, rollback: unused },
  fileWatcher: { watch: unused },
});
const hasher = new ContentHasher(vfs);

try {
  // Each folder is filled just before its comparison and outside the clock.
  fillFolder("listed", LISTED_FILES);
  await compare(
    `Listing ${LISTED_FILES} files`,
    () => files.listDirectoryDetailed("app://listed"),
    async () => {
      const names = await readdir(join(folder, "listed"));
      // As many at once as STATS_AT_ONCE allows; a change to it shifts the baseline, and with it
      // what the ratio means.
      return mapConcurrently(names, STATS_AT_ONCE, (name) => stat(join(folder, "listed", name)));
    },
  );

  fillFolder("hashed", HASHED_FILES);
  const names = await readdir(join(folder, "hashed"));
  await compare(
    `Hashing ${HASHED_FILES} files`,
    () => hasher.computeHashesBatch(names.map((name) => `app://hashed/${name}`)),
    () =>
      mapConcurrently(names, HASHES_AT_ONCE, async (name) =>
        createHash("sha256")
          .update(await readFile(join(folder, "hashed", name)))
          .digest("hex"),
      ),
  );

  await writeLargeFile();
  await compare(
    `Copying ${LARGE_FILE_MB} MB`,
    async () => {
      // Both sides write to the same target, so each removes what the last one left and has that
      // counted in its time. With force the very first round, which finds no copy, doesn't fail.
      await rm(join(folder, "copy"), { force: true });
      await files.copy("app://large", "app://copy");
    },
    async () => {
      await rm(join(folder, "copy"), { force: true });
      await copyFile(join(folder, "large"), join(folder, "copy"));
      // As the API does: a copy that is lost with the power is none.
      await using copy = await open(join(folder, "copy"), "r+");
      await copy.sync();
    },
  );
} finally {
  rmSync(folder, { recursive: true });
}

function fillFolder(name: string, count: number): void {
  mkdirSync(join(folder, name));
  for (let index = 0; index < count; index += 1) {
    // The texts are small, 840 bytes for letter 7 and 960 for a number of five digits, so hashing
    // them measures the cost per file rather than the speed of the hash.
    writeFileSync(join(folder, name, `Letter ${index}.md`), `Dear Ada, this is letter ${index}. `.repeat(30));
  }
}

async function writeLargeFile(): Promise<void> {
  await using file = await open(join(folder, "large"), "w");
  // Fills each megabyte with the low byte of its number, so neighbours differ and the values start
  // over after 256: megabyte 300 is filled with 44.
  for (let written = 0; written < LARGE_FILE_MB; written += 1) await file.write(Buffer.alloc(MB, written));
  // Forces the data onto the disk now, or the system might still be writing it while the first
  // copy is measured.
  await file.sync();
}

/**
 * Runs both ways ROUNDS times and reports medians, so a single round that was disturbed doesn't
 * decide the outcome. The results of the two aren't compared with each other, only what they cost.
 */
async function compare(
  title: string,
  throughApi: () => Promise<unknown>,
  byNode: () => Promise<unknown>,
): Promise<void> {
  // Both of a round meet the same load of the machine, so each round gives a ratio of its own.
  const rounds: { api: Measurement; node: Measurement }[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    // The properties are evaluated in order, so node:fs has finished before the API begins and the
    // two don't compete.
    rounds.push({ node: await measure(byNode), api: await measure(throughApi) });
  }
  // Picks one number from each round and takes the median. As the ratio is formed within a round
  // first, it need not equal the quotient of the two times printed above it.
  const of = (value: (round: (typeof rounds)[number]) => number) => median(rounds.map(value));
  console.log(
    `${title}: API ${of(({ api }) => api.ms).toFixed(0)} ms, node:fs ${of(({ node }) => node.ms).toFixed(0)} ms`,
  );
  console.log(
    `  longest pause ${of(({ api }) => api.longestPauseMs).toFixed(0)} ms (node:fs ` +
      `${of(({ node }) => node.longestPauseMs).toFixed(0)}), memory grew by ` +
      `${of(({ api }) => api.grownMb).toFixed(0)} MB (node:fs ${of(({ node }) => node.grownMb).toFixed(0)})`,
  );
  console.log(`  ratio ${of(({ api, node }) => api.ms / node.ms).toFixed(2)} (at most ${LIMIT})`);
}

function median(values: readonly number[]): number {
  // Sorting a copy leaves the rounds as they were; of seven values this is the fourth.
  return values.toSorted((one, other) => one - other)[Math.floor(values.length / 2)]!;
}

// The search for sources in a folder with many files, beside a bare walk that only counts them.
import { mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { walk } from "../../src/main/features/import-v2/plugins/filesystem/walk/walk.ts";
import { detectSource } from "../../src/main/services/source-discovery/scan/detect-source.ts";
import { probeSourceChange } from "../../src/main/services/source-discovery/scan/probe-source-change.ts";
import { runDiscoveryScan } from "../../src/main/services/source-discovery/scan/run-discovery-scan.ts";
import { createScanGrantReader } from "../../src/main/services/source-discovery/scan/scan-grant-reader.ts";

const FILES_PER_FOLDER = 100;
/** One of so many files is a calendar. */
const FILES_PER_SOURCE = 1000;
const ROUNDS = 3;
const MAX_RATIO = 2;

/** Both take turns, so that whatever else the machine does slows both. */
export async function compareSourceScan(folder: string, files: number): Promise<void> {
  writeFiles(folder, files);
  // The first time, both have to be compiled.
  countBare(folder);
  await scan(folder);
  let scanMs = 0;
  let bareMs = 0;
  for (let round = 0; round < ROUNDS; round += 1) {
    let startedAt = performance.now();
    countBare(folder);
    bareMs += performance.now() - startedAt;
    startedAt = performance.now();
    const found = await scan(folder);
    scanMs += performance.now() - startedAt;
    if (found !== Math.ceil(files / FILES_PER_SOURCE)) throw new Error(`Only ${found} sources were found`);
  }
  const seconds = (ms: number) => `${(ms / ROUNDS / 1000).toFixed(2)} s`;
  console.log(`search for sources among ${files} files ${seconds(scanMs)}, bare walk ${seconds(bareMs)}`);
  console.log(`ratio ${(scanMs / bareMs).toFixed(2)} (at most ${MAX_RATIO})`);
}

/** Without a vault to write to: what is measured grows with the files, not with the sources. */
async function scan(folder: string): Promise<number> {
  const { foundCount } = await runDiscoveryScan({
    scanId: 1,
    vaultId: "vault-bench",
    knownPaths: [],
    roots: [folder],
    cancelToken: { cancelled: false },
    walk,
    probe: probeSourceChange,
    detect: detectSource,
    reader: createScanGrantReader([folder]),
    ledger: {
      getProvenanceFastPath: async () => null,
      upsertFinding: async () => {},
      upsertProvenance: async () => {},
      updateScanProgress: async () => {},
    },
    resolve: async ({ confidence }) => ({ state: "new", matchMethod: "none", confidence }),
    emit: () => {},
  });
  return foundCount;
}

function countBare(folder: string): number {
  let count = 0;
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    count += entry.isDirectory() ? countBare(join(folder, entry.name)) : 1;
  }
  return count;
}

function writeFiles(folder: string, files: number): void {
  for (let index = 0; index < files; index += 1) {
    const place = join(folder, `folder ${Math.floor(index / FILES_PER_FOLDER)}`);
    if (index % FILES_PER_FOLDER === 0) mkdirSync(place, { recursive: true });
    const isSource = index % FILES_PER_SOURCE === 0;
    if (isSource)
      writeFileSync(join(place, `${index}.ics`), `BEGIN:VCALENDAR\nX-NAME:${index}\nEND:VCALENDAR\n`);
    else writeFileSync(join(place, `${index}.txt`), "");
  }
}

// A million small blocks in 10,000 trees, imported into a vault as the application does it, then once more unchanged.
// Beside it, a bare loop that inserts the rows of that vault into another one.
import { randomUUID } from "node:crypto";
import { rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { OTelLoggerFactory } from "../src/main/core/logging/otel-logger-factory.ts";
import { ImportWorkerExecutor } from "../src/main/features/import-v2/orchestration/import-worker-executor.ts";
import { VAULT_MANIFEST_FILENAME } from "../src/main/filesystem/vaults/vault-manifest-filename.ts";
import { insertBare } from "./support/insert-bare.ts";
import { measure } from "./support/measure.ts";
import { createFilledVault } from "./support/million-blocks.ts";
import { writeSourceTrees } from "./support/source-trees.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";

const BLOCKS = Number(process.argv[2] ?? 1_000_000);
const BLOCKS_PER_TREE = 100;
const LIMITS = { ratio: 4, unchangedShare: 1 / 3, grownMb: 1024, pauseMs: 50 };

setFlagsFromString("--expose-gc");
const collectGarbage: (options: object) => void = runInNewContext("gc");

OTelLoggerFactory.setLogLevel("error");
const folder = makeTemporaryFolder();
const sourcePath = join(folder, "trees.jsonl");
const vaultPath = join(folder, "vault.db");
const executor = new ImportWorkerExecutor(
  1,
  new URL("./support/trees-import-worker.ts", import.meta.url).href,
);
executor.on("error", () => {}); // The import's own promise tells of it.

try {
  writeSourceTrees(sourcePath, Math.ceil(BLOCKS / BLOCKS_PER_TREE), BLOCKS_PER_TREE);
  createFilledVault(vaultPath, 0);
  writeFileSync(join(folder, VAULT_MANIFEST_FILENAME), JSON.stringify({ vaultId: "vault" }));
  const first = await measureAfresh(() => runImport());
  const second = await measureAfresh(() => runImport(first.result.datastoreGuid));
  await executor.shutdown();
  const bareMs = insertBare(vaultPath);

  const { blocksAdded } = first.result.statistics.activity;
  console.log(`${blocksAdded} blocks: import ${seconds(first.ms)}, bare ${seconds(bareMs)}`);
  console.log(`ratio ${(first.ms / bareMs).toFixed(2)} (at most ${LIMITS.ratio})`);
  console.log(
    `unchanged import ${seconds(second.ms)}, ${(second.ms / first.ms).toFixed(2)} of the first ` +
      `(at most ${LIMITS.unchangedShare.toFixed(2)})`,
  );
  for (const [name, { grownMb, longestPauseMs }] of Object.entries({ first, second })) {
    console.log(
      `${name} import: memory grew by ${grownMb.toFixed(0)} MB (at most ${LIMITS.grownMb}), ` +
        `longest pause of the main thread ${longestPauseMs.toFixed(0)} ms (at most ${LIMITS.pauseMs})`,
    );
  }
} finally {
  await executor.shutdown();
  rmSync(folder, { recursive: true });
}

async function runImport(datastoreId?: string) {
  const importId = randomUUID();
  const tempDbPath = join(folder, `${importId}.db`);
  const result = await executor.execute({
    importId,
    tempDbPath,
    vaultId: "vault",
    vaultPath: folder,
    debug: false,
    importInput: {
      datasourceName: "trees",
      datastoreName: "Notes",
      datastoreDescription: "",
      importType: "auto",
      source: { type: "file", path: sourcePath, name: "trees.jsonl", size: statSync(sourcePath).size },
      ...(datastoreId && { datastoreId }),
    },
    executionContext: {
      userId: "ann",
      vaultId: "vault",
      vaultPath: folder,
      dbPath: vaultPath,
      tempDir: folder,
      readablePaths: [folder],
      writablePaths: [folder],
      importSourcePath: sourcePath,
      externalResourcesPath: "",
    },
    onGateRequest: (port) => port.postMessage({ type: "commit-gate-proceed" }),
  });
  rmSync(tempDbPath);
  return result;
}

function measureAfresh<Result>(work: () => Promise<Result>) {
  // What the preparation left in memory would hold up the main thread later.
  collectGarbage({ type: "major", flavor: "last-resort" });
  return measure(work);
}

function seconds(ms: number): string {
  return `${(ms / 1000).toFixed(1)} s`;
}

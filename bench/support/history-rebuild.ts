/*
 * Fills a vault in a temporary folder through an import worker, has it rebuilt from that folder,
 * and prints the time taken beside two baselines. The import and the rebuild share the folder and
 * the vault's id. Both baselines open the database after the rebuild has ended, so they add
 * nothing to its time or its longest pause.
 */
import { randomUUID } from "node:crypto";
import { mkdirSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { OTelLoggerFactory } from "../../src/main/core/logging/otel-logger-factory.ts";
import { ImportWorkerExecutor } from "../../src/main/features/import-v2/orchestration/import-worker-executor.ts";
import { parseMarkdown } from "../../src/main/features/import-v2/parsing/markdown/parse-markdown.ts";
import { rehydrateVault } from "../../src/main/services/vault/rehydration/rehydrate-vault.ts";
import { insertBare } from "./insert-bare.ts";
import { measure } from "./measure.ts";
import { createFilledVault } from "./million-blocks.ts";
import { writeSourceTrees } from "./source-trees.ts";
import { makeTemporaryFolder } from "./temporary-folder.ts";

const BLOCKS_PER_TREE = 100;
const MAX_RATIO = 2;
const MAX_PAUSE_MS = 50;
/**
 * Names the folder and the file of the database and is also handed to the import and the rebuild,
 * so these must keep using the same value.
 */
const VAULT_ID = "vault-1";

/** Rebuilds a vault from its folder. Inserting the same rows, and parsing each text once, is the baseline. */
export async function measureRebuild(blocks = 200_000): Promise<void> {
  OTelLoggerFactory.setLogLevel("error");
  const folder = makeTemporaryFolder();
  const databaseFolder = join(folder, "config", VAULT_ID);
  const databasePath = join(databaseFolder, `${VAULT_ID}.db`);
  try {
    mkdirSync(databaseFolder, { recursive: true });
    createFilledVault(databasePath, 0);
    // By default 200,000 / 100 = 2,000 trees. Pass a multiple of 100, or the number of trees is no
    // whole number.
    await importTrees(folder, databasePath, blocks / BLOCKS_PER_TREE);
    const rebuild = await measure(() => rebuildVault(folder));
    const insertMs = insertBare(databasePath);
    const parseMs = parseBare(databasePath);

    const { totalBlocks, datastoresFailed } = rebuild.result;
    const [rebuildTime, insertTime, parseTime] = [rebuild.ms, insertMs, parseMs].map(
      (ms) => `${(ms / 1000).toFixed(1)} s`,
    );
    console.log(`${totalBlocks} blocks rebuilt in ${rebuildTime}; insert ${insertTime}, parse ${parseTime}`);
    // A rebuild of 27 s beside 10 s of inserting and 8 s of parsing gives 27 / 18 = 1.50. The
    // limit is printed for the reader and not enforced.
    console.log(`ratio ${(rebuild.ms / (insertMs + parseMs)).toFixed(2)} (at most ${MAX_RATIO})`);
    console.log(`sources that failed: ${datastoresFailed} (at most 0)`);
    const pause = rebuild.longestPauseMs.toFixed(0);
    console.log(`longest pause of the main thread ${pause} ms (at most ${MAX_PAUSE_MS})`);
  } finally {
    rmSync(folder, { recursive: true });
  }
}

async function importTrees(folder: string, databasePath: string, trees: number): Promise<void> {
  const path = join(folder, "trees.jsonl");
  // Has to come before the import, which is told the size of the finished file.
  writeSourceTrees(path, trees, BLOCKS_PER_TREE);
  const executor = new ImportWorkerExecutor(1, new URL("./trees-import-worker.ts", import.meta.url).href);
  const importId = randomUUID();
  const tempDbPath = join(folder, `${importId}.db`);
  try {
    await executor.execute({
      importId,
      tempDbPath,
      vaultId: VAULT_ID,
      vaultPath: folder,
      debug: false,
      importInput: {
        datasourceName: "trees",
        datastoreName: "Notes",
        datastoreDescription: "",
        importType: "auto",
        source: { type: "file", path, name: "trees.jsonl", size: statSync(path).size },
      },
      executionContext: {
        userId: "ann",
        vaultId: VAULT_ID,
        vaultPath: folder,
        dbPath: databasePath,
        tempDir: folder,
        readablePaths: [folder],
        writablePaths: [folder],
        importSourcePath: path,
        externalResourcesPath: "",
      },
      onGateRequest: (port) => port.postMessage({ type: "commit-gate-proceed" }),
    });
  } finally {
    await executor.shutdown();
  }
  // Reached only after a successful import. After a failed one, the caller removes the whole
  // folder.
  rmSync(tempDbPath);
}

function rebuildVault(path: string) {
  const vault = { id: VAULT_ID, path, name: "Mine" };
  // Both answers are the same fixed vault, whatever id is asked for.
  const vaultService = { getVault: async () => vault, claimVault: async () => vault };
  const vaultsBasePath = join(path, "config");
  return rehydrateVault({ vaultsBasePath, vaultsDataPath: path, vaultService, userId: "ann" }, VAULT_ID);
}

function parseBare(databasePath: string): number {
  const vault = new Database(databasePath, { readonly: true });
  // Iterating reads row by row, so the texts of a large vault are never all in memory.
  const texts = vault.prepare<[], string>("SELECT content FROM block").pluck().iterate();
  let ms = 0;
  for (const text of texts) {
    // The clock runs only around the parser, which leaves the reading of the rows out of the sum.
    const startedAt = performance.now();
    parseMarkdown(text);
    ms += performance.now() - startedAt;
  }
  // better-sqlite3 refuses to close a connection during an iteration, so the loop has to be
  // through.
  vault.close();
  return ms;
}

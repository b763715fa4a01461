/*
 * Imports a file of trees, changes it in ten steps with an import after each, and then compares
 * two ways back to the first state: a rewind of the vault, and an import of the first file into a
 * copy of it. All imports go through one executor and read whatever the source file holds at that
 * moment, so the file must be written before each run. The copy has to be taken before the rewind,
 * while the vault still holds the last state.
 */
import { randomUUID } from "node:crypto";
import { cpSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { OTelLoggerFactory } from "../../src/main/core/logging/otel-logger-factory.ts";
import type { UserVault } from "../../src/main/database/vault/open-user-vault.ts";
import { ImportWorkerExecutor } from "../../src/main/features/import-v2/orchestration/import-worker-executor.ts";
import { VAULT_MANIFEST_FILENAME } from "../../src/main/filesystem/vaults/vault-manifest-filename.ts";
import type { DatastoreServices } from "../../src/main/services/datastore/datastore-services.ts";
import { PackageWorker } from "../../src/main/services/datastore/packages/package-worker.ts";
import { RewindCoordinator } from "../../src/main/services/datastore/rewind/rewind-coordinator.ts";
import { RewindThreads } from "../../src/main/services/datastore/rewind/rewind-threads.ts";
import { measure } from "./measure.ts";
import { createFilledVault } from "./million-blocks.ts";
import { type SourceTree, writeSourceTrees } from "./source-trees.ts";
import { makeTemporaryFolder } from "./temporary-folder.ts";

/**
 * Both the number of events and the number of parts, so that after the last event every tree has
 * been changed exactly once.
 */
const EVENTS = 10;
const BLOCKS_PER_TREE = 100;
const MAX_RATIO = 1.5;

/** Goes back over ten events that each changed a tenth of the blocks. The import of the first state is the baseline. */
export async function measureRewind(blocks = 100_000): Promise<void> {
  const folder = makeTemporaryFolder();
  // Lies beside the vault and not in it, so the copy of the vault does not contain it.
  const sourcePath = join(folder, "trees.jsonl");
  const imports = new Imports(sourcePath);
  const logger = OTelLoggerFactory.getLogger("bench");
  const threads = new PackageWorker();
  try {
    const vaultPath = join(folder, "vault");
    mkdirSync(vaultPath);
    writeFileSync(join(vaultPath, VAULT_MANIFEST_FILENAME), JSON.stringify({ vaultId: "vault" }));
    createFilledVault(databaseOf(vaultPath), 0);
    writeSourceTrees(sourcePath, blocks / BLOCKS_PER_TREE, BLOCKS_PER_TREE);
    // Kept in memory because the events overwrite the file. The baseline needs this exact text
    // again.
    const firstState = readFileSync(sourcePath, "utf8");
    const datastoreGuid = await imports.run(vaultPath);
    // Without trimEnd the last newline would yield an empty entry, on which JSON.parse in
    // changePart would throw.
    const trees = firstState.trimEnd().split("\n");
    for (let event = 0; event < EVENTS; event += 1) {
      changePart(trees, event);
      // Writes all trees, with the changes of earlier events still in them, since changePart
      // alters the array in place.
      writeFileSync(sourcePath, `${trees.join("\n")}\n`);
      await imports.run(vaultPath, datastoreGuid);
    }

    const copyPath = join(folder, "copy");
    cpSync(vaultPath, copyPath, { recursive: true });
    writeFileSync(sourcePath, firstState);
    // Uses the same datastore GUID, so this import meets the changed blocks in the copy and has to
    // bring them back, as the rewind does in the vault.
    const imported = await measure(() => imports.run(copyPath, datastoreGuid));

    // Holds nothing but the logger. Any other service read from it is undefined, which the cast
    // hides from the type checker.
    const services = { logger } as unknown as DatastoreServices;
    const rewinds = new RewindCoordinator({ logger, threads: new RewindThreads(services, threads) });
    const vault = { id: "vault", path: vaultPath, databasePath: databaseOf(vaultPath) } as UserVault;
    // The thread of the imports has worked before, too.
    await rewinds.rewind(vault, { datastoreGuid, targetSequence: 0 }).catch(() => {});
    const rewound = await measure(() => rewinds.rewind(vault, { datastoreGuid, targetSequence: 1 }));
    const { result } = rewound;
    // A rewind that did not complete has no meaningful time, so no ratio is printed. The cleanup
    // below still runs.
    if (result.status !== "completed") throw new Error(result.reason);

    const [rewindTime, importTime] = [rewound.ms, imported.ms].map((ms) => `${(ms / 1000).toFixed(1)} s`);
    const { modified } = result.stats;
    console.log(
      `back over ${EVENTS} events that changed ${modified} blocks: ${rewindTime}, import ${importTime}`,
    );
    console.log(`ratio ${(rewound.ms / imported.ms).toFixed(2)} (at most ${MAX_RATIO})`);
    console.log(`longest pause of the main thread ${rewound.longestPauseMs.toFixed(0)} ms`);
  } finally {
    await threads.shutdown();
    await imports.shutdown();
    rmSync(folder, { recursive: true });
  }
}

function changePart(trees: string[], event: number): void {
  // With 1,000 trees, event 3 covers the trees from 300 up to but not including 400. The number of
  // trees must be divisible by EVENTS, as a fractional start would address no element of the
  // array.
  const [start = 0, end] = [event, event + 1].map((part) => (part * trees.length) / EVENTS);
  // The slice is a copy whose offsets begin at 0, so `start` is added again when writing back.
  for (const [offset, line] of trees.slice(start, end).entries()) {
    const tree: SourceTree = JSON.parse(line);
    trees[start + offset] = JSON.stringify({ ...tree, texts: tree.texts.map((text) => `${text} again`) });
  }
}

/**
 * Keeps one executor for all runs, so `shutdown` belongs after the last of them.
 */
class Imports {
  readonly #sourcePath: string;
  readonly #executor = new ImportWorkerExecutor(1, new URL("./trees-import-worker.ts", import.meta.url).href);

  constructor(sourcePath: string) {
    this.#sourcePath = sourcePath;
    this.#executor.on("error", () => {}); // The import's own promise tells of it.
  }

  /** Gives the datastore's GUID. */
  async run(vaultPath: string, datastoreId?: string): Promise<string> {
    const importId = randomUUID();
    const tempDbPath = join(vaultPath, `${importId}.db`);
    const path = this.#sourcePath;
    // The size is taken anew at each run because the file changes in between. Without a
    // datastoreId, the spread adds no such key at all.
    const { datastoreGuid } = await this.#executor.execute({
      importId,
      tempDbPath,
      vaultId: "vault",
      vaultPath,
      debug: false,
      importInput: {
        datasourceName: "trees",
        datastoreName: "Notes",
        datastoreDescription: "",
        importType: "auto",
        source: { type: "file", path, name: "trees.jsonl", size: statSync(path).size },
        ...(datastoreId && { datastoreId }),
      },
      executionContext: {
        userId: "ann",
        vaultId: "vault",
        vaultPath,
        dbPath: databaseOf(vaultPath),
        tempDir: vaultPath,
        readablePaths: [vaultPath, path],
        writablePaths: [vaultPath],
        importSourcePath: path,
        externalResourcesPath: "",
      },
      onGateRequest: (port) => port.postMessage({ type: "commit-gate-proceed" }),
    });
    // The temporary database lies in the vault's folder and would otherwise be copied along with
    // it.
    rmSync(tempDbPath);
    return datastoreGuid!;
  }

  async shutdown(): Promise<void> {
    await this.#executor.shutdown();
  }
}

/**
 * The same name in every vault folder, so the copied database is found in the copy too.
 */
function databaseOf(vaultPath: string): string {
  return join(vaultPath, "vault.db");
}

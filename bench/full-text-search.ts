// Searches a vault of a million blocks for a very common word: beside the main thread, and by the bare statement.
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { OTelLoggerFactory } from "../src/main/core/logging/otel-logger-factory.ts";
import { DatabaseAPI } from "../src/main/database/database-api.ts";
import { initializeDatabaseInfrastructure } from "../src/main/database/initialize-database-infrastructure.ts";
import { countFTS } from "../src/main/database/queries/count-fts.ts";
import { searchFTS } from "../src/main/database/queries/search-fts.ts";
import { userContext } from "../src/main/database/testing/test-contexts.ts";
import { block } from "../src/main/database/vault/schema/content-tables.ts";
import { createFilledVault } from "./support/million-blocks.ts";
import { wordOf } from "./support/zipf-text.ts";

const BLOCKS = Number(process.argv[2] ?? 1_000_000);
const ROUNDS = 7;
const VAULT = "vault-1a";
const DATABASE = `${VAULT}.db`;

OTelLoggerFactory.setLogLevel("error");
const folder = mkdtempSync(join(tmpdir(), "kestrune-bench-"));
try {
  mkdirSync(join(folder, VAULT));
  createFilledVault(join(folder, VAULT, DATABASE), BLOCKS);
  await compare();
} finally {
  rmSync(folder, { recursive: true });
}

async function compare(): Promise<void> {
  const infrastructure = initializeDatabaseInfrastructure({ appDataPath: folder, vaultsBasePath: folder });
  const api = new DatabaseAPI(userContext(VAULT), infrastructure);
  const word = wordOf(0);
  const bare = api.vaultRaw(VAULT).prepare(`
    SELECT block.*, rank, snippet(fts_block, 0, '<', '>', '...', 32), snippet(fts_block, 1, '<', '>', '...', 32)
    FROM fts_block JOIN block ON block._id = fts_block.rowid WHERE fts_block MATCH ? ORDER BY rank LIMIT 20`);
  const search = () => searchFTS(api, DATABASE, "fts_block", block, word, { queryMode: "operator" });
  bare.all(word);
  await search();

  const rounds: { bareMs: number; searchMs: number }[] = [];
  const stallsMs: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const bareMs = await timeOf(async () => bare.all(word));
    const delay = monitorEventLoopDelay({ resolution: 1 });
    delay.enable();
    rounds.push({ bareMs, searchMs: await timeOf(search) });
    await countFTS(api, DATABASE, "fts_block", word);
    delay.disable();
    stallsMs.push(delay.max / 1e6);
  }
  const matches = await countFTS(api, DATABASE, "fts_block", word);
  await infrastructure.connectionManager.closeAllConnections();

  const searchMs = median(rounds.map((round) => round.searchMs));
  const bareMs = median(rounds.map((round) => round.bareMs));
  const ratio = median(rounds.map((round) => round.searchMs / round.bareMs));
  console.log(`${matches} matches: search ${searchMs.toFixed(0)} ms, bare statement ${bareMs.toFixed(0)} ms`);
  console.log(`main thread held up for ${median(stallsMs).toFixed(0)} ms at a time (at most 50)`);
  console.log(`ratio ${ratio.toFixed(2)} (at most 1.25)`);
}

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now();
  await work();
  return performance.now() - startedAt;
}

function median(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;
}

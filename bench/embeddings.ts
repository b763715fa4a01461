// Leads blocks from their import to the vector store, and searches among many vectors.
//   npm run bench embeddings [BLOCKS WRITTEN] [BLOCKS SEARCHED]
import { rmSync } from "node:fs";
import { join } from "node:path";
import { connect, type Table } from "@lancedb/lancedb";
import { collectionSchema } from "../src/main/services/vectors/lancedb/collection-rows.ts";
import { shortContentHash } from "../src/main/services/vectors/semantic/short-content-hash.ts";
import { lanceQuery } from "../src/main/services/vectors/workers/lance-operations.ts";
import { measureRoad } from "./support/embedding-road.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";

const WRITTEN = Number(process.argv[2] ?? 100_000);
const SEARCHED = Number(process.argv[3] ?? 1_000_000);
const DIMENSION = 768;
const BARE_SLICE = 1_000;
const SEARCHES = 9;
const VAULT = "550e8400-e29b-41d4-a716-446655440000";
const COLLECTION = `v-${VAULT}-blocks`;

const logger = { debug() {}, info() {}, warn: console.warn, error: console.error };
/**
 * A stock of 1,000 vectors is used again and again, so making random numbers doesn't slow the
 * filling of the table.
 */
const vectors = Array.from({ length: BARE_SLICE }, randomVector);

const folder = makeTemporaryFolder();
try {
  await measureRoad(folder, WRITTEN);
  await compareSearches();
} finally {
  rmSync(folder, { recursive: true });
}
process.exit();

async function compareSearches(): Promise<void> {
  const rootPath = join(folder, "searched");
  const connection = await connect(rootPath);
  const table = await connection.createEmptyTable(COLLECTION, collectionSchema(DIMENSION));
  // The slice is as large as the list of ids, so each round is a single add: a million rows take
  // 100 of them instead of 1,000, and leave the table in fewer pieces.
  for (let start = 0; start < SEARCHED; start += 10_000) {
    await addBare(
      table,
      Array.from({ length: 10_000 }, (_, index) => `${start + index}`),
      10_000,
    );
  }
  const columns = ["id", "blockId", "vaultId", "document", "_distance"];
  // Asks for the same distance, number of results and collection as the call of lanceQuery below;
  // change one and the ratio compares different work.
  const searchBare = (vector: number[]) =>
    table.vectorSearch(vector).distanceType("cosine").limit(20).select(columns).toArray();
  const search = (embedding: number[]) =>
    lanceQuery({ rootPath, collectionName: COLLECTION, embedding, nResults: 20, logger });
  // One search on each side goes unmeasured, so what only a first search has to do stays out of
  // the rounds.
  await searchBare(randomVector());
  await search(randomVector());
  const rounds: { searchMs: number; bareMs: number }[] = [];
  for (let round = 0; round < SEARCHES; round += 1) {
    // Both sides search for the same vector within a round, and a new one in the next, so neither
    // gains from an easier question.
    const vector = randomVector();
    const bareMs = await timeOf(() => searchBare(vector));
    rounds.push({ bareMs, searchMs: await timeOf(() => search(vector)) });
  }
  connection.close();
  const searchMs = median(rounds.map((round) => round.searchMs));
  const bareMs = median(rounds.map((round) => round.bareMs));
  // The median of the ratios, not the ratio of the medians. If bare and search took 10 and 12, 20
  // and 22, 40 and 60 ms, the ratios are 1.2, 1.1 and 1.5 and this gives 1.2, whereas the medians
  // 22 and 20 would give 1.1.
  const ratio = median(rounds.map((round) => round.searchMs / round.bareMs));
  console.log(`search among ${SEARCHED}: ${searchMs.toFixed(0)} ms, bare ${bareMs.toFixed(0)} ms`);
  console.log(`searching: ratio ${ratio.toFixed(2)} (at most 1.2)`);
}

/**
 * Rows whose places in a slice are 1,000 apart share a vector, so each occurs ten times in an add
 * of 10,000. The document column holds a hash of the text, not the text itself.
 */
async function addBare(table: Table, ids: readonly string[], slice = BARE_SLICE): Promise<void> {
  for (let start = 0; start < ids.length; start += slice) {
    await table.add(
      ids
        .slice(start, start + slice)
        .map((id, index) => ({
          id,
          blockId: `block ${id}`,
          vaultId: VAULT,
          datastoreId: "mail",
          document: shortContentHash(textOf(id)),
          vector: vectors[index % BARE_SLICE],
          createdAt: 1,
          updatedAt: 1,
        })),
    );
  }
}

function textOf(id: string): string {
  return `A message about ${id}. `.repeat(5);
}

function randomVector(): number[] {
  return Array.from({ length: DIMENSION }, () => Math.random() - 0.5);
}

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now();
  await work();
  return performance.now() - startedAt;
}

/**
 * Sorts a copy, so the caller's list keeps its order. Nine values give the fifth; of an even
 * number it takes the upper of the middle two. The list must not be empty.
 */
function median(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;
}

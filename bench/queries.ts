// What the window asks about a vault of four million blocks, many requests of each kind, answered by the vault's reader
// thread. Half of the common ones should take no longer than a frame, and nearly all less than 100 ms.
import { VaultReaders } from "../src/main/services/data-grid/reader/vault-readers.ts";
import { prepareVault } from "./support/prepared-vault.ts";
import { describeWindowRequests, type RequestKind } from "./support/window-requests.ts";

const BLOCKS = Number(process.argv[2] ?? 4_000_000);
/** Only requests whose title holds this text. */
const WANTED = process.argv[3] ?? "";
const MEDIAN_GOAL_MS = 16;
const GOAL_MS = 100;
const ROUNDS = 40;
/** Slow requests get fewer rounds. */
const LONGEST_MEASUREMENT_MS = 5000;
const TITLE_WIDTH = 40;

const LINK_PREVIEWS = `
  INSERT INTO link_preview (id, source_url, normalized_url, final_url, status, fetched_at, parser_version,
      extraction_method, created_at, updated_at)
    SELECT 'preview-' || _id, property_text, property_text, property_text,
      CASE _id % 5 WHEN 0 THEN 'not_found' ELSE 'ready' END, '2025-01-01T00:00:00.000Z', '1', 'html', _id, _id
    FROM block WHERE datastore = (SELECT _id FROM datastore WHERE name = 'Bookmarks') AND _id % 2 = 0`;

const path = prepareVault("queries", BLOCKS, LINK_PREVIEWS);
const { common, slow } = describeWindowRequests(path);
const readers = new VaultReaders();
const startedAt = performance.now();
await readers.readEncoded(path, "names", undefined);
console.log(`first answer of a new thread: ${(performance.now() - startedAt).toFixed(0)} ms`);
console.log(`${" ".repeat(TITLE_WIDTH)}       first      median        95 %`);
await reportAll(common);
console.log("These may take longer:");
await reportAll(slow);
await readers.shutdown();

async function reportAll(kinds: Readonly<Record<string, RequestKind>>): Promise<void> {
  for (const [title, kind] of Object.entries(kinds)) {
    if (!title.includes(WANTED)) continue;
    const { first, times } = await measure(kind);
    const median = times[Math.floor(times.length / 2)]!;
    const nearlyAll = times[Math.floor(times.length * 0.95)]!;
    const verdict = median > MEDIAN_GOAL_MS || nearlyAll > GOAL_MS ? "  beyond the goal" : "";
    const columns = [first, median, nearlyAll].map((ms) => `${ms.toFixed(1)} ms`.padStart(12));
    console.log(`${title.padEnd(TITLE_WIDTH)}${columns.join("")}${verdict}`);
  }
}

/** The first request has to count what the others know. The times come from the shortest to the longest. */
async function measure([name, request]: RequestKind): Promise<{ first: number; times: number[] }> {
  const times: number[] = [];
  const measurementEndsAt = performance.now() + LONGEST_MEASUREMENT_MS;
  while (times.length < ROUNDS && performance.now() < measurementEndsAt) {
    const roundStartedAt = performance.now();
    // biome-ignore lint/suspicious/noExplicitAny: a kind's name and request belong together.
    await readers.readEncoded(path, name, request() as any);
    times.push(performance.now() - roundStartedAt);
  }
  return { first: times[0]!, times: times.toSorted((one, other) => one - other) };
}

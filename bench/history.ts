// The history of a chat export that was imported fifty times: verifying all of it, against only reading and hashing the
// same files. Then ten events of another datastore are taken back, against an import that writes the same changes.
import { createHash } from "node:crypto";
import { createReadStream, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { OTelLoggerFactory } from "../src/main/core/logging/otel-logger-factory.ts";
import { TempDbManager } from "../src/main/features/import-v2/framework/temp-db-manager.ts";
import { backfillVerifyChain } from "../src/main/features/import-v2/packages/history/backfill-verify-chain.ts";
import { queryDatastoreHistory } from "../src/main/features/import-v2/packages/history/query-datastore-history.ts";
import { measureRebuild } from "./support/history-rebuild.ts";
import { measureRewind } from "./support/history-rewind.ts";
import { measure } from "./support/measure.ts";
import { createPackagedDatastore, type PackagedDatastore } from "./support/packaged-datastore.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";

const BLOCKS = Number(process.argv[2] ?? 500_000);
const EVENTS = Number(process.argv[3] ?? 50);
const MAX_VERIFICATION_RATIO = 2;

OTelLoggerFactory.setLogLevel("error");
const folder = makeTemporaryFolder();
try {
  await measureVerification();
  await measureRewind();
  await measureRebuild();
} finally {
  rmSync(folder, { recursive: true });
}

async function measureVerification(): Promise<void> {
  const datastore = await createPackagedDatastore(folder, BLOCKS, EVENTS);
  const bare = await measure(() => hashFiles(datastore));
  const verification = await measure(() => verify(datastore));
  await datastore.vault.close();
  const { verified, failed } = verification.result;
  console.log(`${BLOCKS} blocks, ${EVENTS} events, ${Math.round(bare.result / 1e6)} MB`);
  console.log(`reading and hashing ${seconds(bare.ms)}, verifying ${seconds(verification.ms)}`);
  console.log(`ratio ${(verification.ms / bare.ms).toFixed(2)} (at most ${MAX_VERIFICATION_RATIO})`);
  console.log(`grown by ${Math.round(verification.grownMb)} MB`);
  console.log(`verified ${verified} events, failed ${failed} (at most 0)`);
}

async function verify({ vault, ...datastore }: PackagedDatastore) {
  const tempDbManager = new TempDbManager({ tempDir: folder });
  const logger = OTelLoggerFactory.getLogger("bench");
  const { summary } = await backfillVerifyChain(
    { ...datastore, vaultDb: vault.db, tempDbManager },
    { logger, listChain: (cursor) => queryDatastoreHistory(vault.db, datastore.datastoreGuid, 100, cursor) },
  );
  return summary;
}

async function hashFiles({ datastoreDir }: PackagedDatastore): Promise<number> {
  let size = 0;
  for (const name of readdirSync(datastoreDir, { recursive: true, encoding: "utf8" })) {
    if (!name.endsWith(".csv")) continue;
    const hash = createHash("sha256");
    for await (const chunk of createReadStream(join(datastoreDir, name), { highWaterMark: 1024 * 1024 })) {
      hash.update(chunk);
      size += chunk.length;
    }
    hash.digest();
  }
  return size;
}

function seconds(ms: number): string {
  return `${(ms / 1000).toFixed(1)} s`;
}

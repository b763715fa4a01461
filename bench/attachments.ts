// The index of a datastore with a hundred thousand attachments was lost. The application finds one of them and writes
// the index anew, and a bare loop reads the same manifests and writes the same entries. The main thread must not stall.
import { createHash } from "node:crypto";
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { OTelLoggerFactory } from "../src/main/core/logging/otel-logger-factory.ts";
import type { ResourceManifest } from "../src/main/features/import-v2/packages/resource-manifest.ts";
import { PackageWorker } from "../src/main/services/datastore/packages/package-worker.ts";
import { StoredResources } from "../src/main/services/datastore/packages/stored-resources.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";

const ATTACHMENTS = Number(process.argv[2] ?? 100_000);
const EVENTS = 10;
const MAX_STALL_MS = 50;
const TICK_MS = 5;
const MAX_RATIO = 5;

const folder = makeTemporaryFolder();
const datastoreDir = join(folder, "mail");
try {
  const filename = createEvents();
  const bareMs = timeOf(buildBare);
  const { openMs, longestStallMs } = await findAsTheApplicationDoes(filename);
  console.log(`${ATTACHMENTS} attachments: ${openMs.toFixed(0)} ms, bare ${bareMs.toFixed(0)} ms`);
  console.log(`ratio ${(openMs / bareMs).toFixed(2)} (at most ${MAX_RATIO})`);
  console.log(`longest stall of the main thread: ${longestStallMs.toFixed(0)} ms (at most ${MAX_STALL_MS})`);
} finally {
  rmSync(folder, { recursive: true, force: true });
}

/** Gives the name of the one file that is really there. */
function createEvents(): string {
  let filename = "";
  for (let event = 1; event <= EVENTS; event++) {
    const resourcesDir = join(datastoreDir, "events", String(event), "resources");
    mkdirSync(resourcesDir, { recursive: true });
    const resources: [name: string, entry: object][] = [];
    for (let number = event; number <= ATTACHMENTS; number += EVENTS) {
      const sha256 = createHash("sha256").update(String(number)).digest("hex");
      filename = `${sha256}.jpg`;
      const originalName = `IMG_${number}.jpg`;
      const file = {
        originalName,
        resourceType: "image",
        sizeBytes: number,
        referencedBy: `message-${number}`,
      };
      resources.push([filename, { ...file, sha256 }]);
    }
    const manifest = {
      schemaVersion: "kestrune.resource-manifest.v1",
      generatedAt: new Date().toISOString(),
      importId: `import-${event}`,
      resources: Object.fromEntries(resources),
    };
    writeFileSync(join(resourcesDir, "manifest.json"), JSON.stringify(manifest));
    writeFileSync(join(resourcesDir, filename), "");
  }
  return filename;
}

function buildBare(): void {
  const entries: Record<string, object> = {};
  for (const event of readdirSync(join(datastoreDir, "events"))) {
    const path = join(datastoreDir, "events", event, "resources", "manifest.json");
    const { resources }: ResourceManifest = JSON.parse(readFileSync(path, "utf8"));
    for (const [name, resource] of Object.entries(resources)) entries[name] = { event, ...resource };
  }
  writeFileSync(join(folder, "bare.json"), JSON.stringify(entries));
}

async function findAsTheApplicationDoes(filename: string) {
  const logger = OTelLoggerFactory.getLogger("kestrune.bench");
  const worker = new PackageWorker();
  const resources = new StoredResources({ logger, vaultService: {} as never }, worker);
  let longestStallMs = 0;
  let lastTick = performance.now();
  const timer = setInterval(() => {
    const now = performance.now();
    longestStallMs = Math.max(longestStallMs, now - lastTick - TICK_MS);
    lastTick = now;
  }, TICK_MS);
  const startTime = performance.now();
  await resources.openPipeline.ensureResourceIndexForDatastore(datastoreDir, "mail");
  const resource = await resources.resolver.resolve({ datastoreDir, datastoreGuid: "mail", filename });
  const openMs = performance.now() - startTime;
  clearInterval(timer);
  await worker.shutdown();
  if (resource?.source !== "index") throw new Error("The attachment was not found through the index");
  return { openMs, longestStallMs };
}

function timeOf(work: () => void): number {
  const startTime = performance.now();
  work();
  return performance.now() - startTime;
}

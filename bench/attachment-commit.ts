// An import gives its event fifty thousand small attachments, with their index, and has them flushed to the disk; a
// bare copy of their folder does neither. The next import takes them over.
import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { ResourceReference } from "../src/main/features/import-v2/framework/resource-reference.ts";
import { resourceImport } from "../src/main/features/import-v2/packages/testing/resource-import.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";

const ATTACHMENTS = Number(process.argv[2] ?? 50_000);
const RUNS = 3;
const MAX_RATIO = 4;

const folder = makeTemporaryFolder();
const sourceDir = join(folder, "source");
try {
  const references = createSource();
  const ratios: number[] = [];
  for (let run = 1; run <= RUNS; run++) {
    const bareMs = await timeOf(async () => {
      execFileSync("cp", ["-r", sourceDir, join(folder, `bare-${run}`)]);
    });
    const datastoreDir = join(folder, `mail-${run}`);
    mkdirSync(datastoreDir);
    const { commit } = await resourceImport(datastoreDir, 1);
    const commitMs = await timeOf(() => commit(references));
    const again = await resourceImport(datastoreDir, 2);
    const againMs = await timeOf(() => again.commit(references));
    console.log(
      `${ATTACHMENTS} attachments: ${commitMs.toFixed(0)} ms, taken over ${againMs.toFixed(0)} ms, bare ${bareMs.toFixed(0)} ms`,
    );
    ratios.push(commitMs / bareMs);
  }
  console.log(`ratio ${Math.min(...ratios).toFixed(2)} (at most ${MAX_RATIO})`);
} finally {
  rmSync(folder, { recursive: true, force: true });
}

function createSource(): ResourceReference[] {
  mkdirSync(sourceDir);
  return Array.from({ length: ATTACHMENTS }, (_, number) => {
    const text = `Attachment ${number}`.padEnd(200, ".");
    const originalName = `${number}.txt`;
    const sourcePath = join(sourceDir, originalName);
    writeFileSync(sourcePath, text);
    const sha256 = createHash("sha256").update(text).digest("hex");
    const sizeBytes = text.length;
    return {
      sourcePath,
      originalName,
      referencedBy: `note-${number}`,
      resourceType: "document",
      sha256,
      sizeBytes,
    };
  });
}

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const startTime = performance.now();
  await work();
  return performance.now() - startTime;
}

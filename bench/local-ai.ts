// The home of a coding assistant with 5,000 sessions of 1 GB, synchronised as the application does it: the first time, then
// unchanged, then with one session that has grown. The first time is the baseline of the others.
import { randomUUID } from "node:crypto";
import { appendFileSync, mkdirSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { OTelLoggerFactory } from "../src/main/core/logging/otel-logger-factory.ts";
import { ImportWorkerExecutor } from "../src/main/features/import-v2/orchestration/import-worker-executor.ts";
import { measure } from "./support/measure.ts";
import { createFilledVault } from "./support/million-blocks.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";
import { seededRandom, ZipfText } from "./support/zipf-text.ts";

const SESSIONS = Number(process.argv[2] ?? 5000);
const SESSION_BYTES = 200_000;
const SESSIONS_PER_PROJECT = 50;
const FIRST_TIME = Date.UTC(2025, 0, 1);
const MAX_UNCHANGED_SHARE = 1 / 5;

const text = new ZipfText(seededRandom(1));
const ANSWERS = Array.from(
  { length: 500 },
  () =>
    `${text.words(60)} **${text.words(2)}**\n\n- ${text.words(12)}\n- \`${text.words(2)}\`\n\n${text.words(40)}`,
);
const OUTPUTS = Array.from({ length: 500 }, () =>
  Array.from({ length: 40 }, (_, line) => `${line + 1}\t  const ${text.words(1)} = "${text.words(8)}";`).join(
    "\n",
  ),
);

OTelLoggerFactory.setLogLevel("error");
const folder = makeTemporaryFolder();
const home = join(folder, "home");
const vaultPath = join(folder, "vault.db");
const executor = new ImportWorkerExecutor(1);
executor.on("error", () => {}); // The import's own promise tells of it.

try {
  const paths = Array.from({ length: SESSIONS }, (_, index) => writeSession(index));
  createFilledVault(vaultPath, 0);
  const first = await measure(() => runImport());
  const { datastoreGuid } = first.result;
  const unchanged = await measure(() => runImport(datastoreGuid));
  appendFileSync(paths[0]!, writeExchange("one more", FIRST_TIME));
  const grown = await measure(() => runImport(datastoreGuid));

  const megabytes = Math.round(paths.reduce((sum, path) => sum + statSync(path).size, 0) / 1e6);
  const { blocksAdded } = first.result.statistics.activity;
  console.log(`${SESSIONS} sessions of ${megabytes} MB, ${blocksAdded} blocks: ${seconds(first.ms)}`);
  const share = (ms: number) => `${seconds(ms)}, ${(ms / first.ms).toFixed(2)} of the first time`;
  console.log(`unchanged: ${share(unchanged.ms)} (at most ${MAX_UNCHANGED_SHARE.toFixed(2)})`);
  console.log(`one session grown: ${share(grown.ms)}`);
  const changes = [unchanged, grown].map(({ result: { statistics } }) => {
    const { blocksAdded: added, blocksModified, blocksDeleted } = statistics.activity;
    return `${added} added, ${blocksModified} modified, ${blocksDeleted} deleted`;
  });
  console.log(`changes: ${changes.join("; ")}`);
  for (const [name, { grownMb }] of Object.entries({ first, unchanged })) {
    console.log(`${name}: memory grew by ${grownMb.toFixed(0)} MB`);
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
      datasourceName: "claude-code-local",
      datastoreName: "Sessions",
      datastoreDescription: "",
      importType: "auto",
      source: { type: "directory", path: home },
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
      importSourcePath: home,
      externalResourcesPath: "",
    },
    onGateRequest: (port) => port.postMessage({ type: "commit-gate-proceed" }),
  });
  rmSync(tempDbPath);
  return result;
}

function writeSession(index: number): string {
  const project = join(home, "projects", `-work-project-${Math.floor(index / SESSIONS_PER_PROJECT)}`);
  mkdirSync(project, { recursive: true });
  const sessionId = `session-${index}`;
  let log = "";
  for (let exchange = 0; log.length < SESSION_BYTES; exchange += 1) {
    log += writeExchange(sessionId, FIRST_TIME + index * 3_600_000 + exchange * 60_000);
  }
  const path = join(project, `${sessionId}.jsonl`);
  writeFileSync(path, log);
  return path;
}

/** A question, and an answer for which a tool was used twice. */
function writeExchange(sessionId: string, time: number): string {
  const pick = (texts: readonly string[], salt: number) => texts[(time / 60_000 + salt) % texts.length]!;
  const record = (type: "user" | "assistant", content: unknown, position: number) =>
    JSON.stringify({
      parentUuid: null,
      isSidechain: false,
      cwd: "/home/ann/project",
      version: "2.0.0",
      gitBranch: "main",
      sessionId,
      type,
      uuid: `${sessionId}-${time}-${position}`,
      message: { role: type, model: type === "assistant" ? "model" : undefined, content },
      timestamp: new Date(time + position * 1000).toISOString(),
    });
  const tool = (position: number) => {
    const id = `call-${time}-${position}`;
    const input = { command: `cat ${text.words(1)}.ts`, description: text.words(5) };
    return [
      record("assistant", [{ type: "tool_use", id, name: "Bash", input }], position),
      record(
        "user",
        [{ type: "tool_result", tool_use_id: id, content: pick(OUTPUTS, position) }],
        position + 1,
      ),
    ];
  };
  const records = [
    record("user", text.words(20), 0),
    record("assistant", [{ type: "text", text: pick(ANSWERS, 0) }], 1),
    ...tool(2),
    ...tool(4),
    record("assistant", [{ type: "text", text: pick(ANSWERS, 6) }], 6),
  ];
  return `${records.join("\n")}\n`;
}

function seconds(ms: number): string {
  return `${(ms / 1000).toFixed(1)} s`;
}

// What it takes to give the model of a run 300 actions as tools, and what an action costs more when a model calls it:
// bridge, gates and receipt against the bare action.
import { z } from "zod";
import { OTelLoggerFactory } from "../src/main/core/logging/otel-logger-factory.ts";
import { InMemoryContextPersistence } from "../src/main/database/context/in-memory-context-persistence.ts";
import { createAgentExecutionContext } from "../src/main/database/context/permission-templates.ts";
import { ActionRegistry } from "../src/main/services/action-registry/action-registry.ts";
import { prepareRunTools } from "../src/main/services/agent/tools/prepare-run-tools.ts";
import { measure } from "./support/measure.ts";

/**
 * The mail action counts as one of these: the loop below starts at 1 and adds 299 more.
 */
const ACTIONS = 300;
/**
 * Calls are timed 200 at a time and the sum is divided again, as a single one is too short to time
 * well.
 */
const CALLS = 200;
const ROUNDS = 15;
const LIMIT_TO_PREPARE_MS = 20;
const LIMIT_PER_CALL_MS = 2;

OTelLoggerFactory.setLogLevel("error");

/**
 * Each text has 33 × 15 = 495 characters, so one answer carries about 9,900 characters of text
 * through the output schema.
 */
const messages = Array.from({ length: 20 }, (_, id) => ({
  id,
  from: "ada@example.org",
  sentAt: "2024-01-02T03:04:05.000Z",
  text: "What was said about the invoice. ".repeat(15),
}));
/**
 * Both the registered action and the bare loop call this same function, so its own work drops out
 * when one time is taken from the other.
 */
const list = async () => ({ messages });

const registry = new ActionRegistry();
registry.register({
  id: "mail.list",
  name: "List",
  description: "Lists messages",
  domain: "mail",
  vaultScoped: true,
  inputSchema: z.object({ vaultId: z.string(), sender: z.string() }),
  outputSchema: z.object({ messages: z.array(z.looseObject({ id: z.int(), text: z.string() })) }),
  execute: list,
});
for (let number = 1; number < ACTIONS; number += 1) {
  registry.register({
    id: `records.part${number}.update`,
    name: `Update ${number}`,
    domain: "records",
    vaultScoped: true,
    description: `Changes what is known about part ${number} of the records, and tells what it was before`,
    inputSchema: z.object({
      vaultId: z.string(),
      ids: z.array(z.int()).describe("Row keys"),
      filter: z.object({ name: z.string().optional(), since: z.iso.datetime().optional() }).optional(),
      changes: z.object({ title: z.string().max(200), tags: z.array(z.string()) }).partial(),
      limit: z.int().max(100).default(20).describe("Rows at once"),
    }),
    outputSchema: z.object({}),
    execute: async () => ({}),
  });
}
/**
 * Nothing is stored on disk and published events go nowhere, so neither adds to the time of a
 * call.
 */
const context = createAgentExecutionContext(
  new InMemoryContextPersistence(),
  { publish: () => {} },
  {
    agentId: "agent-1",
    agentName: "Archivist",
    trustLevel: "trusted",
    ownerId: "user-1",
    ownerVaults: [{ id: "vault-1", name: "Home", path: "/vaults/home" }],
  },
);

async function prepare() {
  const tools = await prepareRunTools(registry, {
    agent: { config: { toolIds: [], searchableToolIds: [] }, tools: {}, searchableTools: {} },
    context,
    runExecutionId: "run-1",
    provider: "google",
    modelId: "gemini-3-pro",
  });
  return tools.compilePlan();
}

/**
 * This has to be the first preparation. Whatever is done just once for the registry falls into
 * this figure, while the rounds below tell what a repetition costs.
 */
const described = await measure(prepare);
const { modelTools } = await prepare();
/**
 * The dot of the action's id is an underscore in the tool's name. If the plan lacks the tool, this
 * is undefined and the first call throws.
 */
const tool = modelTools.mail_list;
async function callTool(): Promise<void> {
  for (let call = 0; call < CALLS; call += 1) {
    const options = { toolCallId: `${call}`, messages: [], context: {} };
    const result = await tool?.execute?.({ sender: "ada" } as never, options as never);
    // Without this check a missing tool or an answer without messages would be timed as a very
    // quick call.
    if (!result || typeof result !== "object" || !("messages" in result)) throw new Error("No result");
  }
}
async function callBare(): Promise<void> {
  for (let call = 0; call < CALLS; call += 1) await list();
}

// An untimed pass, so that the rounds don't include the first calls.
await callTool();
const prepared: number[] = [];
const more: number[] = [];
for (let round = 0; round < ROUNDS; round += 1) {
  prepared.push(await time(prepare));
  // If 200 calls take 240 ms through the tool and 40 ms bare, the round adds (240 - 40) / 200 = 1
  // ms.
  more.push(((await time(callTool)) - (await time(callBare))) / CALLS);
}
console.log(
  `${ACTIONS} actions: described in ${described.ms.toFixed(0)} ms, at most ${described.longestPauseMs.toFixed(0)} ms at a time`,
);
console.log(`prepared again in ${median(prepared).toFixed(1)} ms (at most ${LIMIT_TO_PREPARE_MS})`);
console.log(`a call by a model: ${median(more).toFixed(2)} ms more (at most ${LIMIT_PER_CALL_MS})`);

async function time(work: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now();
  await work();
  return performance.now() - startedAt;
}

function median(values: readonly number[]): number {
  // Sorts a copy, so the caller's list keeps its order. Of 15 rounds it takes index 7, the eighth,
  // and a single slow round hardly moves it. The list must not be empty.
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;
}

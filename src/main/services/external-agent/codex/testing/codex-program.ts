// Speaks as Codex does. A turn's message tells what it does: a list of steps as JSON.
import { spawn } from "node:child_process";
import { closeSync, existsSync, readFileSync } from "node:fs";
import { McpLineBuffer } from "../../../../../../shared/mcp-bridge/mcp-line-buffer.ts";
import type { CodexStep } from "./install-codex.ts";

/**
 * One shape for three things: a request has an id and a method, a notification has a method alone,
 * and an answer has an id alone.
 */
interface Message {
  readonly id?: unknown;
  readonly method?: string;
  readonly params?: Record<string, unknown>;
}

const received: Message[] = [];
/**
 * Waiting "ask" steps by the id of their question. Entries stay after the answer, because the size
 * of the map gives the next id: 0, then 1.
 */
const questions = new Map<unknown, (answer: Message) => void>();
const turn = { id: "turn-1" };

const write = (message: object) => process.stdout.write(`${JSON.stringify(message)}\n`);
const say = (said: unknown) =>
  write({ method: "item/agentMessage/delta", params: { delta: JSON.stringify(said), itemId: "message-1" } });

/**
 * Undefined means that no reply is written, so the client is left waiting.
 */
function answer({ method, params = {} }: Message): object | undefined {
  switch (method) {
    case "initialize":
    case "turn/interrupt":
      return { result: {} };
    case "getAuthStatus":
      return { result: readSignIn() };
    case "model/list":
      return { result: { data: [{ id: "gpt-a", displayName: "A" }] } };
    case "thread/start":
      return { result: params.model === "nameless" ? {} : { thread: { id: "thread-1" } } };
    case "turn/start":
      return { result: { turn } };
    case "test/silence":
      return undefined;
    default:
      return { error: { code: -32601, message: `No ${method}` } };
  }
}

function readSignIn() {
  const home = process.env.CODEX_HOME;
  const isPaidByKey = readFileSync(`${home}/config.toml`, "utf8").includes("model_provider = ");
  const login = existsSync(`${home}/auth.json`) ? readFileSync(`${home}/auth.json`, "utf8") : undefined;
  // Without auth.json, authMethod is undefined and JSON leaves it out. A model_provider in the
  // config makes requiresOpenaiAuth false.
  return { authMethod: login && JSON.parse(login).auth_mode, requiresOpenaiAuth: !isPaidByKey };
}

async function perform([kind, ...details]: CodexStep): Promise<void> {
  const [first, params] = details;
  if (kind === "tell") write({ method: first, params });
  if (kind === "write") process.stdout.write(`${first}\n`);
  if (kind === "write without an end") writeOn();
  if (kind === "close the output") closeSync(process.stdout.fd);
  if (kind === "exit") process.exit(Number(first));
  if (kind === "describe yourself") {
    say({ cwd: process.cwd(), env: process.env, args: process.argv.slice(2), received });
  }
  if (kind === "start a child and stay") {
    // Both this process and its child ignore SIGTERM, so that signal ends neither. The interval
    // keeps the child running.
    process.on("SIGTERM", () => {});
    const child = spawn(process.execPath, [
      "-e",
      "process.on('SIGTERM', () => {}); setInterval(() => {}, 1000)",
    ]);
    // Tells both process ids, so that a listener can check whether they are gone.
    say([process.pid, child.pid]);
  }
  if (kind === "ask") {
    const id = questions.size;
    const reply = new Promise<Message>((resolve) => questions.set(id, resolve));
    write({ id, method: first, params });
    say(await reply);
  }
}

const lines = new McpLineBuffer();
for await (const chunk of process.stdin) {
  for (const line of lines.push(chunk)) receive(JSON.parse(line));
}
// Reached when the input ends. Without it, a running child could keep this process alive.
process.exit();

function receive(message: Message): void {
  const { id, method, params } = message;
  received.push(message);
  // Without a method this answers an earlier question. An unknown id is passed over.
  if (!method) questions.get(id)?.(message);
  if (!method || id === undefined) return;
  // The turn's end is written before the reply to the interruption, so a client must cope with
  // that order.
  if (method === "turn/interrupt") {
    write({ method: "turn/completed", params: { turn: { ...turn, status: "interrupted" } } });
  }
  const reply = answer(message);
  if (reply) write({ id, ...reply });
  // Not awaited: an "ask" step waits for an answer that arrives through this same reading loop,
  // which must go on. The reply to turn/start is written before the first step.
  if (method === "turn/start") void performAll(params?.input as [{ text: string }]);
}

async function performAll([{ text }]: [{ text: string }]): Promise<void> {
  for (const step of JSON.parse(text) as CodexStep[]) await perform(step);
}

/**
 * Writes one line that never ends. Each piece waits for the callback of the one before, so they
 * don't pile up in memory.
 */
function writeOn(): void {
  process.stdout.write("x".repeat(1_000_000), writeOn);
}

// Speaks as Codex does. It looks the message up in the vault, and answers with what it has found, or makes a project.
import { createInterface } from "node:readline";

interface Message {
  readonly id?: unknown;
  readonly method?: string;
  readonly params?: { readonly input?: readonly { readonly text: string }[] };
  readonly result?: unknown;
}

const turn = { id: "turn-1" };
const ANSWERS: Readonly<Record<string, object>> = {
  initialize: {},
  getAuthStatus: { authMethod: "chatgpt", requiresOpenaiAuth: true },
  "model/list": { data: [{ id: "gpt-5.5", displayName: "GPT-5.5" }] },
  "thread/start": { thread: { id: "thread-1" } },
  "turn/start": { turn },
};

const write = (message: object) => process.stdout.write(`${JSON.stringify(message)}\n`);
const say = (delta: string) => write({ method: "item/agentMessage/delta", params: { delta, itemId: "1" } });

createInterface({ input: process.stdin })
  .on("line", (line) => receive(JSON.parse(line)))
  .on("close", () => process.exit());

function receive({ id, method, params, result }: Message): void {
  if (method && id !== undefined) write({ id, result: ANSWERS[method] ?? {} });
  if (method === "turn/start") begin(params?.input?.[0]?.text ?? "");
  if (!method) answer(JSON.stringify(result));
}

function begin(message: string): void {
  const name = message.split(" ").at(-1);
  write({ method: "turn/started", params: { turn } });
  if (message.includes("Plan a project")) {
    say("That takes a project. ");
    call("project_create", { name });
  } else {
    say("Let me look. ");
    call("vault_search_lexical", { query: name });
  }
}

const call = (tool: string, input: object) =>
  write({ id: tool, method: "item/tool/call", params: { tool, arguments: input, callId: tool } });

function answer(found: string): void {
  if (found.includes("sunny bed")) say("It stands in the sunny bed [S1].");
  else say(found.includes("project") ? "There it is." : "I found nothing.");
  write({ method: "turn/completed", params: { turn: { ...turn, status: "completed" } } });
}

// Speaks as Codex does. It looks the message up in the vault, and answers with what it has found, or makes a project. Asked
// for a long one, it never comes to an end.
import { createInterface } from "node:readline";

interface Message {
  readonly id?: unknown;
  readonly method?: string;
  readonly params?: { readonly input?: readonly { readonly text: string }[] };
  readonly result?: unknown;
}

/**
 * The reply to the request and the notices of start and end all name this one turn.
 */
const turn = { id: "turn-1" };
const ANSWERS: Readonly<Record<string, object>> = {
  initialize: {},
  getAuthStatus: { authMethod: "chatgpt", requiresOpenaiAuth: true },
  "model/list": { data: [{ id: "gpt-5.5", displayName: "GPT-5.5" }] },
  "thread/start": { thread: { id: "thread-1" } },
  "turn/start": { turn },
};

/**
 * Set when a turn begins and read when a tool's result arrives, so it holds for one turn at a
 * time.
 */
let isEndless = false;

const write = (message: object) => process.stdout.write(`${JSON.stringify(message)}\n`);
const say = (delta: string) => write({ method: "item/agentMessage/delta", params: { delta, itemId: "1" } });

// Each line is one JSON message. The end of the input ends the process too, so it doesn't outlive
// whoever started it.
createInterface({ input: process.stdin })
  .on("line", (line) => receive(JSON.parse(line)))
  .on("close", () => process.exit());

function receive({ id, method, params, result }: Message): void {
  // A method with an id is a request and gets a reply, an empty one if the method isn't listed. A
  // method without an id is a notice and gets none.
  if (method && id !== undefined) write({ id, result: ANSWERS[method] ?? {} });
  if (method === "turn/start") begin(params?.input?.[0]?.text ?? "");
  // Without a method, the message is the reply to a tool call made here.
  if (!method) answer(JSON.stringify(result));
}

function begin(message: string): void {
  // The last word is the name: “Plan a project Garden” gives “Garden”.
  const name = message.split(" ").at(-1);
  write({ method: "turn/started", params: { turn } });
  // A long project matches the pattern below as well, so it also calls the tool; only what follows
  // its result differs.
  isEndless = message.includes("Plan a long project");
  if (message.includes("I had already begun")) finish("That is there already.");
  else if (/Plan a .*project/.test(message)) {
    say("That takes a project. ");
    call("project_create", { name });
  } else {
    say("Let me look. ");
    call("vault_search_lexical", { query: name });
  }
}

/**
 * The tool's name doubles as the id, which suffices because a turn calls one tool at most.
 */
const call = (tool: string, input: object) =>
  write({ id: tool, method: "item/tool/call", params: { tool, arguments: input, callId: tool } });

function answer(found: string): void {
  // No notice of completion follows here, which keeps the turn open.
  if (isEndless) say("Now I think about it.");
  else if (found.includes("sunny bed")) finish("It stands in the sunny bed [S1].");
  else finish(found.includes("project") ? "There it is." : "I found nothing.");
}

function finish(words: string): void {
  say(words);
  write({ method: "turn/completed", params: { turn: { ...turn, status: "completed" } } });
}

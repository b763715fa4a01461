// A Claude export of 1 GB, read by its importer, beside the bare parts of that work.
import { rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { ClaudePluginV2 } from "../src/main/features/import-v2/plugins/claude/claude-plugin-v2.ts";
import { benchImporter, writeAnswer, writeConversations } from "./support/importer-bench.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";
import { seededRandom, ZipfText } from "./support/zipf-text.ts";

interface WrittenConversation {
  readonly chat_messages: readonly {
    readonly sender: string;
    readonly content: readonly { readonly text?: string; readonly thinking?: string }[];
  }[];
}

const MESSAGES = Number(process.argv[2] ?? 200_000);
const MAX_RATIO = 2.5;
const MESSAGES_PER_CONVERSATION = 40;
const CONVERSATIONS = Math.ceil(MESSAGES / MESSAGES_PER_CONVERSATION);
const FIRST_TIME = Date.UTC(2024, 0);

const words = new ZipfText(seededRandom(1));
const TEXTS = Array.from({ length: 2000 }, () => writeAnswer(words));

const folder = makeTemporaryFolder();
const file = join(folder, "conversations.json");
writeConversations(file, CONVERSATIONS, makeConversation);
writeFileSync(join(folder, "users.json"), JSON.stringify([{ uuid: "user", full_name: "Ann" }]));
await benchImporter({
  plugin: new ClaudePluginV2(),
  source: { type: "directory", path: folder },
  file,
  conversationCount: CONVERSATIONS,
  // What people type is no markdown.
  textsOf: (conversation) =>
    (conversation as WrittenConversation).chat_messages
      .filter(({ sender }) => sender === "assistant")
      .flatMap(({ content }) => content.flatMap(({ text, thinking }) => text ?? thinking ?? [])),
  maxRatio: MAX_RATIO,
});
rmSync(folder, { recursive: true });

function makeConversation(index: number) {
  const created_at = isoTime(index);
  return {
    uuid: `conversation-${index}`,
    name: words.words(5),
    created_at,
    updated_at: created_at,
    chat_messages: Array.from({ length: MESSAGES_PER_CONVERSATION }, (_, position) =>
      makeMessage(index * MESSAGES_PER_CONVERSATION + position),
    ),
  };
}

/** Every fourth message is an answer with thoughts and a search. */
function makeMessage(place: number) {
  const text = TEXTS[place % TEXTS.length]!;
  const created_at = isoTime(place);
  const preparations = [
    { type: "thinking", thinking: text.slice(0, 1500) },
    { type: "tool_use", name: "web_search", id: `tool-${place}`, input: { query: words.words(4) } },
    {
      type: "tool_result",
      name: "web_search",
      content: [{ type: "knowledge", title: "A page", url: "https://example.org", text: words.words(50) }],
    },
  ];
  return {
    uuid: `message-${place}`,
    sender: place % 2 === 0 ? "human" : "assistant",
    text: "",
    created_at,
    updated_at: created_at,
    attachments: [],
    files: [],
    content: [...(place % 4 === 3 ? preparations : []), { type: "text", text, citations: [] }],
  };
}

function isoTime(place: number): string {
  return new Date(FIRST_TIME + place * 1000).toISOString();
}

// A ChatGPT export of 1 GB in one file, read by its importer, beside the bare parts of that work.
import { rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { ChatGPTPluginV2 } from "../src/main/features/import-v2/plugins/chatgpt/chatgpt-plugin-v2.ts";
import { benchImporter, writeAnswer, writeConversations } from "./support/importer-bench.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";
import { seededRandom, ZipfText } from "./support/zipf-text.ts";

interface WrittenMessage {
  readonly author: { readonly role: string };
  readonly content: { readonly parts: readonly string[] };
}

interface WrittenConversation {
  readonly mapping: Record<string, { readonly message: WrittenMessage | null }>;
}

const MESSAGES = Number(process.argv[2] ?? 200_000);
const MAX_RATIO = 2.5;
const MESSAGES_PER_CONVERSATION = 40;
const CONVERSATIONS = Math.ceil(MESSAGES / MESSAGES_PER_CONVERSATION);
const FIRST_TIME = 1_600_000_000;

const words = new ZipfText(seededRandom(1));
const TEXTS = Array.from({ length: 2000 }, () => writeAnswer(words));

const folder = makeTemporaryFolder();
const path = join(folder, "conversations.json");
writeConversations(path, CONVERSATIONS, makeConversation);
await benchImporter({
  plugin: new ChatGPTPluginV2(),
  source: { type: "file", path, name: "conversations.json", size: statSync(path).size },
  file: path,
  conversationCount: CONVERSATIONS,
  // What people type is no markdown.
  textsOf: (conversation) =>
    Object.values((conversation as WrittenConversation).mapping).flatMap(({ message }) =>
      message?.author.role === "assistant" ? message.content.parts : [],
    ),
  maxRatio: MAX_RATIO,
});
rmSync(folder, { recursive: true });

function makeConversation(index: number) {
  const nodes = Array.from({ length: MESSAGES_PER_CONVERSATION }, (_, position) => {
    const place = index * MESSAGES_PER_CONVERSATION + position;
    const id = `message-${place}`;
    const message = {
      id,
      author: { role: position % 2 === 0 ? "user" : "assistant", name: null, metadata: {} },
      create_time: FIRST_TIME + place,
      update_time: null,
      content: { content_type: "text", parts: [TEXTS[place % TEXTS.length]!] },
      status: "finished_successfully",
      end_turn: true,
      weight: 1,
      recipient: "all",
      metadata: { model_slug: "model", timestamp_: "absolute", citations: [], content_references: [] },
    };
    const parent = position === 0 ? "root" : `message-${place - 1}`;
    const children = position === MESSAGES_PER_CONVERSATION - 1 ? [] : [`message-${place + 1}`];
    return [id, { id, message, parent, children }] as const;
  });
  const root = { id: "root", message: null, parent: null, children: [nodes[0]![0]] };
  return {
    id: `conversation-${index}`,
    title: words.words(5),
    create_time: FIRST_TIME + index,
    update_time: null,
    mapping: { root, ...Object.fromEntries(nodes) },
  };
}

/*
 * Turns short lists of questions and answers into a folder that looks like an export from ChatGPT,
 * with one JSON file of conversations and one picture. Each conversation becomes a tree of nodes
 * linked by parent and children, in which a regenerated answer is a branch of its own. Ids and
 * times are derived from titles, positions and one fixed moment, so every run writes the same.
 * Tests look for these titles, words and counts, and a change here can break them.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** A question with its answer. An answer that was regenerated comes first, the one that was kept last. */
type Exchange = readonly [question: string, ...answers: string[]];

/**
 * Date.UTC counts months from 0, so 2 is March. It gives milliseconds, and the export holds
 * seconds.
 */
const FIRST_TIME_S = Date.UTC(2024, 2, 10) / 1000;
/**
 * The message's pointer, its attachment and the name of the file on the disk all carry this id,
 * which ties the three together.
 */
const PHOTO_ID = "file-LOAF01";
const PHOTO_NAME = "loaf.png";
/** A PNG of one point, as Base64. */
export const PHOTO =
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==";

/**
 * Between them these exchanges hold a table, a block of code, a question with two answers, a
 * picture, and Arabic text with a formula.
 */
const BREAD: readonly Exchange[] = [
  [
    "My sourdough rises and then collapses. What am I doing wrong?",
    [
      "That is **over-proofing**: the dough has used up its strength.",
      "| Kitchen | Bulk rise |\n|---|---:|\n| 18 °C | 8 h |\n| 25 °C | 4 h |",
      "```python\ndef bulk_hours(celsius):\n    return 10 * 0.9 ** (celsius - 17)\n```",
    ].join("\n\n"),
  ],
  ["How often do I feed the starter?", "Once a day, by weight.", "Twice a day while it is warm."],
  [`Here is ${PHOTO_NAME}.`, "خبز جيد، \\( \\frac{1}{2} \\)."],
];

/** Whatever of this does more than to be read has found a hole. */
const HOSTILE: readonly Exchange[] = [
  [
    `<script>document.title = "taken"</script><img src="https://tracker.example/1.gif" onerror="alert(1)">`,
    [
      "![a picture](https://tracker.example/2.gif) and [a link](javascript:alert(2))",
      `<iframe src="https://tracker.example/3"></iframe><meta http-equiv="refresh" content="0;url=https://tracker.example/4">`,
      '```mermaid\nflowchart LR\n  A["<img src=https://tracker.example/5.gif onerror=alert(3)>"] --> B\n  click B "javascript:alert(4)"\n```',
      "<style>@import url(https://tracker.example/6.css); * { background: url(https://tracker.example/7.gif) }</style>",
    ].join("\n\n"),
  ],
];

/** Long enough that its middle is out of sight. */
const LIGHTHOUSE: readonly Exchange[] = Array.from({ length: 40 }, (_, night) => [
  `What happens in night ${night + 1}?`,
  night === 25
    ? "The keeper counted ships the way others count sheep."
    : `In night ${night + 1} the lamp turns, the sea is calm, and nobody comes.`,
]);

/**
 * With the three longer conversations these four make the seven that are always written.
 */
const SMALL_TALK = ["A name for the boat", "Better sleep", "Four days in Lisbon", "Roses after winter"];

/** Writes an export as ChatGPT hands it out, with seven conversations and as many more as it should have. */
export function writeChatGptExport(folder: string, furtherCount = 0): void {
  // A count of 3 adds “Further talk 1” to “Further talk 3”, ten conversations in all; 0 adds none.
  const further = Array.from({ length: furtherCount }, (_, index) => `Further talk ${index + 1}`);
  const conversations = [
    toConversation("Bread that collapses", BREAD),
    toConversation("The lighthouse keeper", LIGHTHOUSE),
    toConversation("<b>Odd</b> signs", HOSTILE),
    ...[...SMALL_TALK, ...further].map((title) =>
      toConversation(title, [[`Tell me about this: ${title}`, "Gladly."]]),
    ),
  ];
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, "conversations.json"), JSON.stringify(conversations));
  writeFileSync(join(folder, `${PHOTO_ID}-${PHOTO_NAME}`), Buffer.from(PHOTO, "base64"));
}

function toConversation(title: string, exchanges: readonly Exchange[]) {
  // The root has no parent and no message; the first question hangs on it. Ids are the title and a
  // running number, such as “Better sleep 0”, so two conversations with one title would share
  // theirs.
  const nodes = [{ id: `${title} 0`, parent: null as string | null, message: null as object | null }];
  const add = (parent: string, role: string, text: string): string => {
    const id = `${title} ${nodes.length}`;
    // The length is read before the push. The first message therefore comes 60 seconds after the
    // start, the next one 120, and so on.
    nodes.push({ id, parent, message: toMessage(id, role, text, FIRST_TIME_S + nodes.length * 60) });
    return id;
  };
  let last = nodes[0]!.id;
  for (const [question, ...answers] of exchanges) {
    const asked = add(last, "user", question);
    // All answers hang on the same question, which makes them siblings, and the next question
    // follows the last of them. For the starter, question 3 gets answers 4 and 5, and question 6
    // continues from 5.
    for (const answer of answers) last = add(asked, "assistant", answer);
  }
  // Children keep the order in which they were added, so question 3 lists 4 before 5.
  const childrenOf = (id: string) => nodes.filter(({ parent }) => parent === id).map((child) => child.id);
  return {
    id: title,
    conversation_id: title,
    title,
    current_node: last,
    create_time: FIRST_TIME_S,
    update_time: FIRST_TIME_S + nodes.length * 60,
    mapping: Object.fromEntries(nodes.map((node) => [node.id, { ...node, children: childrenOf(node.id) }])),
  };
}

function toMessage(id: string, role: string, text: string, time: number) {
  // Naming the picture in the text is what attaches it; there is no separate mark for that.
  const hasPhoto = text.includes(PHOTO_NAME);
  const photo = { content_type: "image_asset_pointer", asset_pointer: `file-service://${PHOTO_ID}` };
  return {
    id,
    author: { role },
    create_time: time,
    status: "finished_successfully",
    recipient: "all",
    end_turn: role === "assistant",
    content: hasPhoto
      ? { content_type: "multimodal_text", parts: [photo, text] }
      : { content_type: "text", parts: [text] },
    metadata: hasPhoto ? { attachments: [{ id: PHOTO_ID, name: PHOTO_NAME, mimeType: "image/png" }] } : {},
  };
}

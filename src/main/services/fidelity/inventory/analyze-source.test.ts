import { mkdirSync, truncateSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, it } from "vitest";
import { createPluginContext, runPlugin } from "../../../features/import-v2/framework/testing/run-plugin.ts";
import { ChatGPTPluginV2 } from "../../../features/import-v2/plugins/chatgpt/chatgpt-plugin-v2.ts";
import { rawConversation as chatGptConversation } from "../../../features/import-v2/plugins/chatgpt/testing/sample-export.ts";
import { ClaudePluginV2 } from "../../../features/import-v2/plugins/claude/claude-plugin-v2.ts";
import { rawConversation as claudeConversation } from "../../../features/import-v2/plugins/claude/testing/sample-export.ts";
import { EvernotePluginV2 } from "../../../features/import-v2/plugins/evernote/evernote-plugin-v2.ts";
import { MarkdownPluginV2 } from "../../../features/import-v2/plugins/markdown/markdown-plugin-v2.ts";
import { RoamResearchPluginV2 } from "../../../features/import-v2/plugins/roam-research/roam-research-plugin-v2.ts";
import {
  block,
  page,
  toEdnBackup,
  toMsgpackBackup,
} from "../../../features/import-v2/plugins/roam-research/testing/roam-graph.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { analyzeSource } from "./analyze-source.ts";
import { countElements } from "./count-elements.ts";
import { MAX_EAGER_BYTES, refuseAboveLimit } from "./eager-limit.ts";

const MARKDOWN = `Intro with \`code\` and a [link](https://example.org).

# Plan

* one
  * two with **bold**

  1) first
* * *

> - said
> ## Quoted

\`\`\`py
# a comment with \`ticks\`
- no item
\`\`\`

| a | b |
|---|---|
| 1 | 2 |

![sea](https://example.org/sea.png)`;

const ENML = `<?xml version="1.0"?><en-note><h1>Plan</h1><ul><li><a href="https://example.org">x</a></li></ul>
<div><en-todo checked="true"/>done</div><table><tr><td>1</td></tr></table></en-note>`;
const ENEX = `<en-export version="10"><note><title>A &amp; B</title><created>20240102T030405Z</created><tag>b</tag>
<content><![CDATA[${ENML}]]></content></note></en-export>`;

const GRAPH = [
  ...page(10, "Home", 11, 12),
  ...block(12, "last #tag and #[[two words]]", 1, [10]),
  ...block(11, 'first "((block-12))" in [[Home]]\n```js\n1\n```', 0, [10], 13),
  ...block(13, "**deep** __down__", 0, [10, 11]),
];

it.each([
  ["markdown", MarkdownPluginV2, "notes/Plan.md", `---\ndate: 2024-01-02\n---\n${MARKDOWN}`],
  [
    ...(["chatgpt", ChatGPTPluginV2, "export/conversations.json"] as const),
    JSON.stringify([chatGptConversation("c1", [{ role: "user", content: "Hello" }, { content: MARKDOWN }])]),
  ],
  [
    ...(["claude", ClaudePluginV2, "export/conversations.json"] as const),
    JSON.stringify([claudeConversation("c1", [{ content: "Hello" }, { content: MARKDOWN }])]),
  ],
  ["evernote", EvernotePluginV2, "Notes.enex", ENEX],
  ["roam-research", RoamResearchPluginV2, "graph.edn", toEdnBackup(GRAPH)],
  ["roam-research", RoamResearchPluginV2, "graph.msgpack", toMsgpackBackup(GRAPH)],
])("finds in a source of %s what its import has written", async (datasource, Plugin, file, content) => {
  const folder = tempFolder();
  mkdirSync(dirname(join(folder, file)), { recursive: true });
  writeFileSync(join(folder, file), content);
  const path = join(folder, file.split("/")[0]!);
  const { context } = await createPluginContext(folder);
  const { blocks } = await runPlugin(new Plugin(), path, context);
  const inventory = await analyzeSource(datasource, path, "1.2");
  const { records, elements, elementPatterns, versionStamp } = inventory!;

  const [root, ...others] = blocks.filter(({ metadata }) => metadata.blockType !== "frontmatter");
  expect(records).toHaveLength(1);
  expect(records[0]!.timestamps.created).toBe(root!.ctime);
  const text = others.map((part) => part.content).join("\n");
  const written = countElements(text, elementPatterns);
  for (const [name, count] of Object.entries(elements)) {
    if (elementPatterns[name]!.length > 0) expect([name, written[name]]).toEqual([name, count]);
  }
  expect(Object.values(elements).filter((count) => count > 0).length).toBeGreaterThan(4);
  expect(versionStamp.versionInput).toBe("1.2");
});

it("leaves alone what nobody can read, and what is larger than the memory", async () => {
  expect(await analyzeSource("raindrop", "/bookmarks", "")).toBeNull();
  expect(await analyzeSource("markdown", null, "")).toBeNull();

  refuseAboveLimit("export", 10, 10);
  expect(() => refuseAboveLimit("export", 11, 10)).toThrow(
    "export is 11 bytes, above the 10 byte eager analysis limit",
  );
  const path = join(tempFolder(), "conversations.json");
  writeFileSync(path, "");
  truncateSync(path, MAX_EAGER_BYTES + 1);
  await expect(analyzeSource("chatgpt", path, "")).rejects.toThrow("above the");
});

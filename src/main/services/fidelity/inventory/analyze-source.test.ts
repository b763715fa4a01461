import { truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { createPluginContext, runPlugin } from "../../../features/import-v2/framework/testing/run-plugin.ts";
import { ChatGPTPluginV2 } from "../../../features/import-v2/plugins/chatgpt/chatgpt-plugin-v2.ts";
import { rawConversation } from "../../../features/import-v2/plugins/chatgpt/testing/sample-export.ts";
import { EvernotePluginV2 } from "../../../features/import-v2/plugins/evernote/evernote-plugin-v2.ts";
import { MarkdownPluginV2 } from "../../../features/import-v2/plugins/markdown/markdown-plugin-v2.ts";
import { RoamResearchPluginV2 } from "../../../features/import-v2/plugins/roam-research/roam-research-plugin-v2.ts";
import * as roam from "../../../features/import-v2/plugins/roam-research/testing/roam-graph.ts";
import * as docx from "../../../features/import-v2/plugins/word/testing/write-docx.ts";
import { WordPluginV2 } from "../../../features/import-v2/plugins/word/word-plugin-v2.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { runComparators } from "../compare/run-comparators.ts";
import { collectSortedIssues } from "../compare/sort-issues.ts";
import { assembleBlockTree } from "../vault/assemble-block-tree.ts";
import { analyzeSource } from "./analyze-source.ts";
import { MAX_EAGER_BYTES, refuseAboveLimit } from "./eager-limit.ts";

const MARKDOWN = `Intro with \`code\` and a [link](https://example.org).

# Plan

* one
  * two with **bold**

  1) first
* * *

\`\`\`py
# a comment with \`signs\`
- no item
\`\`\`

| a | b |
|---|---|
| 1 | 2 |

![sea](https://example.org/sea.png) and again ![sea](https://example.org/sea.png)

> [!note] See [this][here]
> ![coast][here] <img src="https://example.org/cliff.png">
> - item

[here]: https://example.org/coast.png
`;

const ENML = `<?xml version="1.0"?><en-note><h1>Plan</h1><ul><li><a href="https://example.org">x</a></li></ul>
<div style="--en-task-group:true; --en-id:1"><div>Content not supported</div><div>Tasks</div></div>
<table><tr><td>1</td></tr></table><en-media type="image/gif" hash="9b1bfe4b2a2f0e4d5c2e4b9a6f3d1c20"/></en-note>`;

const ENEX = `<en-export version="10"><note><title>A &amp; B</title><created>20240102T030405Z</created><tag>b</tag>
<content><![CDATA[${ENML}]]></content><task><title>Pack</title><taskGroupNoteLevelID>1</taskGroupNoteLevelID></task>
</note></en-export>`;

const PROGRAM = { content_type: "code", language: "python", text: "# a comment\nprint(1)" };
const CONVERSATION = rawConversation("c1", [
  { role: "user", content: "Hello" },
  { content: MARKDOWN },
  { recipient: "python", content: PROGRAM },
]);

const GRAPH = [
  ...roam.page(10, "Home", 11, 12),
  ...roam.block(12, "last __one__", 1, [10]),
  ...roam.block(11, '[1 :block/uid "x"] ((block-12)) in [[Home]]\n```js\n"\\\\"\n```', 0, [10], 13),
  ...roam.block(13, "**deep** down", 0, [10, 11]),
];

const link = (id: string, text = "") => `<w:hyperlink r:id="${id}">${text}</w:hyperlink>`;
const field = (instruction: string, result: string) => {
  const sign = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`;
  const told = `<w:r><w:instrText>${instruction}</w:instrText></w:r>`;
  return sign("begin") + told + sign("separate") + docx.run(result) + sign("end");
};

const DOCUMENT = [
  docx.paragraph("Our journey", '<w:pStyle w:val="Name"/>'),
  docx.paragraph("Plan", '<w:outlineLvl w:val="0"/>'),
  docx.item("one", 1),
  docx.table(["a", "b"], ["1", "2"]),
  docx.paragraph(`${docx.picture("r1")}${docx.picture("r1", "page")}`),
  docx.paragraph(docx.picture("r2")),
  docx.dropCap(link("page", docx.run("O"))) +
    docx.paragraph(link("page", docx.run("nce")) + docx.run(" upon")),
  docx.paragraph(link("page", docx.run("here")) + link("copy", docx.run("there")) + link("page")),
  docx.paragraph(field('HYPERLINK "https://example.org"', "page") + field("PAGE", "1")),
  docx.paragraph(link("page")),
  docx.paragraph(
    "<m:oMath><m:r><m:t>f</m:t></m:r><m:d><m:e><m:r><m:t>x</m:t></m:r></m:e></m:d><m:f>" +
      "<m:num><m:r><m:t>3</m:t></m:r></m:num><m:den><m:r><m:t>4</m:t></m:r></m:den></m:f></m:oMath>",
  ),
  docx.paragraph('<w:r><w:object><v:imagedata r:id="icon"/></w:object></w:r>'),
  docx.paragraph(`<w:moveFrom>${docx.run("old place")}</w:moveFrom>${docx.run("new place")}`),
].join("");

const writeDocument = (path: string) =>
  docx.writeDocx(path, DOCUMENT, {
    "word/_rels/document.xml.rels": docx.relationships({
      r1: ["image", "media/a.gif"],
      r2: ["image", "media/same.gif"],
      icon: ["image", "media/icon.gif"],
      page: ["hyperlink", "https://example.org"],
      copy: ["hyperlink", "https://example.org"],
    }),
    "word/styles.xml":
      '<w:styles xmlns:w="w"><w:style w:styleId="Name"><w:name w:val="Title"/></w:style></w:styles>',
    "word/media/a.gif": docx.PIXEL,
    "word/media/same.gif": docx.PIXEL,
    "word/media/icon.gif": docx.PIXEL,
    // On the paper only.
    "word/media/logo.gif": docx.PIXEL,
  });

const writeFile = (content: string | Buffer) => async (path: string) => writeFileSync(path, content);

it.each([
  ["markdown", MarkdownPluginV2, "Plan.md", writeFile(MARKDOWN)],
  ["chatgpt", ChatGPTPluginV2, "conversations.json", writeFile(JSON.stringify([CONVERSATION]))],
  ["evernote", EvernotePluginV2, "Notes.enex", writeFile(ENEX)],
  ["roam-research", RoamResearchPluginV2, "graph.edn", writeFile(roam.toEdnBackup(GRAPH))],
  ["roam-research", RoamResearchPluginV2, "graph.msgpack", writeFile(roam.toMsgpackBackup(GRAPH))],
  ["word", WordPluginV2, "Plan.docx", writeDocument],
])("misses nothing in an import of %s", async (datasource, Plugin, name, write) => {
  const folder = tempFolder();
  const path = join(folder, name);
  await write(path);
  const { context } = await createPluginContext(folder);
  const { blocks } = await runPlugin(new Plugin(), path, context);
  const inventory = await analyzeSource(datasource, path, "1.2");

  const idOf = new Map(blocks.map(({ source_uid, id }) => [source_uid as string | null, id]));
  const rows = blocks.map(({ id, container, metadata, ...block }) => ({
    ...block,
    _id: id,
    container: idOf.get(container) ?? null,
    metadata: JSON.stringify(metadata),
  }));
  expect(collectSortedIssues(runComparators(inventory!, assembleBlockTree(rows)))).toEqual([]);
  expect(Object.values(inventory!.elements).filter((count) => count > 0).length).toBeGreaterThan(3);
  expect(inventory!.versionStamp.versionInput).toBe("1.2");
});

it("leaves alone what nobody can read, and what is larger than the memory", async () => {
  expect(await analyzeSource("raindrop", "/bookmarks", "")).toBeNull();
  expect(await analyzeSource("markdown", null, "")).toBeNull();

  refuseAboveLimit("export", 10, 10);
  const message = "export is 11 bytes, above the 10 byte eager analysis limit";
  expect(() => refuseAboveLimit("export", 11, 10)).toThrow(message);
  const path = join(tempFolder(), "conversations.json");
  writeFileSync(path, "");
  truncateSync(path, MAX_EAGER_BYTES + 1);
  await expect(analyzeSource("chatgpt", path, "")).rejects.toThrow("above the");
});

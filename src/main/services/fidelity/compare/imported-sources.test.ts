import { createHash } from "node:crypto";
import { join } from "node:path";
import { expect, it } from "vitest";
import type { DimensionMap } from "../../../../../shared/fidelity/dimension-result.ts";
import { writeFiles } from "../../../features/import-v2/framework/testing/write-files.ts";
import {
  createTestVault,
  importInThread,
} from "../../../features/import-v2/pipeline/testing/import-worker-run.ts";
import * as chatGpt from "../../../features/import-v2/plugins/chatgpt/testing/sample-export.ts";
import * as claude from "../../../features/import-v2/plugins/claude/testing/sample-export.ts";
import { analyzeSource } from "../inventory/analyze-source.ts";
import type { SourceInventory } from "../inventory/source-inventory.ts";
import { assembleBlockTree, toBlockTreeRow } from "../vault/assemble-block-tree.ts";
import type { BlockTreeRow } from "../vault/block-tree.ts";
import { FidelityVaultQueries } from "../vault/fidelity-vault-queries.ts";
import { computeOverallGrade } from "./overall-grade.ts";
import { runComparators } from "./run-comparators.ts";
import { collectSortedIssues } from "./sort-issues.ts";

const TEXT = `# Days at the sea

We took the **early** train with [all our bags](https://example.org/bags) & one umbrella.

> The sea is calm tonight,
> the tide is full.

- bread
- [x] tickets

| Day | Place |
| --- | --- |
| Monday | Harbour |

\`\`\`js
const waves = 3;
\`\`\`
`;

const PICTURE = Buffer.from("a gull");
const PICTURE_HASH = createHash("md5").update(PICTURE).digest("hex");
const ENEX = `<?xml version="1.0" encoding="UTF-8"?>
<en-export><note><title>Trip &amp; more</title><created>20240501T080910Z</created><updated>20240502T080910Z</updated>
<tag>travel</tag><note-attributes><author>Ann</author><source-url>https://example.org/sea</source-url></note-attributes>
<content><![CDATA[<?xml version="1.0"?><en-note><h1>Days at the sea</h1><div>We took the <b>early</b> train.</div>
<ul><li><div>bread</div></li><li><div>one umbrella &amp; tickets</div></li></ul>
<table><tr><td>Monday</td><td>Harbour</td></tr></table><en-media type="image/png" hash="${PICTURE_HASH}"/></en-note>]]></content>
<resource><data encoding="base64">${PICTURE.toString("base64")}</data><mime>image/png</mime>
<resource-attributes><file-name>gull.png</file-name></resource-attributes></resource></note></en-export>`;

const SOURCES = {
  markdown: {
    "Trip.md": `---\ntags: [travel, sea]\ncreated: 2024-05-01\n---\n\n${TEXT}\n![A gull](gull.png)\n`,
    "Plans.md": "Next year we want to see the mountains.\n",
    "old/Plans.md": "This year we stay at home and paint the kitchen.\n",
    "gull.png": "a gull",
  },
  chatgpt: {
    "conversations.json": [
      chatGpt.rawConversation("trip", [
        { role: "user", content: "What should I write about the sea?\n\nIt was lovely." },
        { content: TEXT },
        { role: "user", content: "Thank you, that will do nicely." },
      ]),
      chatGpt.rawConversation("plans", [{ role: "user", content: "Mountains?" }]),
    ],
  },
  claude: {
    "conversations.json": [
      claude.rawConversation("trip", [{ content: "What should I write?" }, { content: TEXT }]),
      claude.rawConversation("plans", [{ content: "Mountains?" }]),
    ],
  },
  evernote: { "Notes.enex": ENEX },
};

type Datasource = keyof typeof SOURCES;

/** Others are folders. */
const SINGLE_FILES: Partial<Record<Datasource, string>> = { evernote: "Notes.enex" };

interface Import {
  readonly inventory: SourceInventory;
  readonly rows: readonly BlockTreeRow[];
}

async function importSource(datasource: Datasource): Promise<Import> {
  const vault = await createTestVault();
  const folder = join(vault.folder, "source");
  writeFiles(folder, SOURCES[datasource]);
  const path = join(folder, SINGLE_FILES[datasource] ?? "");
  const { datastoreGuid } = await importInThread(vault, datasource, path);
  const queries = new FidelityVaultQueries(vault.client.db.raw);
  const rows = queries.queryBlocksByDatastoreId(queries.resolveDatastoreId(datastoreGuid!)!);
  const inventory = await analyzeSource(datasource, path, undefined);
  return { inventory: inventory!, rows: Array.from(rows, toBlockTreeRow) };
}

const compare = ({ inventory, rows }: Import): DimensionMap =>
  runComparators(inventory, assembleBlockTree(rows));

it.each(Object.keys(SOURCES) as Datasource[])(
  "finds nothing missing in an import of %s",
  async (datasource) => {
    const dimensions = compare(await importSource(datasource));

    expect(collectSortedIssues(dimensions)).toEqual([]);
    expect(Object.values(dimensions).map(({ score }) => score)).toEqual(Array(9).fill(1));
    expect(computeOverallGrade(dimensions)).toBe("A");
  },
);

it("names what was lost on the way", async () => {
  const imported = await importSource("markdown");
  const findIssues = (change: (row: BlockTreeRow) => BlockTreeRow | undefined) => {
    const rows = imported.rows.flatMap((row) => change(row) ?? []);
    return collectSortedIssues(compare({ ...imported, rows })).map(({ description }) => description);
  };

  const lostNote = findIssues((row) => (row.source_uid === "old/Plans.md" ? undefined : row));
  expect(lostNote[0]).toBe('Source record "Plans.md" has no matching root block');

  const lostItem = findIssues((row) => (row.content === "- bread" ? undefined : row));
  expect(lostItem).toEqual([
    'Text loss in "Trip.md": ratio 0.970, overlap 97.6%',
    'Element "list_item" lost: 2 source -> 1 block (ratio 0.500, lost ~1)',
    "lists: 1 of 2 (50.0%)",
  ]);

  const cutText = findIssues((row) => ({ ...row, content: row.content.replace(/ and paint .*/, "") }));
  expect(cutText).toEqual(['Text loss in "Plans.md": ratio 0.526, overlap 60.0%']);

  const lostPicture = findIssues((row) =>
    row.content.includes("![A gull]") ? { ...row, metadata: "{}", annotations_blocks: "[]" } : row,
  );
  expect(lostPicture).toEqual([
    "Binary resource count mismatch: 1 source -> 0 detected in blocks",
    "images: 0 of 1 (0.0%)",
    'Resource reference loss in "Trip.md": 1 source -> 0 block',
  ]);

  const laterDay = findIssues((row) => ({ ...row, ctime: Number(row.ctime) + 1 }));
  expect(laterDay).toEqual(['Created timestamp mismatch for "Trip.md": delta 1ms']);

  const lostTags = findIssues((row) => ({ ...row, metadata: row.metadata.replaceAll('"sea"', '"lake"') }));
  expect(lostTags).toEqual(['Missing tags for "Trip.md": sea', 'Extra tags for "Trip.md": lake']);
});

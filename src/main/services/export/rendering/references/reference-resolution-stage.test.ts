import { expect, it } from "vitest";
import type { ExportOptions } from "../../../../../../shared/exports/export-options.ts";
import { planDocuments } from "../plan-documents.ts";
import { openRendering } from "../testing/open-rendering.ts";
import { ReferenceResolutionStage } from "./reference-resolution-stage.ts";

const TEXT = "[Kyoto](./kyoto.md) ((uid-2)) {{embed: ((gone))}} [[Lost|it]]";

async function resolve(options: ExportOptions) {
  const { context, tempDb } = await openRendering(
    [
      { id: 1, content: "Kyoto" },
      { id: 2, container: 1, content: "", written: { transformed_content: TEXT } },
    ],
    { options },
  );
  const references = [
    ["wikilink", "Kyoto", "[[Kyoto]]"],
    ["block-ref", "uid-2", "((uid-2))"],
    ["block-ref", "gone", "((gone))"],
    ["embed", "gone", "{{embed: ((gone))}}"],
    ["wikilink", "Lost", "[[Lost|kestrune://internal/1/root/My%20page]]"],
  ] as const;
  await tempDb.insertReferencesBatch(
    references.map(([reference_type, target_block_uid, reference_content], index) => ({
      reference_id: `ref-${index}`,
      source_block_id: 2,
      status: "PENDING",
      reference_type,
      target_block_uid,
      reference_content,
    })),
  );
  const count = references.length;
  context.provide("transformation", { blocksTransformed: 2, rulesApplied: [], referencesDiscovered: count });
  await new ReferenceResolutionStage().execute(context);
  const [row] = tempDb.execute("SELECT transformed_content FROM transformations WHERE block_id = 2");
  return { context, tempDb, text: row!.transformed_content };
}

it("finds pages by their names and blocks by their ids, and tells what leads nowhere", async () => {
  const { context, tempDb, text } = await resolve({ maxUnresolvedPercent: 30 });
  expect(context.require("referenceResolution")).toEqual({ resolved: 2, unresolvable: 3, deferred: 0 });
  expect(text).toBe(TEXT);
  expect(context.warnings).toMatchObject([
    { message: "60.0% of references unresolved (threshold: 30%)", details: { unresolved: 3, total: 5 } },
  ]);
  expect([...tempDb.getLossReport()][0]).toMatchObject({
    loss_id: "loss-ref-ref-2",
    block_id: 2,
    is_recoverable: true,
    loss_description: "Reference to 'gone' (block-ref) could not be resolved",
  });
  const [last] = tempDb.execute("SELECT * FROM block_references ORDER BY id DESC LIMIT 1");
  expect(last!.transformed_content).toBe("[[Lost|My page]]");
});

it.each([
  ["strip", "[Kyoto](./kyoto.md) ((uid-2))  "],
  ["placeholder", "[Kyoto](./kyoto.md) ((uid-2)) [Missing: embed] [Missing: wikilink]"],
  [
    "comment",
    "[Kyoto](./kyoto.md) ((uid-2)) <!-- UNRESOLVED: {{embed: ((gone))}} --> <!-- UNRESOLVED: [[Lost|My page]] -->",
  ],
] as const)("puts something else in place of lost references: %s", async (referenceStrategy, expected) => {
  const { context, text } = await resolve({ referenceStrategy });
  expect(text).toBe(expected);
  expect(context.warnings).toEqual([]);
});

it("finds pages however their source names them", async () => {
  const notes = ["Trips/Kyoto.md", "Home.md"].map((source_uid, index) => ({
    id: index + 1,
    source_uid,
    content: source_uid.replace(/.*\/|\.md$/g, ""),
  }));
  const { context, tempDb } = await openRendering(notes, { targetFormat: "markdown" }, "markdown");
  await planDocuments(context);
  const names = ["Trips/Kyoto", "kyoto", "Osaka"];
  await tempDb.insertReferencesBatch(
    names.map((name) => ({
      reference_id: name,
      source_block_id: 2,
      status: "PENDING",
      reference_type: "wikilink",
      target_block_uid: name,
      reference_content: `[[${name}]]`,
    })),
  );
  context.provide("transformation", { blocksTransformed: 2, rulesApplied: [], referencesDiscovered: 3 });
  await new ReferenceResolutionStage().execute(context);
  expect(context.require("referenceResolution")).toMatchObject({ resolved: 2, unresolvable: 1 });
});

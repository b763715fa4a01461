/*
 * Runs source selection and then transformation planning on a small vault, and looks at the stored
 * transformations, the references, the summary and the reported progress. The helper sets up the
 * same three blocks for each case and varies only the target format, the name of the datasource
 * and whether a registry is at hand. Selection has to run first, because planning takes its block
 * count and source format from it.
 */
import { expect, it } from "vitest";
import { kestruneBlockParser } from "../../../../features/import-v2/parsing/parse-block.ts";
import { SourceSelectionStage } from "../../selection/source-selection-stage.ts";
import { openExport } from "../../testing/open-export.ts";
import { createDefaultTransformerRegistry } from "../../transform/create-default-transformer-registry.ts";
import { TransformationPlanningStage } from "./transformation-planning-stage.ts";

/**
 * The first has each kind of reference, the second has markup and a sign that HTML must escape,
 * and the third is a shell condition whose brackets must not be taken for a link.
 */
const CONTENTS = [
  "A **bold** [[Kyoto|city]], [[Home]] and ((uid-1)) {{embed: ((uid-2))}}",
  "Costs & *more*",
  "if [[ -n $x ]]; then",
];

interface Source {
  readonly hasRules: boolean;
  readonly datasource?: string;
}

/**
 * Fills the vault, runs both stages, and gives back the stored rows in the order of their blocks.
 */
async function transform(targetFormat: string, { hasRules, datasource = "markdown" }: Source) {
  const opened = await openExport({ targetFormat });
  // Has to happen before the selection stage, which passes the source format on to planning.
  opened.vault.run("UPDATE datasource SET name = ?", datasource);
  const { context, addBlock } = opened;
  CONTENTS.forEach((content, index) => {
    const { text, blocks, marks } = kestruneBlockParser(content, "markdown", {});
    // Ids start at 1, hence `ref-1` for the first content. The second block gets annotations that
    // are not JSON, to show that one broken block does not stop the export.
    addBlock(index + 1, {
      content,
      annotations_text: text,
      annotations_marks: JSON.stringify(marks),
      annotations_blocks: index === 1 ? "damaged" : JSON.stringify(blocks),
    });
  });
  // Without a registry, planning takes the way through convertWithoutRules.
  const services = hasRules ? { transformRegistry: createDefaultTransformerRegistry([targetFormat]) } : {};
  Object.assign(context, { services });
  await new SourceSelectionStage().execute(context);
  await new TransformationPlanningStage().execute(context);
  const rows = context.tempDb.execute("SELECT * FROM transformations ORDER BY block_id");
  return { ...opened, rows, texts: rows.map(({ transformed_content }) => transformed_content) };
}

it("writes every block by the rules of the format, and notes its references", async () => {
  const { context, rows, progress, texts } = await transform("enex", { hasRules: true });
  expect(texts[0]).toBe(
    "<p>A <strong>bold</strong> [[Kyoto|city]], [[Home]] and ((uid-1)) {{embed: ((uid-2))}}</p>",
  );
  // The broken annotations leave only the annotated text to go by, so the emphasis is lost and the
  // ampersand is still escaped. The score of 0.1 is below 0.5, which SQLite gives back as a
  // reversible of 1.
  expect(rows[1]).toMatchObject({
    rule_id: "annotation-text-fallback",
    rule_type: "annotation",
    original_content: CONTENTS[1],
    transformed_content: "Costs &amp; more",
    lossiness_level: "MINIMAL",
    lossiness_score: 0.1,
    reversible: 1,
    reversibility_level: "HIGH",
  });
  const sql = "SELECT reference_id, target_block_uid, status FROM block_references ORDER BY id";
  // The number in the id counts on through all kinds within a block, so the block reference after
  // two wikilinks is 2. The id inside the embed is noted once, as an embed and not as a block
  // reference too.
  expect(context.tempDb.execute(sql).map((row) => Object.values(row).join(" "))).toEqual([
    "ref-1-wl-0 Kyoto PENDING",
    "ref-1-wl-1 Home PENDING",
    "ref-1-br-2 uid-1 PENDING",
    "ref-1-em-3 uid-2 PENDING",
  ]);
  // Three blocks use three rules, listed in the order in which they were first met. The shell
  // condition adds no reference.
  expect(context.require("transformation")).toEqual({
    blocksTransformed: 3,
    referencesDiscovered: 4,
    rulesApplied: ["strong-to-enex", "annotation-text-fallback", "passthrough"],
  });
  // The last batch already reaches 60, as 35 + 25 × 3/3, and the closing message repeats that
  // figure.
  expect(progress.slice(-2)).toEqual(["60 Transformed 3/3 blocks", "60 Transformation planning complete"]);
});

// The rule type is `block` here, while the registry's results have `annotation`.
it.each([
  {
    format: "markdown",
    rule_id: "md-with-marks",
    lossiness_score: 0.05,
    text: "A **bold** [[Kyoto|city]], [[Home]] and ((uid-1)) > [[uid-2]]",
  },
  {
    format: "html",
    rule_id: "html-convert",
    lossiness_score: 0.1,
    text: 'A <strong>bold</strong> <a href="#Kyoto">city</a>, <a href="#Home">Home</a> and ((uid-1)) {{embed: ((uid-2))}}',
  },
  { format: "csv", rule_id: "csv-flatten", lossiness_score: 0.4, text: "A bold city, Home and  {{embed: }}" },
  { format: "roam-json", rule_id: "passthrough", lossiness_score: 0, text: CONTENTS[0] },
])("converts to $format without any rules", async ({ format, text, ...expected }) => {
  const { rows } = await transform(format, { hasRules: false });
  expect(rows[0]).toMatchObject({ ...expected, rule_type: "block", transformed_content: text });
});

// On a round trip the stored content is used and the annotations are not, so even the block with
// damaged ones comes back whole.
it("gives Roam its own texts back as they were", async () => {
  const { texts } = await transform("roam-json", { hasRules: true, datasource: "roam-research" });
  expect(texts).toEqual(CONTENTS);
});

it("has nothing to do for an empty selection", async () => {
  const { context, progress } = await openExport();
  await new SourceSelectionStage().execute(context);
  // Drops what the selection stage reported, so that the list shows planning alone.
  progress.length = 0;
  await new TransformationPlanningStage().execute(context);
  // The summary is provided even so, since a later stage may require it.
  const nothing = { blocksTransformed: 0, rulesApplied: [], referencesDiscovered: 0 };
  expect(context.require("transformation")).toEqual(nothing);
  expect(progress).toEqual([]);
});

/*
 * Runs the short way for mere texts against the normal one and expects the same result from both.
 * Each content becomes a block of its own, and the blocks that planPlainTexts accepts are
 * collected by id and compared with the ids of the plain contents.
 */
import { expect, it } from "vitest";
import { openExport } from "../../testing/open-export.ts";
import { createDefaultTransformerRegistry } from "../../transform/create-default-transformer-registry.ts";
import { planPlainTexts, planTransformations } from "./plan-transformations.ts";

/**
 * These take ids 0 to 4. Markup signs, an empty text and a line break within the text do not
 * disqualify a block.
 */
const PLAIN = ["Tom & *Jerry*", "", "日本語の文。", "two\nlines", "https://a.example/b"];
/**
 * Each holds something that rules out the short way: a reference, a blank or line break at the
 * end, an object replacement character, raw or escaped, or a file's address.
 */
const OTHERS = [
  "[[Kyoto]]",
  "((uid-1))",
  "Größe\u0000 [[x]]",
  "blank ",
  "wide blank\u3000",
  "line\n",
  "marker \uFFFC",
  "marker \\uFFFC",
  "![a](res://x/y.png)",
];

it.each(["markdown", "html", "csv", "enex", "roam-json"])(
  "finds mere texts that stay as they are without reading them: %s",
  async (targetFormat) => {
    const { context } = await openExport({ targetFormat });
    const services = { transformRegistry: createDefaultTransformerRegistry([targetFormat]) };
    Object.assign(context, { services });
    const nothing = { annotations_blocks: "[]", annotations_marks: "[]", metadata: null };
    const place = { container: null, sequence: 0, ctime: null, mtime: null };
    await context.tempDb.insertSourceBlocksBatch(
      [...PLAIN, ...OTHERS].map((content, _id) => ({
        _id,
        source_uid: `uid-${_id}`,
        content,
        annotations_text: _id % 2 ? content : "",
        ...nothing,
        ...place,
      })),
    );
    // Ranges of one block, so that no content is judged together with its neighbour.
    const found = [...context.tempDb.listBlockRanges(1)].flatMap((blocks) => {
      const piece = { blocks, sourceFormat: "notes", profiles: [] };
      const planned = planPlainTexts(context, piece);
      if (!planned) return [];
      // The two ways read the clock separately, so their times may differ.
      const created_at = expect.any(Number);
      const [expected] = planTransformations(context, piece).transformations;
      expect(planned).toEqual({
        blockCount: 1,
        references: [],
        transformations: [{ ...expected, created_at }],
      });
      return blocks.first;
    });
    expect(found).toEqual(targetFormat === "enex" ? [] : [0, 1, 2, 3, 4]);
  },
);

import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { ContentAssemblyStage } from "./content-assembly-stage.ts";
import { RulesAnalysisStage } from "./rules-analysis-stage.ts";
import { openRendering } from "./testing/open-rendering.ts";
import { ValidationStage } from "./validation-stage.ts";

it("collects footnotes for the end of their document", async () => {
  const note = (id: number, container: number | undefined, transformed_content: string) => ({
    id,
    content: `text ${id}`,
    written: { rule_id: "footnote-to-enex", transformed_content },
    ...(container !== undefined && { container }),
  });
  const { context } = await openRendering([
    { id: 1, content: "root" },
    note(2, 1, "<sup>[^a]</sup>"),
    note(3, 1, '<a href="#fn-b">[^c]</a>'),
    note(4, 1, '<a href="#fn-b">1</a>'),
    note(5, undefined, "<sup>[d]</sup>"),
    note(6, undefined, "nothing"),
  ]);
  context.provide("referenceResolution", { resolved: 0, unresolvable: 0, deferred: 0 });
  await new ContentAssemblyStage().execute(context);
  const { footnoteDefinitions, footnoteCount } = context.require("contentAssembly");
  const ids = [...footnoteDefinitions].map(([root, notes]) => [root, notes.map(({ id }) => id)]);
  expect(ids).toEqual([
    [1, ["a", "c", "b"]],
    [5, ["d"]],
  ]);
  expect(footnoteCount).toBe(4);
});

it("looks back at losses, and at what notes in ENML must not hold", async () => {
  const written = { lossiness_score: 0.6, reversible: false };
  const { context, tempDb } = await openRendering([{ id: 1, content: "a", written }], {
    targetFormat: "enex",
  });
  context.provide("transformation", { blocksTransformed: 1, rulesApplied: [], referencesDiscovered: 0 });
  await new RulesAnalysisStage().execute(context);
  expect(context.require("rulesAnalysis")).toEqual({
    totalLossiness: 0.6,
    averageLossiness: 0.6,
    irreversibleCount: 1,
  });
  mkdirSync(context.renderDir);
  const content = '<en-note><font color="red">x</font><span onclick="y">z</span></en-note>';
  writeFileSync(join(context.renderDir, "a.enex"), `<content><![CDATA[${content}]]></content>`);
  for (const name of ["a.enex", "gone.enex"]) await tempDb.queueTreeForExport(1, name, 1);
  await tempDb.markTreeCompleted(1, 1);
  context.provide("formatRendering", {
    filesCreated: 1,
    totalBytes: 1,
    treesProcessed: 1,
    renderedFiles: [],
  });
  await new ValidationStage().execute(context);
  expect(context.require("validation")).toEqual({
    passed: true,
    errors: [],
    warnings: [
      "High average lossiness: 60.0%",
      "ENML validation: a.enex has prohibited attributes: onclick on <span>",
    ],
  });
});

/*
 * Writes components of Roam pages as text for a given format. Tasks are recognized first and
 * become boxes through the caller's `writeBox`; other components are chosen by type, and most of
 * these branches report what was lost.
 */
import { createContextRule } from "../rule-families.ts";
import type { AnnotationAttributes, TransformOutput, TransformRule } from "../transform-rule.ts";
import { ruleFor, SOME_LOSS, textIn } from "./rule-basics.ts";

const TASK = /^(?:\[\[)?(?:TODO|(DONE))(?:\]\])?$/;

/** Whether a task is done; nothing for any other part of a page. */
export function readRoamTask(attributes: AnnotationAttributes): boolean | undefined {
  // An open task gives `false` and anything else `undefined`, so callers must not merely test for
  // truth.
  const task = TASK.exec(textIn(attributes, "componentName", "componentType") ?? "");
  return task ? task[1] !== undefined : undefined;
}

/** Parts of a page that only the program which made them can run. */
export function createRoamComponentRule(
  targetFormat: string,
  queryNote: string,
  writeBox: (isDone: boolean) => string,
): TransformRule {
  return createContextRule({
    ...ruleFor("roam_component", targetFormat),
    ...SOME_LOSS,
    recoveryHint: "Open the page in the program that made it",
    render: ({ attributes }, text): TransformOutput => {
      const isDone = readRoamTask(attributes);
      if (isDone !== undefined) return { output: writeBox(isDone) };
      const type = textIn(attributes, "componentType", "componentName") ?? "unknown";
      const lossy = (output: string, lossinessNotes: string) => ({ output, metadata: { lossinessNotes } });
      switch (type) {
        case "embed":
          return lossy(
            text || `[Embedded: ${textIn(attributes, "content") ?? "content"}]`,
            "Embed rendered as text — embedding behavior lost",
          );
        case "query":
          return lossy("", queryNote);
        case "table":
          // The children already hold the table, so it passes without a note.
          return { output: text };
        default:
          return lossy(text, `Roam component '${type}' stripped`);
      }
    },
  });
}

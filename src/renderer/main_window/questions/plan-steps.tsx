/*
 * Folds the steps of a plan into a list that opens on a click, with the tool's name, the number of
 * entries affected and the raw inputs for each step. Counts and inputs are left out only when
 * undefined, so a count of 0 is still shown.
 */
import type { PlanStep } from "../../../../shared/actions/plan-preview.ts";
import { showHidden } from "../../../../shared/show-hidden.ts";
import { nameTool } from "../agents/describe-tool.ts";
import { useTools } from "../agents/use-tools.ts";
import { countOf } from "../formats/numbers.ts";

/** What a plan does, one after the other. */
export function PlanSteps({ steps }: { readonly steps: readonly PlanStep[] }) {
  // The empty list stands in until the tools have been loaded; nameTool then has just the action
  // id to go by, and the names are worked out again on the next render.
  const { data: tools = [] } = useTools();
  return (
    <details className="mt-3">
      <summary className="w-fit cursor-pointer rounded text-text-secondary hover:text-text-primary">
        {countOf(steps.length, "step")}
      </summary>
      <ol className="mt-2 flex max-h-80 flex-col gap-2.5 overflow-y-auto">
        {steps.map(({ actionId, affectsBlockCount, inputs }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a plan never changes
          <li key={index}>
            {nameTool(tools, actionId)}
            {affectsBlockCount !== undefined && (
              <span className="text-text-tertiary"> · {countOf(affectsBlockCount, "entry", "entries")}</span>
            )}
            {inputs !== undefined && (
              <pre className="mt-1 rounded-md bg-surface-2 px-2.5 py-2 text-xs whitespace-pre-wrap">
                {showHidden(JSON.stringify(inputs, null, 2))}
              </pre>
            )}
          </li>
        ))}
      </ol>
    </details>
  );
}

import type { AgentStep } from "../../../memory/journal/agent-step.ts";
import { type CitationProjection, mergeCitationProjections } from "../../chat/merge-citation-projections.ts";

/** The sources that the tools of some steps have shown to the model. Nothing where they have shown none. */
export function collectPromptProjection(
  steps: readonly Pick<AgentStep, "toolResults">[],
): CitationProjection | undefined {
  return mergeCitationProjections(steps.flatMap(({ toolResults }) => toolResults));
}

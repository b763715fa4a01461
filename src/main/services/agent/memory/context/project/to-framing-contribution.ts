import type { ProjectResponse } from "../../../../../../../shared/projects/project-record.ts";
import { escapeSourceText } from "../../../../vault-query/projections/escape-source-text.ts";
import type { PromptContribution } from "../prompt/prompt-contribution.ts";

/** Behind what the assistant is told about itself. */
const PRIORITIES = { identity: 100, "scope-manifest": 200 } as const;

/** Part of what frames a run in a project. It holds names that others have given, which can't pose as instructions. */
export function toFramingContribution(
  { guid }: Pick<ProjectResponse, "guid">,
  part: keyof typeof PRIORITIES,
  text: string,
): PromptContribution {
  return {
    id: `project.${guid}.${part}`,
    tier: "system",
    priority: PRIORITIES[part],
    mutableBy: "system",
    source: `project-${part}`,
    content: escapeSourceText(text).text,
  };
}

import { z } from "zod";
import { isRecord } from "../../../../../libs/parse-record.ts";
import { type CitationMap, CitationSourceSchema } from "../../../../vault-query/citations/citation-map.ts";
import type { AgentStep } from "../../../memory/journal/agent-step.ts";

export interface PromptProjection {
  readonly projectionVersion?: string;
  readonly citationMap: CitationMap;
  readonly warnings?: readonly unknown[];
}

const CitationMapSchema = z.record(z.string(), CitationSourceSchema);

/** The sources that the tools of some steps have shown to the model. Nothing where they have shown none. */
export function collectPromptProjection(
  steps: readonly Pick<AgentStep, "toolResults">[],
): PromptProjection | undefined {
  const citations = new Map<string, CitationMap[string]>();
  const warnings: unknown[] = [];
  let projectionVersion: string | undefined;
  let hasCitations = false;
  for (const { privateMeta } of steps.flatMap(({ toolResults }) => toolResults)) {
    if (!isRecord(privateMeta)) continue;
    const { data: citationMap } = CitationMapSchema.safeParse(privateMeta.citationMap);
    hasCitations ||= citationMap !== undefined;
    for (const [handle, source] of Object.entries(citationMap ?? {})) {
      if (!citations.has(handle)) citations.set(handle, source);
    }
    if (typeof privateMeta.projectionVersion === "string") projectionVersion = privateMeta.projectionVersion;
    if (Array.isArray(privateMeta.warnings)) warnings.push(...privateMeta.warnings);
  }
  if (!hasCitations) return undefined;
  return {
    ...(projectionVersion !== undefined && { projectionVersion }),
    citationMap: Object.fromEntries(citations),
    ...(warnings.length > 0 && { warnings }),
  };
}

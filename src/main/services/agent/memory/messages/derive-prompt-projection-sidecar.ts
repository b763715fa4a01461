import { z } from "zod";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { type CitationSource, CitationSourceSchema } from "../../../vault-query/citations/citation-map.ts";
import {
  type CitationSidecar,
  CitationSidecarSchema,
  KNOWN_PRIVATE_LEAVES,
  projectCitationSidecarPublic,
} from "../../../vault-query/citations/citation-sidecar.ts";
import { validateCitations } from "../../../vault-query/citations/validate-citations.ts";
import type { StepSources } from "../journal/agent-step.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.main.agent.derive-prompt-projection-sidecar");

const PublicSourceSchema = CitationSourceSchema.omit(KNOWN_PRIVATE_LEAVES);

/** What a step tells of the sources that the model has read. */
const StepProjectionSchema = z.object({
  projectionVersion: z.string().optional(),
  citationMap: z.record(z.string(), z.unknown()),
  warnings: CitationSidecarSchema.shape.warnings,
});

/** The sources of a run's answer, whatever else it cites. Nothing when the run has read none. */
export function derivePromptProjectionSidecar(
  steps: readonly StepSources[],
  answer: string,
  unvalidatedMentionCount?: number,
): CitationSidecar | undefined {
  const projections = steps
    .map(({ modelResponse }) => modelResponse.promptProjection)
    .filter((projection) => projection != null)
    .map((projection) => StepProjectionSchema.parse(projection));
  const latest = projections.at(-1);
  if (!latest) return undefined;

  // An answer may cite what only an earlier step has read.
  const citationMap = Object.fromEntries(
    projections.flatMap((projection) => readSources(projection.citationMap)),
  );
  const validation = validateCitations(answer, citationMap);
  if (validation.unknownHandles.length > 0) {
    logger.warn(
      "derivePromptProjectionSidecar: final content carries handles not in the unioned citation map",
      { unresolvedCount: validation.unknownHandles.length },
    );
  }
  const { projectionVersion, warnings } = latest;
  return projectCitationSidecarPublic({
    citationMap,
    validation,
    ...(projectionVersion !== undefined && { projectionVersion }),
    ...(warnings && { warnings }),
    ...(unvalidatedMentionCount !== undefined && { unvalidatedMentionCount }),
  });
}

function readSources(citationMap: Readonly<Record<string, unknown>>): [handle: string, CitationSource][] {
  return Object.entries(citationMap).flatMap(([handle, citation]) => {
    const { data } = PublicSourceSchema.safeParse(citation);
    if (data) return [[handle, data]];
    logger.warn("derivePromptProjectionSidecar: skipping malformed citation source", { handle });
    return [];
  });
}

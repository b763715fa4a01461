import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { buildCitationMap } from "../../../vault-query/citations/citation-map.ts";
import { linkifyCitationHandles } from "../../../vault-query/citations/linkify-citation-handles.ts";
import {
  type CitationValidation,
  validateCitations,
} from "../../../vault-query/citations/validate-citations.ts";
import type { WorkflowCitation } from "./format-results-step.ts";

export interface LinkedResponse {
  readonly response: string;
  readonly validation: CitationValidation;
}

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.workflow.citations");

const INVALID: CitationValidation = {
  valid: false,
  citedHandles: [],
  unknownHandles: [],
  uncitedSources: [],
  duplicateCitations: [],
  malformedCitations: ["citation-map-invalid"],
};

/** Makes links of the sources that a text cites. Never fails: then the text stays as it is. */
export function linkifyWorkflowCitations(
  text: string,
  citations: readonly WorkflowCitation[],
): LinkedResponse {
  try {
    const sources = citations
      .filter(({ blockId }) => blockId !== "")
      .map(({ sourceHandle, blockId, title, datastoreName }, index) => ({
        sourceHandle: sourceHandle || `S${index + 1}`,
        blockId,
        title,
        sourceType: "block",
        sourceApp: datastoreName,
      }));
    const citationMap = buildCitationMap(sources);
    return {
      response: linkifyCitationHandles(text, citationMap),
      validation: validateCitations(text, citationMap),
    };
  } catch (error) {
    logger.warn("Workflow citation linkification failed", { error });
    return { response: text, validation: INVALID };
  }
}

import { z } from "zod";
import type { CitationMap } from "./citation-map.ts";
import { findCitedHandles } from "./cited-handles.ts";
import { findJoinedCitations, findMalformedCitations } from "./find-malformed-citations.ts";

const Texts = z.array(z.string());

/** How well a text cites its sources. */
export const CitationValidationSchema = z.object({
  valid: z.boolean(),
  /** In the order in which they are first cited. */
  citedHandles: Texts,
  unknownHandles: Texts,
  /** Only where each source has to be cited. */
  uncitedSources: Texts,
  duplicateCitations: Texts,
  /** As they stand in the text. */
  malformedCitations: Texts,
});
export type CitationValidation = z.output<typeof CitationValidationSchema>;

export interface CitationRequirements {
  readonly requireAllSourcesCited?: boolean;
  /** Where there are sources, at least one has to be cited. */
  readonly requireCitations?: boolean;
}

export function validateCitations(
  text: string,
  citationMap: CitationMap,
  { requireAllSourcesCited = false, requireCitations = false }: CitationRequirements = {},
): CitationValidation {
  const citations = findCitedHandles(text);
  const cited = new Set(citations);
  const citedHandles = [...cited];
  const sources = Object.keys(citationMap);
  const unknownHandles = citedHandles.filter((handle) => !Object.hasOwn(citationMap, handle));
  const uncitedSources = requireAllSourcesCited ? sources.filter((handle) => !cited.has(handle)) : [];
  const malformedCitations = [
    ...new Set([...findMalformedCitations(text, citationMap), ...findJoinedCitations(text)]),
  ];
  const isUncited = requireCitations && sources.length > 0 && citedHandles.length === 0;
  const faults = [...unknownHandles, ...malformedCitations, ...uncitedSources];
  return {
    valid: faults.length === 0 && !isUncited,
    citedHandles,
    unknownHandles,
    uncitedSources,
    duplicateCitations: findRepeated(citations),
    malformedCitations,
  };
}

/** In the order in which they come a second time. */
function findRepeated(handles: readonly string[]): string[] {
  const seen = new Set<string>();
  const repeated = new Set<string>();
  for (const handle of handles) {
    if (seen.has(handle)) repeated.add(handle);
    seen.add(handle);
  }
  return [...repeated];
}

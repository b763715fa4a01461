/*
 * Turns citation markers into marks whose text lists the numbers of their citations. The stored
 * text and the one for views both come from the same helper, but they prefer different indexes.
 */
import { ANNOTATION_TYPES } from "../../annotation-types.ts";
import { inlineAnnotation } from "../../define-annotation.ts";
import type { SyntaxNode } from "../../syntax-node.ts";
import { withoutAbsent } from "../../without-absent.ts";

interface Citation {
  readonly turnIndex?: number;
  readonly searchIndex?: number;
  readonly citationIndex?: number;
  readonly citationKey?: string;
}

interface CitationMarkerNode extends SyntaxNode {
  readonly value?: string;
  readonly citations?: readonly Citation[];
  readonly data?: { readonly datasource?: string; readonly platform?: { readonly type?: string } };
}

export class CitationMarker_Mark extends inlineAnnotation({
  type: ANNOTATION_TYPES.CITATION_MARKER,
  accepts: "citationMarker",
  isCustom: true,
  // An empty datasource falls through to the platform's type, and then to "unknown".
  attributes: ({ citations = [], data }: CitationMarkerNode) => ({
    citations: citations.map(({ turnIndex, searchIndex, citationIndex = searchIndex, citationKey }) =>
      withoutAbsent({ turnIndex, searchIndex, citationIndex, citationKey }),
    ),
    platform: data?.datasource || data?.platform?.type || "unknown",
    displayText: numbered(citations.map(({ citationIndex, searchIndex }) => citationIndex ?? searchIndex)),
    citationCount: citations.length,
  }),
  // With a searchIndex of 1 and a citationIndex of 3, the view shows "[2]", while displayText is
  // "[4]".
  forUI: ({ citations = [], data, value }) => ({
    value: numbered(citations.map(({ searchIndex, citationIndex }) => searchIndex ?? citationIndex)),
    metadata: {
      citations,
      citationCount: citations.length,
      platform: data?.datasource || data?.platform?.type,
      originalValue: value,
    },
  }),
}) {}

/** Readers count from one. */
function numbered(indexes: readonly (number | undefined)[]): string {
  // A missing index counts as 0 and shows as 1; no citations give "[]".
  return `[${indexes.map((index = 0) => index + 1).join(", ")}]`;
}

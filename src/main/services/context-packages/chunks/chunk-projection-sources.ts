import { maxCharsPerSource } from "../../../../../shared/context-packages/max-chars-per-source.ts";
import type {
  ManifestCitation,
  PackageChunk,
} from "../../../../../shared/context-packages/package-manifest.ts";
import type {
  ContextPackageBudget,
  ContextPackageProfile,
} from "../../../../../shared/context-packages/package-requests.ts";
import type { SourceWarning } from "../../../../../shared/context-packages/source-inventory.ts";
import type { SelectedText } from "../../source-selection/resolved-source-set.ts";
import {
  estimateProjectedTokens,
  projectSources,
  type SourceProjection,
} from "../../vault-query/projections/project-sources.ts";
import {
  buildProjectionRequest,
  type ProjectionRequest,
} from "../../vault-query/projections/projection-request.ts";
import type { ProjectionSource } from "../../vault-query/projections/projection-source.ts";
import { excerptOf, titleOf } from "../../vault-query/shorten-content.ts";
import { groupByBudget } from "./group-by-budget.ts";

export interface ChunkingRequest {
  readonly profile: ContextPackageProfile;
  readonly budget: ContextPackageBudget;
  readonly sources: readonly SelectedText[];
  /** How many more sources there were. */
  readonly omittedCount: number;
}

export interface ChunkPlan {
  readonly chunks: readonly PackageChunk[];
  /** Those of the chunks, in their order. */
  readonly texts: readonly string[];
  readonly citationMap: Readonly<Record<string, ManifestCitation>>;
  readonly tokenEstimate: number;
  readonly byteEstimate: number;
  readonly lossiness: readonly string[];
  readonly warnings: readonly SourceWarning[];
}

const EXCERPT_LENGTH = 1200;

/**
 * Cuts the sources into chunks that models can read one by one. Each source keeps one handle in all of the package. This
 * takes long: to be done in a thread.
 */
export function chunkProjectionSources({
  profile,
  budget,
  sources,
  omittedCount,
}: ChunkingRequest): ChunkPlan {
  const isExcerpt = profile === "excerpt.v1";
  const request = buildChunkProjectionRequest(budget, isExcerpt ? "excerpt" : "full");
  const cited = sources.map((source, index) => toCitedSource(source, `S${index + 1}`, isExcerpt));
  const written = cited.filter(({ content }) => content !== "");
  // A package has a first chunk in any case.
  const projections = groupByBudget(written.length > 0 ? written : cited.slice(0, 1), request).map((group) =>
    projectSources({ request, sources: group }),
  );
  const chunks = projections.map(toPackageChunk);
  const warnings: SourceWarning[] = projections.flatMap((projection) => projection.warnings);
  const losses = warnings.filter(({ code }) => code === "TOKEN_BUDGET_TRUNCATED");
  if (omittedCount > 0) {
    const message = `Omitted ${omittedCount} source(s) because maxSources was reached.`;
    const omission = { code: "max-sources-omitted", message };
    warnings.unshift(omission);
    losses.unshift(omission);
  }
  return {
    chunks,
    texts: projections.map(({ renderedContext }) => renderedContext),
    citationMap: Object.assign({}, ...projections.map(toManifestCitations)),
    tokenEstimate: sum(chunks.map(({ tokenEstimate }) => tokenEstimate)),
    byteEstimate: sum(chunks.map(({ byteLength }) => byteLength)),
    lossiness: [...new Set(losses.map(({ message }) => message))],
    // Each of the chunks brings some of the same.
    warnings: [...new Map(warnings.map((warning) => [warning.message, warning])).values()],
  };
}

function buildChunkProjectionRequest(
  budget: ContextPackageBudget,
  contentMode: "full" | "excerpt",
): ProjectionRequest {
  return buildProjectionRequest("summarize", {
    // The others leave out who says a text.
    mode: "record-card.v1",
    tokenBudget: budget.maxChunkTokens,
    contentPolicy: { contentMode, maxCharsPerSource: maxCharsPerSource(budget), escapeDelimiters: true },
  });
}

function toCitedSource(source: SelectedText, sourceHandle: string, isExcerpt: boolean): ProjectionSource {
  const title = source.title ?? titleOf(source.content);
  return {
    ...source,
    sourceHandle,
    title,
    ...(isExcerpt && { excerpt: excerptOf(source.content, EXCERPT_LENGTH) }),
  };
}

function toPackageChunk(
  { renderedContext, tokenEstimate, citationMap }: SourceProjection,
  index: number,
): PackageChunk {
  const chunkId = `chunk-${String(index + 1).padStart(4, "0")}`;
  return {
    chunkId,
    index,
    tokenEstimate: tokenEstimate || estimateProjectedTokens(renderedContext),
    byteLength: Buffer.byteLength(renderedContext),
    artifactRef: `chunks/${chunkId}.md`,
    citationHandles: Object.keys(citationMap),
  };
}

function toManifestCitations({ citationMap }: SourceProjection): Record<string, ManifestCitation> {
  const citations = Object.entries(citationMap).map(([handle, { blockId, uri, title }]) => {
    const citation = { sourceId: `block:${blockId}`, blockId, sourceUid: blockId, uri };
    return [handle, { ...citation, ...(title && { title }) }] as const;
  });
  return Object.fromEntries(citations);
}

function sum(numbers: readonly number[]): number {
  return numbers.reduce((total, number) => total + number, 0);
}

import { explainSearch } from "../../../../../shared/search/explain-search.ts";
import type { PlainRecord } from "../../../../../shared/values.ts";
import {
  type VaultQueryEnvelope,
  VaultQueryEnvelopeSchema,
} from "../../../../../shared/vault-query/vault-query-envelope.ts";
import { explainLimitations, tellUndated } from "../filtering/undated-limitation.ts";
import { projectSources } from "../projections/project-sources.ts";
import {
  buildProjectionRequest,
  type ProjectionMode,
  type ProjectionTask,
} from "../projections/projection-request.ts";
import { type HasTool, type ReadsOn, tellPart } from "../reading/tell-part.ts";
import { LONGEST_EXCERPT } from "../shorten-content.ts";
import { escapeVaultTexts } from "./escape-vault-texts.ts";
import type { AnswerForModels, ProjectedToolResult } from "./projected-tool-result.ts";
import { endExcerpts } from "./read-on-tools.ts";
import { vaultHitToProjectionSource } from "./vault-hit-to-projection-source.ts";

/** How much of each hit a model reads, and for what. */
interface SourceEntry {
  readonly task: ProjectionTask;
  readonly mode: ProjectionMode;
  readonly contentMode: "full" | "excerpt";
  readonly maxCharsPerSource: number;
  /** How to get those that had no room, where the reader has been shown the first of them. */
  readonly readsOn: (shown: number) => ReadsOn;
}

const TOKEN_BUDGET = 4000;
const CITABLE_EXCERPTS: SourceEntry = {
  task: "answer-question",
  // The others leave out whose words a source holds.
  mode: "record-card.v1",
  contentMode: "excerpt",
  maxCharsPerSource: 800,
  readsOn: (shown) => ({ tool: "the same search", input: `limit ${shown}, page by page` }),
};

/** For actions that answer with a `VaultQueryEnvelope` whose hits models may cite. */
export const CITABLE_HITS: AnswerForModels = {
  project: (result, hasTool) => projectVaultHitsForAgent(result, CITABLE_EXCERPTS, hasTool),
  readAs: "structuredContent",
};

/** For one whose caller has named the blocks. */
export const CITABLE_BLOCKS: AnswerForModels = {
  project: (result, hasTool) => {
    const readsOn = () => ({ tool: "the same call", input: "with the other ids" });
    return projectVaultHitsForAgent(result, { ...CITABLE_EXCERPTS, readsOn }, hasTool);
  },
  readAs: "structuredContent",
};

/** For one whose caller has said how much of the text to give. */
export const CITED_HIT: AnswerForModels = {
  project: (result, hasTool) =>
    projectVaultHitsForAgent(result, { ...CITABLE_EXCERPTS, maxCharsPerSource: LONGEST_EXCERPT }, hasTool),
  readAs: "structuredContent",
};

/** Begins the limitation that names where the next page begins. */
export const NEXT_PAGE = "more-from-offset:";

/** A hit has three names: one to cite it, one to ask for more of it, one to search beside it. */
const IDENTITY = { citeWith: "handle", followUpToolInput: "blockId", scopeField: "datastoreId" };

/** Each hit says to which document it belongs, and how the search went helps no model. */
const NEEDLESS_DETAILS: ReadonlySet<string> = new Set([
  "clusters",
  "permissiveClusters",
  "ambiguousMiddle",
  "searchDurationMs",
  "paginationMode",
  "pageCount",
  "returnedCount",
]);

/** What was found, as sources with handles. Those that no longer fit are left out at the end. */
function projectVaultHitsForAgent(
  result: unknown,
  { task, mode, readsOn, ...contentPolicy }: SourceEntry,
  hasTool: HasTool,
): ProjectedToolResult | undefined {
  const { data: envelope } = VaultQueryEnvelopeSchema.safeParse(result);
  if (!envelope) return undefined;
  const sources = envelope.hits.map(vaultHitToProjectionSource);
  const projection = projectSources({
    request: buildProjectionRequest(task, {
      mode,
      tokenBudget: TOKEN_BUDGET,
      contentPolicy: { ...contentPolicy, escapeDelimiters: true },
    }),
    sources,
  });
  const { includedBlockIds, omittedBlockIds, citationMap, projectionVersion, warnings } = projection;
  const results = sources.slice(0, includedBlockIds.length).map(toResultRow);
  const { derivation_method: derivationMethod } = envelope;
  const omitted = tellOmitted(omittedBlockIds.length, readsOn(results.length));
  const told = omitted.length > 0 ? withoutNextPage(envelope) : envelope;
  const summary = told.summary && withoutNeedlessDetails(told.summary);
  const { notes, others } = explainQuery(envelope.scope.applied_filters.query, told.limitations);
  const limitations = [...others, ...omitted];
  const excerpts = results.map(({ blockId: id, handle }, index) => {
    const { snippet, excerpt } = envelope.hits[index]!;
    return { id, handle, excerpt: typeof snippet === "string" ? snippet : excerpt };
  });
  const rest = endExcerpts(excerpts, hasTool);
  const structuredContent = escapeVaultTexts({
    results,
    ...(rest && { rest }),
    identity: IDENTITY,
    derivationMethod,
    limitations: [...notes, ...explainLimitations(limitations)],
    ...(summary && { summary }),
  });
  return {
    structuredContent,
    text: [
      ...escapeVaultTexts(notes),
      describeResults(results.length, { ...structuredContent, limitations }),
      projection.renderedContext,
      ...(results.length > 0 ? [results.map(nameIds).join("\n")] : []),
      ...(rest && [rest]),
    ].join("\n\n"),
    _meta: {
      citationMap,
      projectionVersion,
      warnings,
      canonicalResult: result,
      fullRecordsByBlockId: Object.fromEntries(envelope.hits.map((hit) => [String(hit.id), hit])),
    },
  };
}

/** Where a search differs from what was asked for, models read what people read. */
function explainQuery(query: unknown, limitations: readonly string[]) {
  const explain = (changes: readonly string[]) => explainSearch(String(query), changes);
  return { notes: explain(limitations), others: limitations.filter((each) => explain([each]).length === 0) };
}

function tellOmitted(count: number, readsOn: ReadsOn): readonly string[] {
  return count > 0 ? tellPart([`${count}-hits-omitted-to-fit`], { goesOn: true, readsOn }) : [];
}

/** Whoever went on with that would never see those left out. */
function withoutNextPage({
  limitations,
  summary,
}: Pick<VaultQueryEnvelope, "limitations"> & { readonly summary?: PlainRecord | undefined }) {
  return {
    limitations: limitations.filter((limitation) => !limitation.startsWith(NEXT_PAGE)),
    summary: summary && { ...summary, nextCursor: undefined },
  };
}

function toResultRow(source: ReturnType<typeof vaultHitToProjectionSource>, index: number) {
  const { original: hit, type, date, title, author, excerpt, content } = source;
  return {
    handle: `S${index + 1}`,
    blockId: hit.id,
    ...(hit.documentId !== undefined && { documentId: hit.documentId }),
    datastoreId: hit.datastoreId,
    datasource: hit.datasourceName || "unknown",
    type,
    ...(date && { date }),
    ...(hit.edited && { edited: hit.edited }),
    title,
    ...(author && { speaker: author }),
    excerpt: excerpt ?? content ?? "",
  };
}

function withoutNeedlessDetails(summary: PlainRecord): PlainRecord {
  return Object.fromEntries(Object.entries(summary).filter(([name]) => !NEEDLESS_DETAILS.has(name)));
}

/** Some programs read only the text, which has to say all that matters. */
function describeResults(
  count: number,
  { limitations, summary }: { readonly limitations: readonly string[]; readonly summary?: PlainRecord },
): string {
  const sentences = [
    `Projected ${count} source(s).`,
    "Identity: cite with handle (e.g. [S1]); use blockId only as follow-up tool input; use datastoreId only for scope.",
  ];
  if (limitations.length > 0) sentences.push(`Limitations: ${limitations.join(", ")}.`);
  const text = tellUndated(sentences.join(" "), limitations);
  return summary?.nextCursor ? `${text} There are more: go on with the cursor ${summary.nextCursor}` : text;
}

/** Such as "S1: blockId 152, documentId 3, datastoreId 2, edited 2024-01-31 10:00". */
function nameIds({ handle, ...row }: ReturnType<typeof toResultRow>): string {
  const ids = (["blockId", "documentId", "datastoreId", "edited"] as const).filter(
    (name) => row[name] !== undefined,
  );
  return `${handle}: ${ids.map((name) => `${name} ${row[name]}`).join(", ")}`;
}

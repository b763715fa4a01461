import { z } from "zod";
import { VaultQueryEnvelopeSchema } from "../../../../../shared/vault-query/vault-query-envelope.ts";
import { escapeVaultTexts } from "./escape-vault-texts.ts";
import type { ProjectedToolResult } from "./projected-tool-result.ts";
import { renderHandledBlocks } from "./render-handled-blocks.ts";

const ToldBlockSchema = z.looseObject({
  id: z.int(),
  excerpt: z.string(),
  speaker: z.string().optional(),
  date: z.string().optional(),
  distance: z.int().default(0),
});
type ToldBlock = z.output<typeof ToldBlockSchema>;

const ContextSchema = VaultQueryEnvelopeSchema.extend({
  hits: z.array(
    ToldBlockSchema.extend({
      parent: ToldBlockSchema.nullable(),
      children: z.array(ToldBlockSchema),
      siblings: z.array(ToldBlockSchema),
    }),
  ),
});
const HierarchySchema = z.looseObject({
  rootBlock: ToldBlockSchema,
  relatedBlocks: z.array(ToldBlockSchema.extend({ relationship: z.string() })),
  truncated: z.boolean(),
});

interface Surroundings {
  /** The topmost first. */
  readonly above?: readonly ToldBlock[];
  readonly siblings?: readonly ToldBlock[];
  readonly children?: readonly ToldBlock[];
}

/** Nothing for whatever tells of no surroundings. */
export function projectHydrateContext(result: unknown): ProjectedToolResult | undefined {
  const { data: envelope } = ContextSchema.safeParse(result);
  if (!envelope) return undefined;
  const { hits, limitations } = escapeVaultTexts(envelope);
  const header = `Surroundings of ${hits.length} block(s).`;
  const hasLimitations = limitations.length > 0;
  return {
    structuredContent: { hits, ...(hasLimitations && { limitations }) },
    text: [
      hasLimitations ? `${header} Limitations: ${limitations.join(", ")}.` : header,
      ...hits.map(({ parent, ...block }) => writeAround(block, { ...block, above: parent ? [parent] : [] })),
    ].join("\n\n"),
    _meta: { canonicalResult: result, projectionVersion: "hydrate-context.v1" },
  };
}

export function projectBlockHierarchy(result: unknown): ProjectedToolResult | undefined {
  const { data: hierarchy } = HierarchySchema.safeParse(result);
  if (!hierarchy) return undefined;
  const structuredContent = escapeVaultTexts(hierarchy);
  const { rootBlock, relatedBlocks, truncated } = structuredContent;
  const {
    sibling: siblings,
    child: children,
    ...above
  } = Object.groupBy(relatedBlocks, ({ relationship }) => relationship);
  const text = writeAround(rootBlock, {
    siblings,
    children,
    above: Object.values(above)
      .flatMap((blocks) => blocks ?? [])
      .reverse(),
  });
  return {
    structuredContent,
    text: truncated ? `${text}\n\nThere are more.` : text,
    _meta: { canonicalResult: result, projectionVersion: "block-hierarchy.v1" },
  };
}

/** A block among others, as one reads them: from what stands above it to what follows it. */
function writeAround(block: ToldBlock, { above = [], siblings = [], children = [] }: Surroundings): string {
  const places = [
    ...(above.length > 0 ? [`it lies in ${nameAll(above)}`] : []),
    ...(children.length > 0 ? [`in it lie ${nameAll(children)}`] : []),
  ];
  // A message says what its first paragraph does.
  const saysMore = ({ excerpt }: ToldBlock) => !areOfSameText(excerpt, block.excerpt);
  const blocks = [
    ...above.filter(saysMore),
    ...siblings.filter(({ distance }) => distance < 0),
    block,
    ...children.filter(saysMore),
    ...siblings.filter(({ distance }) => distance > 0),
  ].filter((each) => each === block || each.excerpt.trim());
  let before = "";
  const texts = blocks.map(({ id, speaker, date, excerpt }) => {
    const heading = [speaker, date].filter(Boolean).join(", ");
    const speakerAndDay = [speaker, date?.slice(0, "2024-01-31".length)].join();
    const isNew = heading !== "" && speakerAndDay !== before;
    before = speakerAndDay;
    return { handle: `B${id}`, content: isNew ? `${heading}: ${excerpt}` : excerpt };
  });
  return renderHandledBlocks(
    [`B${block.id} and what stands around it, in order`, ...places].join("; ").concat("."),
    texts,
  );
}

/** Also where one of them is cut. */
function areOfSameText(one: string, other: string): boolean {
  const [short, long] = one.length < other.length ? [one, other] : [other, one];
  return short === long || (short.endsWith("…") && long.startsWith(short.slice(0, -1)));
}

const nameAll = (blocks: readonly ToldBlock[]): string => blocks.map(({ id }) => `B${id}`).join(", ");

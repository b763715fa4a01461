/*
 * Shows a block amid its parents, siblings and children, for two actions whose answers differ in
 * shape. Each projector parses its answer, escapes the vault's texts and brings the blocks into
 * one common form. That form is put in reading order twice: once to find a cut excerpt for the
 * closing hint, once to write the text. The order of the lists matters throughout, since their
 * first and last entries tell where to go on.
 */
import { z } from "zod";
import { VaultQueryEnvelopeSchema } from "../../../../../shared/vault-query/vault-query-envelope.ts";
import type { HasTool } from "../reading/tell-part.ts";
import { withPlace } from "../reading/with-place.ts";
import { escapeVaultTexts } from "./escape-vault-texts.ts";
import { withKnownTimes } from "./known-times.ts";
import type { ProjectedToolResult } from "./projected-tool-result.ts";
import { endExcerpts } from "./read-on-tools.ts";
import { renderHandledBlocks } from "./render-handled-blocks.ts";

/**
 * Loose, so that fields not named here survive parsing and reach the structured content. A missing
 * `distance` becomes 0, which stands for neither side of the block.
 */
const ToldBlockSchema = z.looseObject({
  id: z.int(),
  excerpt: z.string(),
  speaker: z.string().optional(),
  date: z.string().optional(),
  notes: z.string().optional(),
  distance: z.int().default(0),
});
type ToldBlock = z.output<typeof ToldBlockSchema>;

/**
 * Stricter than the envelope it extends: a hit must bring `parent`, if only as null, and both
 * lists. A single hit without them makes the whole answer count as none.
 */
const ContextSchema = VaultQueryEnvelopeSchema.extend({
  hits: z.array(
    ToldBlockSchema.extend({
      parent: ToldBlockSchema.nullable(),
      children: z.array(ToldBlockSchema),
      siblings: z.array(ToldBlockSchema),
      truncated: z.boolean().default(false),
    }),
  ),
});
const HierarchySchema = z.looseObject({
  rootBlock: ToldBlockSchema,
  relatedBlocks: z.array(ToldBlockSchema.extend({ relationship: z.string() })),
  truncated: z.boolean(),
});

interface Surroundings {
  readonly block: ToldBlock;
  /** The topmost first. */
  readonly above: readonly ToldBlock[];
  /**
   * Expected in document order, because the first and the last are taken as the ends from which to
   * ask for more.
   */
  readonly siblings: readonly ToldBlock[];
  readonly children: readonly ToldBlock[];
  /** The tool that tells of more, with its input but for the block's id. Absent where all are told. */
  readonly more?: string;
}

/** Nothing for whatever tells of no surroundings. */
export function projectHydrateContext(result: unknown, hasTool: HasTool): ProjectedToolResult | undefined {
  const { data: envelope } = ContextSchema.safeParse(result);
  if (!envelope) return undefined;
  const { hits, limitations } = escapeVaultTexts(envelope);
  const header = `Surroundings of ${hits.length} block(s).`;
  const hasLimitations = limitations.length > 0;
  // The three lists and the flag are taken off, so `block` keeps just the hit's own fields.
  const surroundings = hits.map(({ parent, siblings, children, truncated, ...block }) => {
    const more = truncated && { more: "block.hydrate.context, ids" };
    return { block, above: parent ? [parent] : [], siblings, children, ...more };
  });
  // `endExcerpts` names the first cut excerpt it meets, so the reading order decides which block
  // the hint is about. Where none is cut, `rest` is falsy and spreading it below adds nothing.
  const rest = endExcerpts(surroundings.flatMap(listInOrder), hasTool);
  return {
    structuredContent: {
      hits: hits.map(withKnownTimes),
      ...(rest && { rest }),
      ...(hasLimitations && { limitations }),
    },
    text: [
      hasLimitations ? `${header} Limitations: ${limitations.join(", ")}.` : header,
      ...surroundings.map(writeAround),
      ...(rest && [rest]),
    ].join("\n\n"),
    _meta: { canonicalResult: result, projectionVersion: "hydrate-context.v1" },
  };
}

export function projectBlockHierarchy(result: unknown, hasTool: HasTool): ProjectedToolResult | undefined {
  const { data: hierarchy } = HierarchySchema.safeParse(result);
  if (!hierarchy) return undefined;
  const structuredContent = escapeVaultTexts(hierarchy);
  const { rootBlock: block, relatedBlocks, truncated } = structuredContent;
  // Either group is absent when no block has that relationship, hence the empty defaults. Whatever
  // has another relationship is taken to stand above the block.
  const {
    sibling: siblings = [],
    child: children = [],
    ...others
  } = Object.groupBy(relatedBlocks, ({ relationship }) => relationship);
  const above = Object.values(others).flatMap((blocks) => blocks ?? []);
  // The other children are siblings of the last one.
  const direction = above.length > 0 ? "ancestors" : "siblings";
  // Ends in the name of the input, because `writeAround` puts the ids right behind it, as in
  // "direction siblings, blockId 4 or 9".
  const more = truncated && { more: `navigation.blockHierarchy, direction ${direction}, blockId` };
  // Reversing turns 7, 3 into 3, 7, to keep the topmost first. It changes just the fresh array
  // made by `flatMap`, not the structured content.
  const surroundings = { block, above: above.reverse(), siblings, children, ...more };
  const rest = endExcerpts(listInOrder(surroundings), hasTool);
  return {
    structuredContent: { ...structuredContent, ...(rest && { rest }) },
    text: [writeAround(surroundings), ...(rest && [rest])].join("\n\n"),
    _meta: { canonicalResult: result, projectionVersion: "block-hierarchy.v1" },
  };
}

/** A block among others, as one reads them: from what stands above it to what follows it. */
function listInOrder({ block, above, siblings, children }: Surroundings): ToldBlock[] {
  // A message says what its first paragraph does.
  const saysMore = ({ excerpt }: ToldBlock) => !areOfSameText(excerpt, block.excerpt);
  // Siblings at distances -2 and -1 come before the block and one at 1 comes after its children;
  // one at 0 is left out. Blank excerpts are dropped at the end, except for the block itself,
  // which is recognised by identity and so must be the very object passed in.
  return [
    ...above.filter(saysMore),
    ...siblings.filter(({ distance }) => distance < 0),
    block,
    ...children.filter((child) => saysMore(child) && !isToldIn(block, child)),
    ...siblings.filter(({ distance }) => distance > 0),
  ].filter((each) => each === block || each.excerpt.trim());
}

function writeAround(surroundings: Surroundings): string {
  const { block, above, siblings, children, more } = surroundings;
  // These name the lists in full, so a parent whose text merely repeats the block's is still
  // mentioned here though it isn't written out below.
  const places = [
    ...(above.length > 0 ? [`it lies in ${nameAll(above)}`] : []),
    ...(children.length > 0 ? [`in it lie ${nameAll(children)}`] : []),
  ];
  // The heading of the block written last. For Ann, Ann, Bob the second Ann gets no heading; a
  // block without speaker and date resets this, so that Ann after it is named again.
  let before = "";
  const texts = listInOrder(surroundings).map(({ id, speaker, date, notes, excerpt }) => {
    const heading = [speaker, date].filter(Boolean).join(", ");
    const isNew = heading !== "" && heading !== before;
    before = heading;
    return { handle: `B${id}`, content: withPlace(isNew ? `${heading}: ${excerpt}` : excerpt, { notes }) };
  });
  const header = [`B${block.id} and what stands around it, in order`, ...places].join("; ").concat(".");
  // Ends that don't exist drop out. With siblings 4 and 9 and no children this gives "4 or 9"; a
  // lone sibling is both first and last, which the set below reduces to one. Without siblings and
  // children the topmost block above is named.
  const beside = [siblings[0], siblings.at(-1), children.at(-1)].flatMap((end) => end?.id ?? []);
  const ends = beside.length > 0 ? [...new Set(beside)] : above.slice(0, 1).map(({ id }) => id);
  const tellMore = more ? [`There are more: ${more} ${ends.join(" or ")}.`] : [];
  return [renderHandledBlocks(header, texts), ...tellMore].join("\n\n");
}

/** Also where one of them is cut. */
function areOfSameText(one: string, other: string): boolean {
  // "Hello wo…" counts as the same text as "Hello world", since what precedes the ellipsis begins
  // the longer one.
  const [short, long] = one.length < other.length ? [one, other] : [other, one];
  return short === long || (short.endsWith("…") && long.startsWith(short.slice(0, -1)));
}

/** Whether the excerpt of a text that goes on in the blocks below it has all that is told of one of them. */
function isToldIn(block: ToldBlock, part: ToldBlock): boolean {
  // A block that reads "First. Second." makes its child "Second." needless, unless somebody else
  // speaks there: then leaving it out would hide whose words they are. Two blocks without a
  // speaker count as having the same one.
  return part.speaker === block.speaker && block.excerpt.includes(part.excerpt);
}

const nameAll = (blocks: readonly ToldBlock[]): string => blocks.map(({ id }) => `B${id}`).join(", ");

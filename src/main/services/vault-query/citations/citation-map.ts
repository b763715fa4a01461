import { z } from "zod";

/** How a model cites a source, in square brackets: "S1", or "B12" for the block with that id. */
export const CITATION_HANDLE = /^(?:[SBN]|src_)\d+$/;

/** The source behind a handle. */
export const CitationSourceSchema = z.object({
  sourceHandle: z.string().regex(CITATION_HANDLE),
  blockId: z.string(),
  uri: z.string(),
  /** The entry that has the block, and its title. */
  documentId: z.int().optional(),
  title: z.string().optional(),
  sourceType: z.string().optional(),
  sourceApp: z.string().optional(),
  date: z.string().optional(),
  /** The window never gets it. */
  excerptHash: z.string().optional(),
  rank: z.int().nonnegative(),
});
export type CitationSource = z.output<typeof CitationSourceSchema>;

export type CitationMap = Readonly<Record<string, CitationSource>>;

export interface CitedSource extends Partial<Omit<CitationSource, "blockId">> {
  readonly blockId: string | number;
}

/** The sources by their handles, in this order. Those without a handle get one by their position. */
export function buildCitationMap(
  sources: readonly CitedSource[],
  { handlePrefix = "S" }: { readonly handlePrefix?: string } = {},
): CitationMap {
  const citations = new Map<string, CitationSource>();
  for (const [index, source] of sources.entries()) {
    const handle = source.sourceHandle ?? `${handlePrefix}${index + 1}`;
    if (!CITATION_HANDLE.test(handle)) throw new Error(`Invalid citation handle: ${handle}`);
    if (citations.has(handle)) throw new Error(`Duplicate citation handle: ${handle}`);
    const citation = CitationSourceSchema.parse({
      ...source,
      sourceHandle: handle,
      blockId: String(source.blockId),
      uri: source.uri ?? `kestrune://block/${source.blockId}`,
      rank: source.rank ?? index,
    });
    citations.set(handle, citation);
  }
  return Object.fromEntries(citations);
}

import { z } from "zod";

// What isn't as it should be counts as missing, but for what a record is known by.
const text = z.string().nullish().catch(null);
const number = z.number().nullish().catch(null);
const flag = z.boolean().nullish().catch(null);
const textOrNumber = z.union([z.string(), z.number()]).nullish().catch(null);
const named = z
  .array(z.object({ name: z.string() }))
  .nullish()
  .catch(null);

const V2HighlightSchema = z.object({
  id: z.number(),
  book_id: number,
  text: z.string().catch(""),
  note: text,
  location: textOrNumber,
  location_type: text,
  highlighted_at: text,
  created_at: text,
  updated_at: text,
  url: text,
  is_favorite: flag,
  is_discard: flag,
  is_deleted: flag,
  color: text,
  tags: named,
  readwise_url: text,
});

const V2BookSchema = z.object({
  user_book_id: z.number(),
  title: z.string().catch(""),
  author: text,
  category: text,
  source: text,
  source_url: text,
  asin: text,
  readwise_url: text,
  cover_image_url: text,
  document_note: text,
  book_tags: named,
  num_highlights: number,
  last_highlight_at: text,
  updated: text,
  highlights: z.array(V2HighlightSchema),
});

const V3DocumentSchema = z.object({
  id: z.string(),
  parent_id: z.string().nullish(),
  category: text,
  title: text,
  author: text,
  summary: text,
  notes: text,
  content: text,
  url: text,
  source_url: text,
  site_name: text,
  word_count: number,
  reading_progress: number,
  image_url: text,
  published_date: textOrNumber,
  location: text,
  tags: z.record(z.string(), z.unknown()).nullish().catch(null),
  html_content: text,
  created_at: text,
  updated_at: text,
  saved_at: text,
  first_opened_at: text,
  last_opened_at: text,
  last_moved_at: text,
});

const pageOf = <Item extends z.ZodType>(item: Item) =>
  z.object({ results: z.array(item), nextPageCursor: textOrNumber, count: number });

export const ReadwiseV2ExportResponseSchema = pageOf(V2BookSchema);
export const ReadwiseV3ListResponseSchema = pageOf(V3DocumentSchema);

export type V2Highlight = z.infer<typeof V2HighlightSchema>;
export type V2Book = z.infer<typeof V2BookSchema>;
/** An article, a highlight in one, or a note to a highlight: the service keeps them in one list. */
export type V3Document = z.infer<typeof V3DocumentSchema>;

import { z } from "zod";
import { readAnswer } from "../../../framework/service-client.ts";

// What isn't as it should be counts as missing, but for what a record is known by.
const text = z.string().nullish().catch(null);
const texts = z.array(z.string()).nullish().catch(null);
const id = z.number().nullish().catch(null);
const reference = z.object({ $id: id }).nullish().catch(null);

const CollectionSchema = z.object({ _id: z.number(), title: z.string().catch(""), parent: reference });

const HighlightSchema = z.object({
  _id: z.union([z.string(), z.number()]),
  text,
  note: text,
  color: text,
  created: text,
  tags: texts,
  link: text,
  title: text,
  /** The bookmark, where highlights come by themselves. */
  raindropRef: id,
});

const RaindropSchema = z.object({
  _id: z.number(),
  title: text,
  link: z.string().catch(""),
  note: text,
  excerpt: text,
  collection: reference,
  collectionId: id,
  tags: texts,
  created: text,
  lastUpdate: text,
  cover: text,
  highlights: z.array(HighlightSchema).nullish(),
  important: z.boolean().nullish().catch(null),
  domain: text,
  type: text,
  cache: z.unknown().optional(),
  media: z.array(z.unknown()).nullish().catch(null),
  file: z.record(z.string(), z.unknown()).nullish().catch(null),
});

export const RaindropUserResponseSchema = z.object({
  result: z.literal(true),
  user: z.record(z.string(), z.unknown()).default({}),
});

export const RaindropCollectionsResponseSchema = z.object({ items: z.array(CollectionSchema) });

const pageOf = <Item extends z.ZodType>(item: Item) =>
  z.object({ items: z.array(item).optional(), count: z.number().optional().catch(undefined) });

export const RaindropMultiRaindropsResponseSchema = pageOf(RaindropSchema);
export const RaindropHighlightsResponseSchema = pageOf(HighlightSchema);

export type RaindropUser = z.infer<typeof RaindropUserResponseSchema>["user"];
export type RaindropCollection = z.infer<typeof CollectionSchema>;
export type RaindropApiItem = z.infer<typeof RaindropSchema>;
export type RaindropApiHighlight = z.infer<typeof HighlightSchema>;

export const validateRaindropApiResponse = <Schema extends z.ZodType>(
  schema: Schema,
  body: unknown,
  label: string,
): z.infer<Schema> => readAnswer("Raindrop", schema, body, label);

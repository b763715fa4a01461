/*
 * Turns the unknown result of a tool into a short list of entries. The first array found under a
 * few known names is cut to its first 50 items, and each of these has to parse. One item that
 * doesn't makes the whole result undefined.
 */
import { z } from "zod";

export interface FoundEntry {
  readonly blockId: string;
  readonly title: string;
  readonly excerpt: string | undefined;
}

const LISTED_ENTRIES = 50;

const Text = z.string().trim().min(1);
const EntrySchema = z
  .object({
    id: z.union([z.number(), Text]),
    blockId: z.union([z.number(), Text]),
    title: Text,
    excerpt: Text,
    snippet: Text,
    content: Text,
  })
  .partial()
  .transform(({ blockId, id = blockId, title, excerpt, snippet, content }, context) => {
    // The first text there is becomes the title. With no title, excerpt “A”, snippet “A” and
    // content “B”, the title is “A” and the excerpt “B”, since a repeated title is passed over.
    const [name, ...others] = [title, excerpt, snippet, content].filter((text) => text !== undefined);
    if (id !== undefined && name !== undefined) {
      return { blockId: String(blockId ?? id), title: name, excerpt: others.find((text) => text !== name) };
    }
    context.issues.push({ code: "custom", message: "No entry", input: id });
    return z.NEVER;
  });
const LISTS = ["hits", "results", "blocks", "entries", "items"] as const;

/** The entries that a tool has found or read, in whichever form. Undefined where it gave back something else. */
export function listFoundEntries(result: unknown): readonly FoundEntry[] | undefined {
  if (typeof result !== "object" || result === null) return undefined;
  const fields = result as Readonly<Record<string, unknown>>;
  if (fields.structuredContent) return listFoundEntries(fields.structuredContent);
  const list = LISTS.map((name) => fields[name]).find(Array.isArray);
  const entries = list?.slice(0, LISTED_ENTRIES).map((entry) => EntrySchema.safeParse(entry));
  // An empty array passes, and gives an empty list rather than undefined.
  return entries?.every(({ success }) => success) ? entries.map(({ data }) => data!) : undefined;
}

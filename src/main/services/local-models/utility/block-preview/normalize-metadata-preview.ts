import { z } from "zod";
import { beginningOf } from "../../../../libs/beginning-of.ts";

const MAX_LABELS = 8;
const MAX_CHARS = { title: 120, summary: 800, kind: 80, label: 40 };

const textUpTo = (maxChars: number) => z.string().min(1).max(maxChars);

export const BlockAiMetadataPreviewSchema = z.object({
  title: textUpTo(MAX_CHARS.title),
  summary: textUpTo(MAX_CHARS.summary),
  labels: z.array(textUpTo(MAX_CHARS.label)).min(1).max(MAX_LABELS),
  kind: textUpTo(MAX_CHARS.kind),
});

export type BlockAiMetadataPreview = z.infer<typeof BlockAiMetadataPreviewSchema>;

/** Cuts what a model wrote to size. Gives nothing when a part of it is missing. */
export function normalizeMetadataPreview(output: unknown): BlockAiMetadataPreview | undefined {
  const { title, summary, labels, kind } = (output ?? {}) as Record<string, unknown>;
  const cut = (value: unknown, maxChars: number) =>
    typeof value === "string" ? beginningOf(value.trim(), maxChars).trimEnd() : "";
  const preview = {
    title: cut(title, MAX_CHARS.title),
    summary: cut(summary, MAX_CHARS.summary),
    labels: (Array.isArray(labels) ? labels : [])
      .map((label) => cut(label, MAX_CHARS.label))
      .filter(Boolean)
      .slice(0, MAX_LABELS),
    kind: cut(kind, MAX_CHARS.kind),
  };
  return BlockAiMetadataPreviewSchema.safeParse(preview).data;
}

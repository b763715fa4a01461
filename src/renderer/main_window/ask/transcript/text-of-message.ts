import type { HistoryMessage } from "../../../../../shared/agent/agent-threads.ts";

/** Messages are plain text, or a list of typed items of which some have a text. */
export function textOfMessage({ content }: Pick<HistoryMessage, "content">): string {
  if (typeof content === "string") return content;
  if (!Array.isArray(content)) return "";
  return content
    .flatMap((item: unknown) => {
      const text = typeof item === "string" ? item : (item as { text?: unknown } | null)?.text;
      return typeof text === "string" ? [text] : [];
    })
    .join("\n\n");
}

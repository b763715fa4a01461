import type { MboxMessage } from "../reading/mbox-message.ts";
import { readTime } from "../reading/read-envelope-line.ts";

/** When a message arrived. Where the archive doesn't tell, when its sender says that he wrote it. */
export function dateMessage({ time, headers }: Pick<MboxMessage, "time" | "headers">): string | null {
  const written = headers.get("date")?.map(readTime).find(Boolean);
  return (time ?? written)?.toISOString() ?? null;
}

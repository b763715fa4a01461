import { createHash } from "node:crypto";
import type { MboxMessage } from "../reading/mbox-message.ts";

const IDENTIFYING_HEADERS = ["date", "from", "to", "subject"];

/** The same for all copies of a message, whatever mail programs have noted in their headers. */
export function identifyContent({ headers, content }: Pick<MboxMessage, "headers" | "content">): string {
  const bodyStart = content.indexOf("\n\n");
  const identifying = IDENTIFYING_HEADERS.map((name) => headers.get(name) ?? []);
  return createHash("sha256")
    .update(JSON.stringify(identifying))
    .update(bodyStart === -1 ? content : content.subarray(bodyStart))
    .digest("hex");
}

import { createHash } from "node:crypto";
import { findBody } from "../conversion/repair-header.ts";
import type { MboxMessage } from "../reading/mbox-message.ts";

const IDENTIFYING_HEADERS = ["date", "from", "to", "subject"];

/** The same for all copies of a message, whatever mail programs have noted in their headers. */
export function identifyContent({ headers, content }: Pick<MboxMessage, "headers" | "content">): string {
  const identifying = IDENTIFYING_HEADERS.map((name) => headers.get(name) ?? []);
  const isAnonymous = identifying.every((values) => values.length === 0);
  return createHash("sha256")
    .update(JSON.stringify(identifying))
    .update(isAnonymous ? content : content.subarray(findBody(content)))
    .digest("hex");
}

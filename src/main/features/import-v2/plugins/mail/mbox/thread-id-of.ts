import type { EmailMessage } from "./conversion/email-message.ts";

/** Only one service notes the thread. Otherwise, each mail is one of its own. */
export function threadIdOf({ headers, id }: Pick<EmailMessage, "headers" | "id">): string {
  return headers["x-gm-thrid"]?.[0] ?? `thread_${id}`;
}

import { createHash } from "node:crypto";
import type { PstKind } from "../pst-records.ts";

const sha256Of = (text: string): string => createHash("sha256").update(text).digest("hex");

const joinParts = (parts: readonly string[]): string =>
  parts
    .map((part) => part.trim())
    .filter(Boolean)
    .join("|");

/** Names an item by what it says, so that it has the same name in another archive; else by its place in this one. */
export function buildSourceUid(
  kind: PstKind,
  primary: readonly string[],
  fallback: readonly string[],
): string {
  const identity = joinParts(primary) || joinParts(fallback) || `${kind}|fallback`;
  return `pst:${kind}:${sha256Of(identity).slice(0, 24)}`;
}

interface ThreadClues {
  readonly conversationId: string;
  readonly conversationTopic: string;
  readonly subject: string;
  readonly sourceUid: string;
}

export function buildThreadId({
  conversationId,
  conversationTopic,
  subject,
  sourceUid,
}: ThreadClues): string {
  const identity = conversationId || normalizeSubject(conversationTopic || subject) || sourceUid;
  return `thread-${sha256Of(identity).slice(0, 16)}`;
}

/** The subject without what answers and forwarded mails put before it. */
export function normalizeSubject(subject: string): string {
  return subject
    .replace(/^(?:\s*(?:re|fwd?)\s*:\s*)+/i, "")
    .trim()
    .toLowerCase();
}

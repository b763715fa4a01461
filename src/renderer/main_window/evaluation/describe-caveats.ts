/*
 * Turns the caveats of an evaluation into sentences for people, by looking up their codes in a
 * fixed table. Caveats that don't limit trust, or whose code is not in the table, are left out
 * without a trace, so a new code stays unseen until it gets its sentence here.
 */
import type { NativeCaveat } from "../../../../shared/fidelity/native-evaluation.ts";

/** Why an import is not quite as good as it could be. Of all other reasons the importer tells itself, with numbers. */
const REASONS: Readonly<Record<string, string>> = {
  CHATGPT_INCOMPLETE_MESSAGES: "Some answers were never finished.",
  CLAUDE_TOOL_ERRORS: "Some tools that Claude used had failed.",
  MBOX_DATE_HEADER_WARNINGS: "Some messages have no date, or a damaged one.",
  MBOX_REQUIRED_HEADER_WARNINGS: "Some messages lack a sender, a subject or their own id.",
  OTTER_SOURCE_QUALITY_WARNINGS: "Some parts of recordings lack a speaker or a time.",
  PDF_TEXT_MISSING: "Some pages have no text, or letters that can’t be read.",
  READWISE_SOURCE_QUALITY_WARNINGS: "Some highlights are empty, come twice or have a wrong date.",
  TELEGRAM_MESSAGES_MISSING_DATES: "Some messages have no date.",
  X_TWITTER_ENGAGEMENT_WARNINGS: "How often some posts were liked or shared can’t be read.",
  X_TWITTER_MEDIA_FILES_UNAVAILABLE: "Some pictures and videos are not in the archive.",
  X_TWITTER_TIMESTAMP_WARNINGS: "Some posts have no date.",
};

/**
 * Both a lesser severity and an unknown code end in the empty list, which flatMap drops. The order
 * of the caveats is kept.
 */
export const describeCaveats = (caveats: readonly NativeCaveat[]): readonly string[] =>
  caveats.flatMap(({ code, severity }) => (severity === "limits_trust" && REASONS[code]) || []);

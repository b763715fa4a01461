/*
 * Tells that text written after the command was ignored, as a warning for the user and as metadata
 * that gives its length without its wording; blank text counts as none.
 */
import type { PlainRecord } from "../../../../../../../shared/values.ts";

const IGNORED_TEXT_WARNING =
  "What was written after the command was ignored: the summary can't be given instructions.";

export function warnOfCustomText(customText: string | null | undefined): string[] {
  return customText?.trim() ? [IGNORED_TEXT_WARNING] : [];
}

/** That there was such a text, and never what it says. */
export function describeCustomText(customText: string | null | undefined): PlainRecord {
  if (!customText?.trim()) return {};
  // The length is that of the untrimmed text: " go " counts as 4.
  return { unsupportedCustomTextPresent: true, unsupportedCustomTextLength: customText.length };
}

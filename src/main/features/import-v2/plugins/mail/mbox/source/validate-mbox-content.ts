export type MboxConfidence = "high" | "medium" | "low";

export interface MboxContentCheck {
  readonly valid: boolean;
  readonly confidence: MboxConfidence;
  readonly reason: string;
}

/** What begins a message in an archive, from the surest form to what any text may hold. */
export const MBOX_PATTERNS = {
  standard:
    /^From .*\b(?:mon|tue|wed|thu|fri|sat|sun)\w*,? +(?:(?:jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)\w* +\d{1,2}|\d{1,2} +\w{3}).*\d{1,2}:\d{2}/im,
  emailOnly: /^From [^\s@]+@\S+[ \t\r]*$/m,
  /** The header of the message follows at once. */
  separator: /^From .*\r?\n[!-9;-~]+:/m,
  generic: /^From /m,
} as const;

const VERDICTS: readonly (MboxContentCheck & { readonly pattern: RegExp })[] = [
  {
    pattern: MBOX_PATTERNS.standard,
    valid: true,
    confidence: "high",
    reason: "Standard mbox format detected",
  },
  {
    pattern: MBOX_PATTERNS.emailOnly,
    valid: true,
    confidence: "medium",
    reason: "Mbox format with email address detected",
  },
  {
    pattern: MBOX_PATTERNS.separator,
    valid: true,
    confidence: "medium",
    reason: "Mbox message separators detected",
  },
  {
    pattern: MBOX_PATTERNS.generic,
    valid: false,
    confidence: "low",
    reason: "Ambiguous format - From line detected but pattern not recognized",
  },
];

/** Whether a text is the beginning of a mail archive. */
export function validateMboxContent(head: string): MboxContentCheck {
  const text = head.replace(/^\uFEFF/, "");
  const verdict = VERDICTS.find(({ pattern }) => pattern.test(text));
  if (!verdict) return { valid: false, confidence: "low", reason: "No mbox format indicators found" };
  const { valid, confidence, reason } = verdict;
  return { valid, confidence, reason };
}

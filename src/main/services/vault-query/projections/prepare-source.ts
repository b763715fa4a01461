import { beginningToRead } from "../../../libs/beginning-of.ts";
import { NOTHING_READS_ON, tellPart } from "../reading/tell-part.ts";
import { escapeSourceText } from "./escape-source-text.ts";
import type { ProjectionRequest } from "./projection-request.ts";
import type { NormalizedSource } from "./projection-source.ts";

/** What a caller should know about what was shown to the model. */
export interface ProjectionWarning {
  readonly code:
    | "MISSING_TITLE"
    | "MISSING_DATE"
    | "TOKEN_BUDGET_TRUNCATED"
    | "SOURCE_TEXT_ESCAPED"
    | "UNTRUSTED_CONTENT"
    | "RAW_JSON_USED";
  readonly message: string;
}

export interface PreparedSource {
  readonly source: NormalizedSource;
  /** The text that the model reads. */
  readonly displayContent: string;
  readonly contentEscaped: boolean;
  readonly title: string | undefined;
  readonly date: string | undefined;
  readonly keyFacts: readonly string[];
}

const DERIVED_FACTS = 3;
/** The first facts of a text stand at its beginning. */
const FACTS_READ_FROM_CHARACTERS = 1000;
const SENTENCE_END = /(?<=[.!?。！？])\s+|\n/;

export function prepareSource(
  source: NormalizedSource,
  { contentPolicy, metadataPolicy }: ProjectionRequest,
  warnings: ProjectionWarning[],
): PreparedSource {
  const { sourceHandle: handle, title, date } = source;
  if (metadataPolicy.includeTitle && !title) {
    warnings.push({ code: "MISSING_TITLE", message: `Source ${handle} has no title.` });
  }
  if (metadataPolicy.includeDate !== "none" && !date) {
    warnings.push({ code: "MISSING_DATE", message: `Source ${handle} has no date.` });
  }
  const isExcerpt = contentPolicy.contentMode === "excerpt";
  const whole = isExcerpt ? source.excerpt : source.content;
  const most = contentPolicy.maxCharsPerSource;
  // Whoever knows what reads on has shortened the text before, or says it below the list of excerpts.
  const cut = isExcerpt ? cutText(whole, most) : tellPart(whole, { most, readsOn: NOTHING_READS_ON });
  if (cut !== whole) {
    warnings.push({ code: "TOKEN_BUDGET_TRUNCATED", message: `Source ${handle} content was truncated.` });
  }
  const { text, escaped } = contentPolicy.escapeDelimiters
    ? escapeSourceText(cut)
    : { text: cut, escaped: false };
  if (escaped) {
    const message = `Source ${handle} text was escaped for prompt safety.`;
    warnings.push({ code: "SOURCE_TEXT_ESCAPED", message });
  }
  const keyFacts = source.keyFacts.length > 0 ? source.keyFacts : deriveKeyFacts(source.excerpt);
  return { source, displayContent: text, contentEscaped: escaped, title, date, keyFacts };
}

function cutText(text: string, maxLength: number): string {
  return text.length <= maxLength ? text : `${beginningToRead(text, maxLength - 1)}…`;
}

function deriveKeyFacts(excerpt: string): string[] {
  return cutText(excerpt, FACTS_READ_FROM_CHARACTERS)
    .split(SENTENCE_END)
    .map((sentence) => sentence.trim())
    .filter(Boolean)
    .slice(0, DERIVED_FACTS);
}

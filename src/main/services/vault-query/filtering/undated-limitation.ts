/** What an answer's limitations say if its times have left out what might belong to it. */
const UNDATED_LEFT_OUT = "undated-left-out";
const UNDATED_SENTENCE =
  "Entries without a date, and rows of tables, were left out: search for them without a time.";
/** Followed by the id of the datastore that holds the documents. */
export const PROJECT_LEFT_OUT = "project-datastore-excluded:";
const PROJECT_SENTENCE =
  "The project's own documents were left out: read them with project.listDocumentBlocks.";

export function limitUndated(isLeftOut: boolean): string[] {
  return isLeftOut ? [UNDATED_LEFT_OUT] : [];
}

/** For models, which may not know what a limitation means, and would take what is left out for missing. */
export function explainLimitations(limitations: readonly string[]): string[] {
  return limitations.map((limitation) => {
    if (limitation.startsWith(PROJECT_LEFT_OUT)) return PROJECT_SENTENCE;
    return limitation === UNDATED_LEFT_OUT ? UNDATED_SENTENCE : limitation;
  });
}

/** The same for those that read a text. */
export function tellUndated(text: string, limitations: readonly string[]): string {
  if (!limitations.includes(UNDATED_LEFT_OUT)) return text;
  return `${endSentence(text)} ${UNDATED_SENTENCE}`;
}

/** All that kept an answer from being complete, behind its text. */
export function tellLimitations(text: string, limitations: readonly string[]): string {
  const codes = limitations.filter((limitation) => limitation !== UNDATED_LEFT_OUT);
  const told = codes.length > 0 ? `${endSentence(text)} Limitations: ${codes.join(", ")}.` : text;
  return tellUndated(told, limitations);
}

const endSentence = (text: string): string => (text.endsWith(".") ? text : `${text}.`);

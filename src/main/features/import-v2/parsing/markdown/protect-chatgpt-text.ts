import { protectText } from "../../../../../../shared/markdown/protected-text.ts";
import { type ShownSpan, writeShownSpans } from "../../../../../../shared/reading/chatgpt-signs.ts";
import { protectEntityReferences } from "./chatgpt-entity-reference-pass.ts";

const MARKED_SPAN = /\uE200\w+\uE202[^\uE200\uE201]*\uE201/g;
const FORMULA_OR_TEXT = /\$\$.+?\$\$|\$|[^$]+/gs;
/** Names in programs, such as "__init__". Assistants write bold words with asterisks. */
const PROGRAM_NAME = /(?<![\w\\`])__[a-z][a-z\d]*(?:_[a-z\d]+)*__(?!\w)/g;
const WINDOWS_PATH = /(?<!\w)[A-Z]:\\[^\s*`"<>|]*/g;
/** Before these, markdown takes a backslash for its own. */
const LOST_BACKSLASH = /\\(?=[_.#$&+\-~@])/g;

/** What means itself in the text of a message, though markdown would read something else into it. */
export function protectChatgptText(text: string): string {
  const written = writeShownSpans(protectEntityReferences(text), toMarkdown)
    .replace(MARKED_SPAN, protectText)
    .replace(PROGRAM_NAME, protectText)
    .replace(WINDOWS_PATH, (path) => path.replace(LOST_BACKSLASH, protectText));
  // Without any paragraph, readers would take the text as it was written.
  return written.trim() === "" ? protectText("\n") : written;
}

function toMarkdown({ words, url = "", citations }: ShownSpan): string {
  const text = (words || url).replace(FORMULA_OR_TEXT, (part) =>
    part.startsWith("$$") ? part : protectText(part),
  );
  const references = citations.map(({ citationKey }) => citationKey).join("");
  return (
    (url ? `[${text}](${protectText(url)})` : text) + (references && `\uE200cite\uE202${references}\uE201`)
  );
}

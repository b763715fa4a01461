import { z } from "zod";
import { decodeText } from "../../../../../../shared/decode-text.ts";
import { readSpeakerLine } from "./parse-transcript.ts";

/** Cuts between turns and between paragraphs. */
const BLANK_LINE = "\n\n";

const delimiterRuleSchema = z.object({
  /** As it stands, no pattern. */
  delimiter: z.string().nullish(),
  /** What the pieces are. */
  structureType: z.string().nullish(),
});

/** How the text of a transcript is cut. */
export type DelimiterRule = Readonly<z.infer<typeof delimiterRuleSchema>>;

/** Only the first one counts. */
export const DEFAULT_DELIMITERS: readonly DelimiterRule[] = [
  { delimiter: BLANK_LINE, structureType: "paragraph" },
];

export const delimitersSchema = z.array(delimiterRuleSchema).readonly().default(DEFAULT_DELIMITERS);

/** A text in whatever encoding its program wrote it, with line feeds alone. */
export function decodeTranscript(bytes: Uint8Array): string {
  return decodeText(bytes).replace(/\r\n?/g, "\n");
}

export function cutText(text: string, [rule = {}]: readonly DelimiterRule[]): string[] {
  const delimiter = rule.delimiter || "\n";
  const pieces = (delimiter === BLANK_LINE ? withTurnsApart(text) : text).split(delimiter);
  return pieces.filter((piece) => piece.trim() !== "");
}

/**
 * Some exports have no blank lines between the turns, and people leave several. The last turn stays as it is when others
 * follow it later.
 */
function withTurnsApart(text: string): string {
  const lines = text.trim().split("\n");
  const apart = lines.flatMap((line, index) => {
    if (line.trim() === "") return "";
    return index > 0 && readSpeakerLine(line) ? ["", line] : line;
  });
  return apart.join("\n").replace(/\n{3,}/g, BLANK_LINE);
}

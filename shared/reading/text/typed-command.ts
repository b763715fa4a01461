import { type PlainRecord, recordOf } from "../../values.ts";

/** Of a text that was cut, the last piece has no end. */
const PIECE = /<(command-[a-z]+)>(.*?)(?:<\/\1>|$)/gs;

/**
 * "/review the last commit": what somebody typed, which Claude Code keeps in pieces. Nothing for any other text.
 */
export function typedCommandOf(text: string, { processed_data }: PlainRecord): string | undefined {
  if (!text.startsWith("<command-") || recordOf(processed_data).datasource !== "claude-code-local")
    return undefined;
  const pieces = new Map(Array.from(text.matchAll(PIECE), ([, name, piece = ""]) => [name, piece.trim()]));
  const isWhole = text.replace(PIECE, "").trim() === "";
  const command = pieces.get("command-name");
  return isWhole && command ? [command, pieces.get("command-args")].filter(Boolean).join(" ") : undefined;
}

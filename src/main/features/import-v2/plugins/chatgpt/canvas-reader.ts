import { isRecord, type PlainRecord, parseRecord } from "../../../../../../shared/values.ts";
import { fenceCode } from "../../shared/markdown/fence-code.ts";

/** A message, of which its readers know more or less. */
interface Call {
  readonly recipient?: unknown;
  readonly content?: unknown;
}

/** The type of a content that is no longer the call of a tool, but what that wrote. */
export const CANVAS_CONTENT = "canvas";

/** The pattern of a change that replaces the whole document. */
const EVERYTHING = ".*";
const CODE_TYPE = /^code\/?(?<language>.*)$/;

/**
 * Reads what the assistant wrote into documents beside a conversation. It hands them to a tool, as JSON in which a whole
 * letter is one line. One reader takes the messages of one conversation, in their order.
 */
export class CanvasReader {
  /** Of the latest document: changes don't repeat it. */
  #type: unknown;

  /** As markdown; nothing for other messages, and for those that can't be read, such as one that was cut off. */
  read({ recipient, content }: Call): string | undefined {
    switch (recipient) {
      case "canmore.create_textdoc":
        return this.#readDocument(argumentsIn(content));
      case "canmore.update_textdoc":
        return this.#readChanges(argumentsIn(content));
      default:
        return undefined;
    }
  }

  #readDocument({ name, type, content }: PlainRecord): string | undefined {
    if (typeof content !== "string") return undefined;
    this.#type = type;
    const title = typeof name === "string" ? name.trim() : "";
    const [firstLine = ""] = content.trimStart().split("\n", 1);
    const isRepeated = firstLine.replace(/^#+\s+/, "").trim() === title;
    return (title && !isRepeated ? `**${escapeTitle(title)}**\n\n` : "") + this.#asMarkdown(content);
  }

  #readChanges({ updates }: PlainRecord): string | undefined {
    if (!Array.isArray(updates) || updates.length === 0) return undefined;
    const changes: string[] = [];
    for (const update of updates) {
      const { pattern, replacement } = isRecord(update) ? update : {};
      if (typeof pattern !== "string" || typeof replacement !== "string") return undefined;
      changes.push(pattern === EVERYTHING ? this.#asMarkdown(replacement) : showChange(pattern, replacement));
    }
    return changes.join("\n\n");
  }

  #asMarkdown(text: string): string {
    const language = CODE_TYPE.exec(String(this.#type))?.groups?.language;
    return language === undefined ? text : fenceCode(text.trimEnd(), language === "react" ? "tsx" : language);
  }
}

function argumentsIn(content: unknown): PlainRecord {
  const { text, parts } = isRecord(content) ? content : {};
  const json = Array.isArray(parts) && parts.length > 0 ? parts.join("") : text;
  return (typeof json === "string" && parseRecord(json)) || {};
}

function showChange(pattern: string, replacement: string): string {
  const mark = (text: string, sign: string) =>
    text === "" ? [] : text.split("\n").map((line) => sign + line);
  return fenceCode([...mark(readPattern(pattern), "-"), ...mark(replacement, "+")].join("\n"), "diff");
}

/** Mostly the pattern is the replaced text itself, in which signs are escaped. */
const readPattern = (pattern: string): string =>
  pattern.replace(/\\(n|[^\w\s])/g, (_, sign: string) => (sign === "n" ? "\n" : sign));

/** An underscore within a name is one. */
const escapeTitle = (title: string): string =>
  title.replace(/[\\`*[\]<]|(?<![\p{L}\p{N}])_|_(?![\p{L}\p{N}])/gu, "\\$&");

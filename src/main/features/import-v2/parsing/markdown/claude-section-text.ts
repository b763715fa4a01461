import type { RootContent } from "mdast";
import type { PlainRecord } from "../../../../../../shared/values.ts";
import { parseMarkdown } from "./parse-markdown.ts";

/** Artifacts whose code tells its language by their kind. */
const LANGUAGES: ReadonlyMap<string, string> = new Map([
  ["application/vnd.ant.react", "tsx"],
  ["application/vnd.ant.mermaid", "mermaid"],
  ["text/html", "html"],
  ["image/svg+xml", "svg"],
]);

/** What an artifact holds, as its reader wants to see it: a document, or code. */
export function artifactText(text: string, type: string | undefined, language?: string): RootContent[] {
  if (type !== "text/markdown") return [codeNode(text, LANGUAGES.get(type ?? "") ?? language)];
  try {
    return parseMarkdown(text).children;
  } catch (error) {
    // It is too long, or has too much markup.
    if (!(error instanceof RangeError)) throw error;
    return [codeNode(text, "markdown")];
  }
}

/** What a tool was given or gave back: texts with several lines each by themselves, the rest in a line each. */
export function toolText(fields: PlainRecord): RootContent[] {
  const lines: string[] = [];
  const texts: RootContent[] = [];
  for (const [name, value] of Object.entries(fields)) {
    if (typeof value === "string" && value.trimEnd().includes("\n")) {
      texts.push(codeNode(value, languageOf(fields)));
    } else if (typeof value === "object" && value !== null) {
      texts.push(codeNode(JSON.stringify({ [name]: value }, null, 2), "json"));
    } else if (value !== null && value !== "") {
      lines.push(`${name}: ${value}`);
    }
  }
  if (lines.length === 0) return texts;
  return [{ type: "paragraph", children: [{ type: "text", value: lines.join("\n") }] }, ...texts];
}

export const codeNode = (value: string, lang: string | undefined): RootContent => ({
  type: "code",
  lang: lang ?? null,
  value,
});

/** That which the fields name, or that of the file which they are about. */
function languageOf({ language, path, file_path }: PlainRecord): string | undefined {
  if (typeof language === "string" && language) return language;
  return /\.(\w+)$/.exec(String(path ?? file_path ?? ""))?.[1];
}

import { isRecord } from "../../../../../../shared/values.ts";
import { fenceCode } from "../../shared/markdown/fence-code.ts";
import type { ChatGptMessage, ContentPart } from "./export-records.ts";
import { isObjectPart, objectPartsOf } from "./message-parts.ts";

type MessageContent = ChatGptMessage["content"];

/** Parts that the component entities of a message stand for. */
const ASSET_TYPES: ReadonlySet<unknown> = new Set(["image_asset_pointer", "file"]);
const CODE_TYPES: ReadonlySet<unknown> = new Set(["code", "execution_output"]);

/** Where a content that has no parts keeps its text, by the order in which it reads. */
const TEXT_FIELDS = [
  "title",
  "url",
  "text",
  "result",
  "output_str",
  "summary",
  "content",
  "user_profile",
  "user_instructions",
  "model_set_context",
  "structured_context",
  "repo_summary",
];

/** They stand around letters and other texts that one is to copy. */
const WRITING_LINES = /^[ \t]*:::(?:writing\{(.*)\})?[ \t]*$/gm;
const SUBJECT = /\bsubject="((?:[^"\\]|\\.)*)"/;

/** The text of a turn, as markdown. */
export function extractTextFromParts(message: ChatGptMessage): string {
  const text = [...collectTextParts(message), ...collectOtherTexts(message.content)]
    .filter((text) => text.trim() !== "")
    .join("\n\n");
  return message.author.role === "assistant" ? withoutWritingLines(text) : text;
}

export function withoutWritingLines(text: string): string {
  if (!text.includes(":::writing{")) return text;
  return text.replace(WRITING_LINES, (_, attributes = "") => {
    const [, subject = ""] = SUBJECT.exec(attributes) ?? [];
    return subject && `${subject.replace(/\\(.)/g, "$1")}\n`;
  });
}

/** The text of a message that gets a single block: nothing else keeps it. */
export function extractFaithfulContent(message: ChatGptMessage): string {
  const text = extractTextFromParts(message);
  return text === "" && message.author.role === "tool" ? generateToolContentString(message) : text;
}

export function collectTextParts({ content }: ChatGptMessage): string[] {
  return (content.parts ?? []).flatMap((part) => {
    if (typeof part === "string") return [part];
    return isObjectPart(part) && !ASSET_TYPES.has(part.content_type) && part.text
      ? [asMarkdown(part, part.text)]
      : [];
  });
}

/** Code, the output of tools and reasoning are not kept in parts. */
function collectOtherTexts(content: MessageContent): string[] {
  const thoughts = Array.isArray(content.thoughts) ? content.thoughts.filter(isRecord) : [];
  return [
    ...thoughts.flatMap(({ summary, content: thought }) => [summary, thought]),
    ...TEXT_FIELDS.map((field) => content[field]),
  ].flatMap((text) => (typeof text === "string" && text !== "" ? [asMarkdown(content, text)] : []));
}

function asMarkdown({ content_type, language }: MessageContent | ContentPart, text: string): string {
  if (!CODE_TYPES.has(content_type) || text.trim() === "") return text;
  return fenceCode(text, typeof language === "string" && language !== "unknown" ? language : "");
}

/** Stands for a tool's message that has no text. */
export function generateToolContentString({ author, content, metadata }: ChatGptMessage): string {
  const name = author.name || "tool";
  switch (name) {
    case "web.run": {
      const groups = metadata.search_result_groups ?? [];
      if (groups.length === 0) return "<web_search: tool_request>";
      const results = groups.reduce((sum, { entries }) => sum + (entries?.length ?? 0), 0);
      return `<web_search: ${groups.length}_groups, ${results}_results>`;
    }
    case "dalle.text2im": {
      const images = objectPartsOf(content.parts).filter(
        ({ content_type }) => content_type === "image_asset_pointer",
      );
      return `<dalle_generation: ${images.length}_images>`;
    }
    case "code_interpreter":
      return "<code_execution: executed>";
    default:
      return `<tool: ${name}>`;
  }
}

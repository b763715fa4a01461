import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";
import { withoutWritingLines } from "../../../../features/import-v2/plugins/chatgpt/message-text.ts";

/** The files that a message shows. Other parts, such as what was heard in a recording, are text. */
const RESOURCE_KINDS: ReadonlySet<string> = new Set([
  "image_asset_pointer",
  "audio_asset_pointer",
  "video_container_asset_pointer",
  "real_time_user_audio_video_asset_pointer",
  "file",
]);

const CODE_KINDS: ReadonlySet<unknown> = new Set(["code", "execution_output"]);

/** Where pages, code, reasoning and what a person tells of themselves are kept. */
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

/** As markdown: in a program a comment is no heading. */
export function readMessageText(message: PlainRecord): string {
  const content = isRecord(message.content) ? message.content : {};
  const thoughts = listOf(content.thoughts).filter(isRecord);
  const written = [
    ...partsOf(message).map((part) => (isRecord(part) && !isResource(part) ? part.text : part)),
    ...thoughts.flatMap(({ summary, content: thought }) => [summary, thought]),
    ...TEXT_FIELDS.map((field) => content[field]),
  ]
    .filter((text) => typeof text === "string" && text !== "")
    .join("\n");
  const isAnswer = isRecord(message.author) && message.author.role === "assistant";
  const text = isAnswer ? withoutWritingLines(written) : written;
  return text !== "" && CODE_KINDS.has(content.content_type) ? `\`\`\`\n${text}\n\`\`\`` : text;
}

export function readResourceKinds(message: PlainRecord): string[] {
  return partsOf(message).filter(isRecord).filter(isResource).map(kindOf);
}

const isResource = (part: PlainRecord): boolean => RESOURCE_KINDS.has(kindOf(part));

function kindOf({ content_type, asset_pointer }: PlainRecord): string {
  if (typeof content_type === "string") return content_type;
  return typeof asset_pointer === "string" ? "image_asset_pointer" : "unknown";
}

const partsOf = ({ content }: PlainRecord): readonly unknown[] =>
  isRecord(content) ? listOf(content.parts) : [];

const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);

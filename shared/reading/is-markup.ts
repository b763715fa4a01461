import { type PlainRecord, recordOf } from "../values.ts";

/**
 * Whether the content of a block is read by its annotated text alone: some notes and saved articles are markup. In posts
 * and messages, X has escaped signs and shortened links.
 */
export function isMarkup(content: string, { format, processed_data }: PlainRecord): boolean {
  const { datasource } = recordOf(processed_data);
  if (content.startsWith("<")) return format === "enml" || datasource === "readwise-reader";
  return content.startsWith('{"text":') || (datasource === "x-twitter" && /&|\/\/t\.co\//.test(content));
}

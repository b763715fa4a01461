import { isRecord, type PlainRecord } from "../../../../shared/values.ts";

/** The actions that write files, under their own names and under those that models see. */
const CONTENT_WRITING_TOOLS: ReadonlySet<unknown> = new Set([
  "fs.workspace.write",
  "fs.workspace.edit",
  "fs_workspace_write",
  "fs_workspace_edit",
]);

/** Leaves of a written file's content only its size. */
export function redactToolCallContent<ToolCall extends PlainRecord>(record: ToolCall): ToolCall {
  const { toolName, args } = record;
  if (!CONTENT_WRITING_TOOLS.has(toolName) || !isRecord(args) || typeof args.content !== "string")
    return record;
  const contentBytes = Buffer.byteLength(args.content);
  return { ...record, args: { ...args, contentBytes, content: "[REDACTED]", contentRedacted: true } };
}

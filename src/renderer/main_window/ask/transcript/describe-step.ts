/*
 * Turns a tool call into the icon, name and subject of one line. The tool's id decides the icon
 * and the name, its arguments the subject.
 */
import type { LucideIcon } from "lucide-react";
import { BookOpen, FileText, FolderKanban, Globe, Search, Wrench } from "lucide-react";
import { nameTool, type Tool } from "../../agents/describe-tool.ts";
import type { ToolCall } from "./group-parts.ts";

export interface StepText {
  readonly icon: LucideIcon;
  /** "Search for words". */
  readonly name: string;
  /** What it was about, such as the words. */
  readonly subject: string | undefined;
}

/** By how the ids of actions begin. */
const ICONS: readonly (readonly [RegExp, LucideIcon])[] = [
  [/^vault\.(search|refine|query|aggregate)|search/i, Search],
  [/^(vault\.(get|cite)|navigation|block)/, BookOpen],
  [/^(archive|shell|web)/, Globe],
  [/^(project|collection)/, FolderKanban],
  [/^(resource|workspace|file)/, FileText],
];

/**
 * The order is the rank: with both "title" and "query" among the arguments, "query" is shown.
 */
const SUBJECTS = ["query", "question", "text", "search", "name", "title", "path", "fileName", "url", "uri"];
const LONGEST_SUBJECT = 80;

/** Models call actions by their ids, with underscores in place of the points. */
export function describeStep(
  { toolName, args }: Pick<ToolCall, "toolName" | "args">,
  tools: readonly Tool[],
): StepText {
  const id = toolName.replaceAll("_", ".");
  // The first pattern that fits wins. "web_search" becomes "web.search", which fits the first row
  // and the one for web, and so gets the magnifier instead of the globe. Without a match the
  // wrench is used.
  const [icon] = ICONS.flatMap(([pattern, found]) => (pattern.test(id) ? [found] : []));
  const words = toolName.split(/[._]/).join(" ");
  return { icon: icon ?? Wrench, name: nameTool(tools, id, words), subject: findSubject(args) };
}

function findSubject(args: ToolCall["args"]): string | undefined {
  // Empty strings and other types are passed over, so a later name can still supply the subject.
  const found = SUBJECTS.map((name) => args[name]).find((value) => typeof value === "string" && value !== "");
  if (typeof found !== "string") return undefined;
  // 80 characters stay whole; 81 become the first 80 and an ellipsis.
  return found.length > LONGEST_SUBJECT ? `${found.slice(0, LONGEST_SUBJECT)}…` : found;
}

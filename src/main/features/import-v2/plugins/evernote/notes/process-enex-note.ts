/*
 * Turns the raw ENML of a note into a tree, links first the attachments and then the tasks into
 * it, and hangs the result below the note's content. The note passed in is changed, and the same
 * tree comes back as `content`. A note without a body gets an empty root and zero counts, and the
 * parser does not run.
 */
import type { EnexNote } from "../enex/enex-note.ts";
import { createEnmlRoot, type EnmlRoot } from "../enml/enml-node.ts";
import { type EnmlParseResult, EnmlParser, type EnmlParserOptions } from "../enml/enml-parser.ts";
import { buildResourceMap, linkResourcesToContent, type ResourceStats } from "./link-resources.ts";
import { isCompleted, linkTasksToContent, transformTaskGroups } from "./task-groups.ts";

export interface ProcessedEnexNote extends Omit<EnmlParseResult, "tree"> {
  /** The given one, whose body now has its tree. */
  readonly note: EnexNote;
  readonly content: EnmlRoot;
  readonly resourceStats: ResourceStats;
  readonly taskStats: { readonly total: number; readonly completed: number };
}

/** Gives the body of a note its tree, with the attachments and tasks that the export keeps beside it. */
export function processEnexNote(note: EnexNote, parserOptions: EnmlParserOptions = {}): ProcessedEnexNote {
  const [content] = note.children;
  // The content has to be the first child; if it is another kind of node, is missing or has an
  // empty text, there is nothing to parse.
  if (content?.type !== "enexContent" || !content.rawContent) return withoutBody(note);
  const { tree: parsed, ...result } = new EnmlParser(parserOptions).parse(content.rawContent);
  // Only the stats come back, so what is linked can reach the result through `parsed` alone. This
  // goes before the tasks because their transformation copies the elements it passes through.
  const resourceStats = linkResourcesToContent(parsed, buildResourceMap(note));
  const tree = transformTaskGroups(parsed, linkTasksToContent(note, parsed));
  content.children = [tree];
  const { tasks = [] } = note.data;
  const taskStats = { total: tasks.length, completed: tasks.filter(isCompleted).length };
  return { note, content: tree, resourceStats, taskStats, ...result };
}

function withoutBody(note: EnexNote): ProcessedEnexNote {
  return {
    note,
    content: createEnmlRoot(),
    resourceStats: { linked: 0, unresolved: [] },
    taskStats: { total: 0, completed: 0 },
    errors: [],
    warnings: [],
    outcome: "clean",
    recoveryTier: "strict",
    normalizedEntityCount: 0,
  };
}

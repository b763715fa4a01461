/*
 * Measures the raw size of note bodies and finds out which kinds of content occur in them. For
 * each note, `walkNode` goes through the parsed tree, gathers signals in a set and counts tasks on
 * the way; the set then raises the counters. Signals therefore count notes, whereas tasks count
 * one by one. The trees must be parsed before `add` is called.
 */
import type { EnexNote } from "../enex/enex-note.ts";
import { childrenOf, type EnmlNode, type EnTaskItem, styleOf } from "../enml/enml-node.ts";
import { isBlank } from "../enml/is-visible.ts";
import { isCompleted } from "../notes/task-groups.ts";
import { roundedAverage, zeros } from "./counts.ts";
import type { ContentCounter, EnexSourceAnalysis } from "./source-analysis.ts";

const ELEMENT_SIGNALS: Readonly<Record<string, ContentCounter>> = {
  table: "notesWithTables",
  ul: "notesWithLists",
  ol: "notesWithLists",
  hr: "notesWithHorizontalRules",
};
/**
 * Markers are sought as plain substrings of the style, so spellings with and without a space need
 * entries of their own. If both match, the set of signals still holds one.
 */
const STYLE_SIGNALS: readonly (readonly [string, ContentCounter])[] = [
  ["-en-codeblock:true", "notesWithCodeBlocks"],
  ["--en-task-group:true", "notesWithTaskGroups"],
  ["--en-task-group: true", "notesWithTaskGroups"],
  ["--en-highlight", "notesWithHighlights"],
  ["--en-tableofcontents:true", "notesWithTableOfContents"],
  ["--en-tableofcontents: true", "notesWithTableOfContents"],
  ["--en-transcription", "notesWithTranscriptions"],
];

/** What the bodies of notes consist of, and the tasks in them. */
export function collectContent() {
  const counters = zeros<ContentCounter>(
    "notesWithTables",
    "notesWithCodeBlocks",
    "notesWithTaskGroups",
    "notesWithLegacyCheckboxes",
    "notesWithEncryptedSections",
    "notesWithHighlights",
    "notesWithTableOfContents",
    "notesWithTranscriptions",
    "notesWithHorizontalRules",
    "notesWithLists",
    "notesWithInlineImages",
    "notesWithEmptyContent",
  );
  const tasks = {
    ...zeros("totalTasks", "openTasks", "completedTasks"),
    ...zeros("withDueDate", "recurringTasks", "flaggedTasks"),
  };
  let notes = 0;
  let totalBytes = 0;
  // Starts at infinity so that the first note sets it, whatever its size.
  let minBytes = Number.POSITIVE_INFINITY;
  let maxBytes = 0;

  // A task with `taskData` is judged by that alone; otherwise the checkbox decides. One that is
  // neither completed nor "open" raises only the total, so open and completed tasks need not add
  // up to it.
  function countTask({ taskData, attributes }: EnTaskItem): void {
    tasks.totalTasks += 1;
    if (taskData ? isCompleted(taskData) : attributes.checked) tasks.completedTasks += 1;
    else if (!taskData || taskData.taskStatus === "open") tasks.openTasks += 1;
    if (taskData?.dueDate) tasks.withDueDate += 1;
    if (taskData?.recurrence) tasks.recurringTasks += 1;
    if (taskData?.taskFlag) tasks.flaggedTasks += 1;
  }

  // Visits a node before its children and does not stop at a match, since tasks may lie at any
  // depth.
  function walkNode(node: EnmlNode, signals: Set<ContentCounter>): void {
    for (const signal of signalsOf(node)) signals.add(signal);
    if (node.type === "enTaskItem") countTask(node);
    for (const child of childrenOf(node)) walkNode(child, signals);
  }

  return {
    add({ children: [content] }: EnexNote): void {
      // A note without content counts as 0 bytes and still takes part in the average.
      const { rawContent = "", children = [] } = content ?? {};
      const bytes = Buffer.byteLength(rawContent);
      notes += 1;
      totalBytes += bytes;
      minBytes = Math.min(minBytes, bytes);
      maxBytes = Math.max(maxBytes, bytes);
      // The set belongs to one note: three tables in it raise `notesWithTables` by 1, not 3.
      const signals = new Set<ContentCounter>(isBlank(rawContent) ? ["notesWithEmptyContent"] : []);
      for (const node of children) walkNode(node as EnmlNode, signals);
      for (const signal of signals) counters[signal] += 1;
    },
    finish(): Pick<EnexSourceAnalysis, "contentStructure" | "tasks"> {
      const avgBytes = roundedAverage(totalBytes, notes);
      // Without notes the minimum is still infinity, which JSON cannot hold, so 0 stands in.
      const rawContentSize = { totalBytes, minBytes: notes === 0 ? 0 : minBytes, maxBytes, avgBytes };
      return { contentStructure: { ...counters, rawContentSize }, tasks };
    },
  };
}

function signalsOf(node: EnmlNode): readonly ContentCounter[] {
  if (node.type === "enTodo") return ["notesWithLegacyCheckboxes"];
  if (node.type === "enCrypt") return ["notesWithEncryptedSections"];
  if (node.type === "enTaskGroup") return ["notesWithTaskGroups"];
  if (node.type === "enMedia") {
    return node.attributes.type.startsWith("image/") ? ["notesWithInlineImages"] : [];
  }
  if (node.type !== "enmlElement") return [];
  // Element names come from the document. The check for an own key keeps a name such as
  // "constructor" from finding an inherited property.
  const byName = Object.hasOwn(ELEMENT_SIGNALS, node.name) ? [ELEMENT_SIGNALS[node.name]!] : [];
  return [...byName, ...detectCssSignals(styleOf(node))];
}

function detectCssSignals(style: string): readonly ContentCounter[] {
  // Each marker above contains "-en-", so other styles are passed over early. A new marker without
  // it would never be found.
  if (!style.includes("-en-")) return [];
  return STYLE_SIGNALS.flatMap(([marker, signal]) => (style.includes(marker) ? [signal] : []));
}

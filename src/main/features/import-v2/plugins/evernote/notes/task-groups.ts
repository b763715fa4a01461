/*
 * Puts the tasks that an export lists beside a note into the places its body marks for them. Tasks
 * are first grouped by the id of their group and sorted; then the tree is rebuilt, with each
 * marked element replaced by a task group. Tasks whose group the body does not show can be
 * collected afterwards from the finished tree, so that step has to come last.
 */
import type { EnexNote, EnexTask } from "../enex/enex-note.ts";
import {
  childrenOf,
  createEnmlText,
  createEnTaskGroup,
  createEnTaskItem,
  type EnmlElement,
  type EnmlNode,
  type EnmlRoot,
  type EnTaskGroup,
  type EnTaskItem,
  type EnTodo,
  styleOf,
} from "../enml/enml-node.ts";
import { extractCssProperties } from "./extract-css-properties.ts";

/** The tasks of each group of a note. The key is undefined for tasks that no group of its body shows. */
export type TasksByGroup = ReadonlyMap<string | undefined, readonly EnexTask[]>;

export const isCompleted = ({ taskStatus }: EnexTask): boolean => taskStatus === "completed";

export function linkTasksToContent({ data: { tasks = [] } }: EnexNote, _tree: EnmlRoot): TasksByGroup {
  // An empty id counts as none, so such tasks share the undefined key.
  const groups = Map.groupBy(tasks, ({ taskGroupNoteLevelID }) => taskGroupNoteLevelID || undefined);
  // The arrays are new ones from `groupBy`, so sorting them in place leaves the order in the
  // note's data alone.
  for (const group of groups.values()) group.sort(byWeight);
  return groups;
}

const { compare } = new Intl.Collator();

/**
 * Weights are texts and are compared as such. If either is missing the two count as equal, and the
 * stable sort keeps tasks without weights in their order.
 */
function byWeight({ sortWeight: a }: EnexTask, { sortWeight: b }: EnexTask): number {
  return a && b ? compare(a, b) : 0;
}

/** The body with its tasks where it shows them. An export only has a notice there that tasks need a newer version. */
export function transformTaskGroups(tree: EnmlRoot, tasksByGroup: TasksByGroup): EnmlRoot {
  if (tasksByGroup.size === 0) return tree;
  const transform = (node: EnmlNode): EnmlNode => {
    if (node.type !== "enmlElement") return node;
    const { enTaskGroup, enId } = extractCssProperties(styleOf(node));
    if (enTaskGroup) return toTaskGroup(node, enId, tasksByGroup);
    // Elements with children are copied, not changed, so the given tree stays as it was; leaves
    // are shared by both.
    return node.children.length > 0 ? { ...node, children: node.children.map(transform) } : node;
  };
  return { ...tree, children: tree.children.map(transform) };
}

/** The tasks that the body shows nowhere, if there are any. */
export function groupUnplacedTasks(note: EnexNote, tree: EnmlRoot): EnTaskGroup | undefined {
  if (!note.data.tasks) return undefined;
  // Tasks are matched by identity, so `taskData` must be the very object from the note. Items made
  // from checkboxes carry none, hence the undefined.
  const placed = new Set<EnexTask | undefined>();
  const visit = (node: EnmlNode): void => {
    if (node.type === "enTaskItem") placed.add(node.taskData);
    for (const child of childrenOf(node)) visit(child);
  };
  visit(tree);
  const tasks = [...linkTasksToContent(note, tree).values()].flat().filter((task) => !placed.has(task));
  return tasks.length > 0 ? createEnTaskGroup(undefined, tasks.map(toTaskItem)) : undefined;
}

function toTaskGroup(element: EnmlElement, id: string | undefined, tasksByGroup: TasksByGroup): EnTaskGroup {
  // Without this check, a group that has no id would get the tasks of the undefined key, which
  // belong to no group.
  const tasks = id === undefined ? undefined : tasksByGroup.get(id);
  // A group with no known tasks falls back on the checkboxes in its own divs.
  return createEnTaskGroup(id, tasks ? tasks.map(toTaskItem) : element.children.flatMap(toCheckboxItems));
}

function toTaskItem(task: EnexTask): EnTaskItem {
  return createEnTaskItem(isCompleted(task), task.title ? [createEnmlText(task.title)] : [], task);
}

function toCheckboxItems(node: EnmlNode): EnTaskItem[] {
  if (node.type !== "enmlElement" || node.name !== "div") return [];
  // A div with two checkboxes gives two items, each with a copy of the whole div.
  return findEnTodoNodes(node).map(({ checked }) => createEnTaskItem(checked, [{ ...node }]));
}

function findEnTodoNodes(node: EnmlNode): EnTodo[] {
  return node.type === "enTodo" ? [node] : childrenOf(node).flatMap(findEnTodoNodes);
}

import type { ToolGroupTitle } from "../../../main/services/action-registry/action-definition.ts";
import type { OfferedTool } from "../../../main/services/action-registry/catalog/list-offered-tools.ts";

/** Something that agents can do in the application, as people read of it. */
export interface Tool extends Pick<OfferedTool, "id" | "sideEffectClass" | "forPeople"> {
  readonly name: string;
  readonly purpose: string;
  /** Whether an agent needs somebody's word each time, unless that was given for good. */
  readonly asksFirst: boolean;
  /** Whether that word can be given for good. */
  readonly canBeAllowedForGood: boolean;
}

export interface ToolGroup {
  readonly title: ToolGroupTitle;
  readonly purpose: string;
  readonly tools: readonly Tool[];
}

interface Group extends Omit<ToolGroup, "tools"> {
  /** How the ids of its actions begin, in the order in which people find them. */
  readonly ids: readonly string[];
}

/** The first that fits an id counts, unless the action names its group. What fits none is listed last. */
const GROUPS: readonly Group[] = [
  {
    title: "Find and read entries",
    purpose: "Searches what you have gathered, counts it and reads it.",
    ids: [
      "vault.refine",
      "vault.query",
      "vault.get.",
      "vault.getDocument",
      "vault.search",
      "vault.aggregate",
      "vault.cite",
      "navigation",
      "block.hydrate",
      "block",
      "resource",
      "augment.",
      "graph",
    ],
  },
  {
    title: "Sources and imports",
    purpose: "Looks after your sources, and brings in new ones.",
    ids: ["datastore", "vault.reparse", "import", "filesystem", "augmentation"],
  },
  {
    title: "Files and web pages",
    purpose: "Opens them on this computer, looks up pages, and keeps files that it writes for a project.",
    ids: ["fs", "shell", "archive", "link"],
  },
  {
    title: "Projects and collections",
    purpose: "Reads and writes in your projects, and reads your collections.",
    ids: ["project", "collection"],
  },
  { title: "Schedules", purpose: "Sees what runs by itself, and starts it.", ids: ["scheduler"] },
  {
    title: "Vaults and your data",
    purpose: "Creates, moves and deletes whole vaults.",
    ids: ["system.clear", "vault", "system"],
  },
  {
    title: "Its own work",
    purpose: "Looks back at what it has done, and keeps in mind what you tell it.",
    ids: ["action", "agent.introspect", "agent.eval", "memory", "agent"],
  },
  { title: "More", purpose: "What else Kestrune can do.", ids: [""] },
];

export function describeTool(tool: OfferedTool): Tool {
  const { id, name, description, sideEffectClass, hitl, requiresApproval, forPeople } = tool;
  const [firstSentence = ""] = explainTool(tool, description).split(/[.:](?=\s|$)/, 1);
  return {
    id,
    sideEffectClass,
    forPeople,
    name: forPeople?.name ?? toPlainName(name),
    purpose: `${firstSentence}.`,
    asksFirst: hitl?.agent === "required" || requiresApproval,
    canBeAllowedForGood: hitl?.agent === "required" && sideEffectClass !== "read",
  };
}

/** "Rename Datastore" becomes "Rename source". */
export function toPlainName(name: string): string {
  const [first = "", ...others] = inPeoplesWords(name).split(" ");
  const isOrdinary = (word: string) => /^\p{Lu}\p{Ll}+$/u.test(word);
  return [first, ...others.map((word) => (isOrdinary(word) ? word.toLowerCase() : word))].join(" ");
}

/** Also of one that is no longer there, or not known yet: by what else there is to call it. */
export const nameTool = (tools: readonly Tool[], actionId: string, otherwise = actionId): string =>
  tools.find(({ id }) => id === actionId)?.name ?? toPlainName(otherwise);

export const explainTool = (tool: Pick<OfferedTool, "forPeople"> | undefined, description: string): string =>
  tool?.forPeople?.purpose ?? inPeoplesWords(description);

export function groupTools(tools: readonly Tool[]): readonly ToolGroup[] {
  const byTitle = Map.groupBy(
    tools,
    ({ id, forPeople }) => forPeople?.group ?? GROUPS.find((group) => isWithin(id, group))!.title,
  );
  return GROUPS.flatMap(({ title, purpose, ids }) => {
    const members = byTitle.get(title);
    return members ? { title, purpose, tools: inOrderOf(ids, members) } : [];
  });
}

const isWithin = (id: string, { ids }: Group): boolean => ids.some((beginning) => id.startsWith(beginning));

/** The subsystems offer their actions in whatever order they start. Those of others come last. */
function inOrderOf(ids: readonly string[], tools: readonly Tool[]): readonly Tool[] {
  const byPlace = Map.groupBy(tools, ({ id }) => ids.find((beginning) => id.startsWith(beginning)));
  return [...ids, undefined].flatMap((beginning) => byPlace.get(beginning) ?? []);
}

/** "Delete Datastore" becomes "Delete source". For texts of the application alone: in others the words are somebody's own. */
export const inPeoplesWords = (text: string): string =>
  text
    .replace(/\bdatastore(s?)\b/gi, "source$1")
    .replace(/\bdatasource(s?)\b/gi, "kind$1 of source")
    .replace(/\bblocks\b/gi, "entries")
    .replace(/\ba block\b/gi, "an entry")
    .replace(/\bblock\b/gi, "entry")
    .replace(/^./u, (first) => first.toUpperCase());

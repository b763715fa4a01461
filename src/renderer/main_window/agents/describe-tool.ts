import type { ActionCatalogEntry } from "../../../main/services/action-registry/catalog/build-action-catalog.ts";

/** Something that agents can do in the application, as people read of it. */
export interface Tool {
  readonly id: string;
  readonly name: string;
  readonly purpose: string;
  readonly sideEffectClass: ActionCatalogEntry["sideEffectClass"];
  /** Whether an agent needs somebody's word each time, unless that was given for good. */
  readonly asksFirst: boolean;
  /** Whether that word can be given for good. */
  readonly canBeAllowedForGood: boolean;
}

export interface ToolGroup {
  readonly title: string;
  readonly purpose: string;
  readonly tools: readonly Tool[];
}

/** For actions whose own names are written for models. */
const NAMES: Readonly<Record<string, string>> = {
  "action.list": "See which tools there are",
  "action.work.cancel": "Stop long work",
  "action.work.get": "Follow long work",
  "action.work.list": "List long work",
  "agent.eval.judge": "Check an earlier answer",
  "agent.introspect.invocation": "Look back at one step of an earlier run",
  "agent.introspect.query": "Search what happened in earlier runs",
  "agent.introspect.run": "Look back at an earlier run",
  "agent.introspect.run.receipt": "See what an earlier run did and cost",
  "augment.promote": "Keep what was written about an entry",
  "augment.summarize": "Sum up entries",
  "augment.translate": "Translate entries",
  "augmentation.listJobs": "List work in the background",
  "block.hydrate.content": "Read the whole text of entries",
  "block.hydrate.context": "See what surrounds several entries",
  "block.hydrate.meaning": "See the tags and projects of entries",
  "block.hydrate.provenance": "See where entries come from",
  "block.hydrate.resources": "List the files of entries",
  "block.resolveFile": "Read an entry’s file",
  "block.resolveFilePath": "Find an entry’s file on the disk",
  "datastore.diffPage": "See what an import has changed",
  "datastore.eventMetadata": "See how much an import has changed",
  "datastore.getAiAccess": "See whether AI may read a source",
  "datastore.reclaimReport": "See how much space can be freed",
  "datastore.rewind": "Take a source back to an earlier state",
  "datastore.setAiAccess": "Decide whether AI may read a source",
  "filesystem.promoteReference": "Import a file that an entry refers to",
  "fs.workspace.delete": "Delete a file of the project",
  "fs.workspace.edit": "Change a file of the project",
  "fs.workspace.history": "Read earlier files of the project",
  "fs.workspace.list": "List attached files",
  "fs.workspace.move": "Move a file of the project",
  "fs.workspace.read": "Read an attached file",
  "fs.workspace.write": "Write a file for the project",
  "graph.read.explainEdge": "See which entries relate two things",
  "graph.read.findNode": "Look up a person, place or topic",
  "graph.read.findNodes": "List people, places or topics",
  "graph.read.neighborhood": "See what something is related to",
  "graph.read.shortestPath": "See how two things are connected",
  "graph.read.traverse": "List relations of one kind",
  "import.createAppleNotesSchedule": "Schedule imports of Apple Notes",
  "import.createIMessageSchedule": "Schedule imports of Messages",
  "import.createReadwiseSchedule": "Schedule imports of Readwise",
  "import.createRoamSchedule": "Schedule imports of Roam graphs",
  "import.discoverRoamGraphs": "Find Roam graphs on this computer",
  "link.preview.generate": "Look up a web page",
  "mcp.startServer": "Let AI programs in",
  "mcp.stopServer": "Shut AI programs out",
  "navigation.blockDetails": "See an entry’s details",
  "navigation.blockHierarchy": "See what surrounds an entry",
  "navigation.getBlockContext": "Follow a link to an entry",
  "resource.resolveBytes": "Read a stored file",
  "scheduler.triggerNow": "Run a scheduled task now",
  "shell.openFile": "Open a file or folder",
  "shell.openUrl": "Open a web page",
  "system.clearUserData": "Delete your data",
  "system.tempdb.cleanupExpired": "Tidy up what searches have left",
  "vault.aggregate.dimension": "Count entries by source or kind",
  "vault.aggregate.temporal": "Count entries by time",
  "vault.cite": "Quote an entry",
  "vault.get.byIds": "Look up entries",
  "vault.get.byUri": "Look up an entry by its address",
  "vault.query.count": "Count entries",
  "vault.query.filter": "List entries",
  "vault.reparseBlocks": "Repair sources",
  "vault.search.lexical": "Search for words",
  "vault.setActive": "Switch to another vault",
  "vault.updateDataPath": "Move a vault to another folder",
};

const PURPOSES: Readonly<Record<string, string>> = {
  "action.list": "List what it can do in Kestrune",
  "action.work.cancel": "Stop work that it has begun and that still goes on",
  "action.work.get": "See how far long work has come",
  "action.work.list": "See which long work goes on, and how it has ended",
  "agent.eval.judge": "Have a model that you have set up say how good an answer was",
  "augment.promote": "Store a summary or translation beside your entries",
  "augment.summarize": "Have the model that you have chosen write short summaries",
  "augment.translate": "Have the model that you have chosen translate them into English, and store that",
  "augmentation.listJobs": "See what is being prepared in the background, such as the search by meaning",
  "filesystem.promoteReference": "Make a source of its own from a file that an entry refers to",
  "fs.workspace.delete": "Delete a file that the project’s assistant has written",
  "fs.workspace.edit": "Replace what a file says that the project’s assistant has written",
  "fs.workspace.history": "See what the files of the project said earlier",
  "fs.workspace.list": "See which files are attached to the conversation",
  "fs.workspace.move": "Give a file of the project another name or folder",
  "fs.workspace.read": "Read a file that is attached to the conversation",
  "fs.workspace.write": "Keep a new file in the project’s own folder",
  "graph.read.explainEdge": "Find the entries that say that two people, places, files or topics are related",
  "graph.read.findNode": "Read what Kestrune has gathered of somebody or something that your entries name",
  "graph.read.findNodes": "List who and what your entries name",
  "graph.read.neighborhood": "List the people, places, files and topics that have to do with one of them",
  "graph.read.shortestPath": "Find out over whom or what two people, places, files or topics are connected",
  "graph.read.traverse": "List relations such as who wrote which document",
  "import.discoverRoamGraphs": "Find the backups of Roam graphs, and which of them have been imported",
  "import.start": "Bring in a new source, or what is new in one that is there",
  "link.preview.generate": "Fetch the title, description and picture of a page on the internet",
  "mcp.startServer": "Let programs such as Claude Desktop use your vaults",
  "mcp.stopServer": "Keep programs such as Claude Desktop from using your vaults",
  "memory.list": "Read what it has kept in mind about you and your projects",
  "memory.remember": "Keep a fact about you or a project in mind for later conversations in this vault",
  "scheduler.getTask": "See what a scheduled task does, and when",
  "scheduler.listTasks": "List what runs by itself at set times",
  "scheduler.triggerNow": "Do now what would be done at a set time",
  "shell.openFile": "Open it in the program that you use for such files",
  "shell.openUrl": "Open it in your browser",
  "system.clearUserData": "Delete the chosen kinds of your data for good",
  "system.tempdb.cleanupExpired": "Remove what searches have kept for more than a day",
  "vault.create": "Make a new, empty vault",
  "vault.delete": "Delete a vault for good, and its files with it if that is wanted",
  "vault.get.byUri": "Find the entry that a link inside Kestrune leads to",
  "vault.getActive": "See which vault is open",
  "vault.list": "List your vaults",
  "vault.setActive": "Open another vault instead of this one",
  "vault.updateDataPath": "Keep the files of a vault in another folder from now on",
};

/** By how the ids begin. The first that fits counts, and what fits none is listed last. */
const GROUPS = [
  {
    title: "Find and read entries",
    purpose: "Searches what you have gathered, counts it and reads it.",
    ids: /^(?:vault\.(?:search|refine|query|get\.|getDocument|aggregate|cite)|navigation|block|resource|graph|augment\.)/,
  },
  {
    title: "Sources and imports",
    purpose: "Looks after your sources, and brings in new ones.",
    ids: /^(?:datastore|import|filesystem|augmentation|vault\.reparse)/,
  },
  {
    title: "Files and web pages",
    purpose: "Opens them on this computer, looks up pages, and keeps files that it writes for a project.",
    ids: /^(?:shell|archive|fs|link)/,
  },
  {
    title: "Projects and collections",
    purpose: "Reads and writes in your projects, and reads your collections.",
    ids: /^(?:project|collection)/,
  },
  { title: "Schedules", purpose: "Sees what runs by itself, and starts it.", ids: /^scheduler/ },
  {
    title: "Vaults and your data",
    purpose: "Creates, moves and deletes whole vaults.",
    ids: /^(?:vault|system)/,
  },
  {
    title: "Its own work",
    purpose: "Looks back at what it has done, and keeps in mind what you tell it.",
    ids: /^(?:agent|action|memory)/,
  },
  { title: "More", purpose: "What else Kestrune can do.", ids: /^/ },
] as const;

export function describeTool(action: ActionCatalogEntry): Tool {
  const { id, name, description, sideEffectClass, hitl, requiresApproval } = action;
  const [firstSentence = ""] = tellPurpose(id, description).split(/[.:](?=\s|$)/, 1);
  return {
    ...{ id, sideEffectClass },
    name: nameTool(id, name),
    purpose: `${firstSentence}.`,
    asksFirst: hitl?.agent === "required" || requiresApproval,
    canBeAllowedForGood: hitl?.agent === "required" && sideEffectClass !== "read",
  };
}

/** "Rename Datastore" becomes "Rename source". */
export function nameTool(id: string, name: string): string {
  const [first = "", ...others] = inPeoplesWords(name).split(" ");
  const isOrdinary = (word: string) => /^\p{Lu}\p{Ll}+$/u.test(word);
  return (
    NAMES[id] ?? [first, ...others.map((word) => (isOrdinary(word) ? word.toLowerCase() : word))].join(" ")
  );
}

export const tellPurpose = (id: string, description: string): string =>
  PURPOSES[id] ?? inPeoplesWords(description);

export function groupTools(tools: readonly Tool[]): readonly ToolGroup[] {
  const byGroup = Map.groupBy(tools, ({ id }) => GROUPS.find(({ ids }) => ids.test(id))!);
  return GROUPS.flatMap((group) => {
    const members = byGroup.get(group);
    return members ? { title: group.title, purpose: group.purpose, tools: members } : [];
  });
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
